/** The tool host through which agents work the user's Chrome and, where a product host is installed, their screen. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { messageOf } from '@assistant/server/core/util/text'
import { CHROME_BUNDLE_ID, type Log } from '../browser/channel.ts'
import { frontApp } from '../browser/connect.ts'
import { type LabelerFramework, windowLabeler } from '../browser/label.ts'
import { browserSetup } from '../browser/setup.ts'
import { type CuRuntime, type ScreenHost, withBrowser } from '../browser/with-browser.ts'
import { type ShowMainWindow, withFront } from './front.ts'
import { type Application, type ProductHost, withSetValue } from './set-value.ts'

export type { CuRuntime }

/** What we use of the desktop framework. The product host is handed the whole object. */
export interface CuFramework extends LabelerFramework {
  app: Application & { getName(): string }
}

interface CuOptions {
  dataDir: string
  /** Shows the main window without focusing it. */
  showApp(): void
  isAppFocused(): boolean
  showMainWindow: ShowMainWindow
  /** Where the product host lies, if there is one. */
  root: string
  chromeRoot: string
  bundleId?: string
  hostName?: string
  log: Log
}

interface ProductModule {
  createProductCu(framework: CuFramework, options: object): ProductHost | Promise<ProductHost>
}

const CU_BUNDLE_ID = 'com.orvanel.tamsk.preview'
const PRODUCT_MODULES = ['product-host.js', 'product-host.mjs', 'product-host.cjs', 'product-host.ts']

const NO_SCREEN: ScreenHost = {
  list: async () => ({ tools: [] }),
  call: () => Promise.reject(new Error('桌面 CU 暂不可用')),
}

/** Never fails for a missing or broken product host. The caller starts `browser`; closing the host closes it. */
export async function openCu(framework: CuFramework, options: CuOptions): Promise<CuRuntime> {
  const { dataDir, chromeRoot, log, showMainWindow, isAppFocused } = options
  // Whoever has just installed the extension is still in Chrome.
  const complete = async () => {
    if ((await frontApp()) === CHROME_BUNDLE_ID) await showMainWindow()
  }
  const setup = process.platform === 'darwin' ? browserSetup({ chromeRoot, complete }) : undefined
  const screen = await openProductHost(framework, options)
  const labeler = windowLabeler(framework)
  const joined = withBrowser(screen, { dataDir, chromeRoot, setup, log, labeler })
  return withFront(joined, showMainWindow, isAppFocused)
}

async function openProductHost(framework: CuFramework, options: CuOptions): Promise<ScreenHost> {
  const { dataDir, root, bundleId = CU_BUNDLE_ID, showApp, isAppFocused, log } = options
  const file = PRODUCT_MODULES.map((name) => join(root, name)).find((path) => existsSync(path))
  if (!file) return NO_SCREEN
  try {
    const { createProductCu }: ProductModule = await import(pathToFileURL(file).href)
    const hostName = options.hostName ?? framework.app.getName()
    const settings = { stateDir: join(dataDir, 'cu'), bundleId, hostName, showApp, isAppFocused }
    return withSetValue(await createProductCu(framework, settings), framework.app)
  } catch (error) {
    log(`桌面 CU 启动失败，浏览器仍可使用：${messageOf(error)}`)
    return NO_SCREEN
  }
}
