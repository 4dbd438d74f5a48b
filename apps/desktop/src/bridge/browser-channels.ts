/** The page's view of browser control. The page may ask before that is built. */
import { join } from 'node:path'
import { messageOf } from '@assistant/server/core/util/text'
import { z } from 'zod'
import { EXTENSION_SOURCE, installExtension } from '../browser/extension-files.ts'
import type { Shell } from '../shell.ts'
import type { Channels } from './bridge.ts'

/**
 * Nothing at all is accepted, but an object with any other member is refused.
 */
const setupSchema = z.strictObject({ install: z.boolean().optional(), reload: z.boolean().optional() }).optional()

/**
 * An id of the wrong type counts as absent, and at least one must remain: `{ agentId: 'a', tabId:
 * '7', taskId: 't' }` passes with the task alone, while the same without `taskId` is refused.
 */
const taskTabSchema = z
  .object({
    agentId: z.string(),
    tabId: z.int().optional().catch(undefined),
    taskId: z.string().optional().catch(undefined),
  })
  .refine(({ tabId, taskId }) => tabId !== undefined || taskId !== undefined)

export function browserChannels({ framework, launch, shellLog, mainWindow, browser }: Shell): Channels {
  const copyExtension = async () =>
    installExtension(launch.dataDir, EXTENSION_SOURCE, { chromeRoot: launch.chromeRoot })

  function running() {
    // Asked anew for each request, because the runtime may appear after the channels were opened.
    const runtime = browser()
    if (!runtime) throw new Error('浏览器连接组件尚未启动。')
    return runtime
  }

  return {
    // Before there is a runtime, the extension is still copied, so the page has a path to show.
    browserExtensionStatus: async () =>
      browser()?.status() ?? { path: await copyExtension(), state: 'disconnected', label: '还没连上' },
    async prepareBrowserExtension(_page, given) {
      const options = checked(setupSchema, given, '浏览器安装参数不正确。')
      const runtime = running()
      try {
        // The `await` is needed: without it a rejection would pass by the `catch` below.
        return await runtime.prepareExtension(options)
      } catch (error) {
        // The set-up has brought Chrome to the front, and the message is in our window.
        shellLog.log(`浏览器安装：${messageOf(error)}`)
        mainWindow.current?.show()
        mainWindow.current?.focus()
        throw error
      }
    },
    browserTaskPreview(_page, given) {
      const target = checked(taskTabSchema, given, '缺少任务标签页。')
      // Answers undefined while there is no runtime, where setting up and opening the extension
      // page fail instead.
      return browser()?.preview(target.agentId, target)
    },
    showBrowserTask(_page, given) {
      const target = checked(taskTabSchema, given, '缺少任务标签页。')
      return browser()?.showTab(target.agentId, target)
    },
    revealBrowserExtension: async () => framework.shell.showItemInFolder(join(await copyExtension(), 'manifest.json')),
    openBrowserExtensionPage: () => running().openExtensionPage(),
  }
}

/**
 * The page gets the fixed refusal in place of the schema's own error.
 */
function checked<T>(schema: z.ZodType<T>, value: unknown, refusal: string): T {
  const result = schema.safeParse(value)
  if (!result.success) throw new Error(refusal)
  return result.data
}
