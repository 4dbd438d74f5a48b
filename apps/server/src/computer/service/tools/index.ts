/** The computer as a chat turn or a task's run gets it: its tools, and what the model has to know of it. */
import type { ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Provider } from '../service.ts'
import { hostTools } from './host.ts'
import { remoteTools } from './remote.ts'
import { type ComputerToolContext, type ComputerToolServices, oneAtATime, toolkitOf } from './toolkit.ts'

/**
 * The tools and the wrapper around them must get the same `kit`: its `calls` queue is what
 * `oneAtATime` runs each call in, and what the desktop tools wait on to learn that a step is over.
 */
export function computerTools(services: ComputerToolServices, context: ComputerToolContext): ToolDefinition[] {
  const kit = toolkitOf(services, context)
  const { provider } = services.computer
  const desktop = provider.name === 'e2b-desktop' ? provider.desktop : undefined
  return oneAtATime(provider.name === 'host' ? hostTools(kit) : remoteTools(kit, desktop), kit)
}

export async function computerInstructions(provider: Provider): Promise<string> {
  const { computerHost, remoteComputer } = zhCN
  if (provider.name === 'docker') return remoteComputer.docker + remoteComputer.common
  if (provider.name === 'e2b-desktop') return remoteComputer.desktop(provider.desktop.size) + remoteComputer.common
  // Docker and the remote desktop have returned above, so the provider left here is the host, the
  // one kind that is asked for a default browser. Without one, the browser paragraph is simply
  // left out of the prompt.
  const browser = await provider.backend.defaultBrowser()
  return computerHost.instructions(provider.backend.workspace) + (browser ? computerHost.browser(browser) : '')
}
