/** Carries out what the user has approved. Each answers the action's result, or fails with its error. */
import type { ProposalData } from '@assistant/domain/proposals'
import { AppError } from '#core/errors.ts'
import { tail } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CommandRun } from '../host/runs.ts'
import { MAX_TIMEOUT_SECONDS } from './commands.ts'
import type { ComputerService } from './service.ts'

const RESULT_LENGTH = 4000
const ERROR_LENGTH = 2000
const texts = zhCN.computerHost

/** The command gets no idempotency key: its action runs only once. */
export async function runApproved(
  computer: Pick<ComputerService, 'execute' | 'startBackground'>,
  owner: string,
  { command, cwd, background, agentId }: ProposalData<'computer.command'>,
  onStarted: (run: CommandRun) => unknown,
): Promise<string> {
  if (background) {
    const run = await computer.startBackground(owner, command, cwd, { approved: true, agentId })
    // Awaited, so that whatever the caller does with the run is done before the action answers.
    // The answer tells only that the command has started, not how it ended.
    await onStarted(run)
    return texts.backgroundStarted(run.id)
  }
  const input = { command, cwd, timeoutSeconds: MAX_TIMEOUT_SECONDS }
  const { status, exitCode, stdout, stderr } = await computer.execute(owner, input, { approved: true })
  // Any other status fails the action, including a command that ran out of time. The end of stderr
  // goes into the error.
  if (status !== 'succeeded') throw new AppError(texts.approvedEnded(status, exitCode, tail(stderr, ERROR_LENGTH)), 409)
  // A command that succeeds in silence still gets a text as its result.
  return tail(stdout, RESULT_LENGTH) || texts.approvedNoOutput
}

export async function runApprovedDelete(
  computer: Pick<ComputerService, 'hostFiles'>,
  owner: string,
  { path, display, target, dev, ino, entries, bytes, partial, digest }: ProposalData<'computer.delete'>,
): Promise<string> {
  // The device and inode numbers from the proposal name the very file that was approved, even if
  // the path now leads to another. A directory can keep its inode while its contents change, so
  // its entry count, size and digest go along.
  await computer.hostFiles(
    owner,
    target === 'directory'
      ? { operation: 'delete_directory', path, expect: { dev, ino, entries, bytes, partial, digest } }
      : { operation: 'delete_file', path, expect: { dev, ino } },
  )
  return texts.operations.deleted(display)
}
