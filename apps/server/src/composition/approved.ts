/*
 * Carries out an action after its approval by passing it to the service for its kind. `execute`
 * tells the kinds apart in turn and leaves the rest to the workspace; `runCommand` handles
 * commands, which have three ways to run: through Codex, in the foreground, or held by their
 * agent.
 */
import type { Proposal, ProposalData } from '@assistant/domain/proposals'
import { runApproved, runApprovedDelete } from '#computer/service/approved.ts'
import { whenFree } from '#computer/service/lease.ts'
import { mcpApproved } from '#connections/mcp/tools/mcp-tools.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import type { System } from './system.ts'

/** Hands an approved action to whoever carries out its kind. */
export async function execute(
  system: System,
  owner: string,
  proposal: Proposal,
  connectionId?: string,
  targetVersion?: string,
): Promise<string> {
  const { kind, data } = proposal
  if (kind === 'computer.command') return whenFree(() => runCommand(system, owner, data))
  if (kind === 'computer.delete') return whenFree(() => runApprovedDelete(system.computer, owner, data))
  if (kind === 'computer.desktop') return system.desktop.replay(data)
  if (kind === 'mcp.call') return mcpApproved(system.connections.hub, data)
  // Every kind not named above ends up here, and only this branch uses the connection and the
  // target version.
  return system.workspace.execute(owner, proposal, connectionId, targetVersion)
}

function runCommand(system: System, owner: string, data: ProposalData<'computer.command'>) {
  const { agents, codex, computer, artifacts } = system
  const { nativeItemId, agentId = DEFAULT_AGENT, threadId, taskId } = data
  // Such a command belongs to a Codex item, so it neither runs through the computer service nor
  // gets followed as an artifact.
  if (nativeItemId) return codex.executeApproved(owner, nativeItemId)
  // Kept as a function so that `holding` can decide when it starts. An error while following is
  // only logged, since the command itself has already started by then.
  const run = () =>
    runApproved(computer, owner, data, (started) =>
      artifacts
        .followCommand(owner, started, { agentId, threadId, taskId })
        .catch((error: unknown) => backgroundFailure('follow approved command', error)),
    )
  // One in the background is its agent's, whose deletion must either see it or come before it.
  return data.background ? agents.holding(owner, agentId, run) : run()
}
