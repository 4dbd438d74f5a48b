/** What is fixed for the life of the process: its flags, its folders and what the package manifest says. */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { DEFAULT_CHROME_ROOT } from '@assistant/browser-cu'
import { defaultDataDir, givenDataDir } from '@assistant/server/core/config'
import type { Environment } from '@assistant/server/core/env-file'
import { z } from 'zod'
import type { App } from './framework.ts'
import { isPermissionLink } from './permissions/deep-links.ts'
import { APP_ORIGIN, DEVELOPMENT_ORIGIN } from './window/addresses.ts'

/** Where the outside parts lie when the application runs from its checkout. */
export interface CheckoutFolders {
  web: string
  productHost: string
}

export interface Launch {
  /** Set in the self-test, and only there. */
  scenario?: string
  /** The pages come from their development server. */
  development: boolean
  appUrl: string
  /** The page that the first window opens on. */
  firstUrl: string
  version: string
  manifest: z.output<typeof manifestSchema>
  dataDir: string
  /** The framework's own folder. The shell keeps its files there too. */
  storageDir: string
  chromeRoot: string
  webRoot: string
  productHostRoot: string
  speechServer: string
}

const manifestSchema = z.object({
  /** The name of a data folder beside the default one. */
  orvanelDataFolder: z.string().optional(),
  orvanelBundleId: z.string().optional(),
  /** "local" gets no updates and keeps away from the user's Chrome. */
  orvanelBuildChannel: z.string().optional(),
  orvanelDisplayName: z.string().optional(),
  reportUploadPassword: z.string().optional(),
})

const WORKSPACE = join(import.meta.dirname, '..')

/** Raises when a manifest can't be read. */
export function readLaunch(
  { app, resourcesPath }: { app: Pick<App, 'isPackaged' | 'getAppPath' | 'getVersion'>; resourcesPath: string },
  checkout: CheckoutFolders,
  { argv, env }: { argv: string[]; env: Environment } = process,
): Launch {
  const packaged = app.isPackaged
  const manifest = manifestSchema.parse(readManifest(app.getAppPath()))
  const scenario = argv.includes('--smoke') ? scenarioOf(env.ORVANEL_SMOKE_SCENARIO, packaged) : undefined
  const development = !packaged && env.ORVANEL_DEV === '1'
  const appUrl = development ? DEVELOPMENT_ORIGIN : `${APP_ORIGIN}/`
  const deepLink = argv.find(isPermissionLink)
  const dataDir = givenDataDir(env) ?? resolve(scenario ? scratchInstallation(env) : usersDataDir(manifest, env))
  const ownChrome = scenario !== undefined || manifest.orvanelBuildChannel === 'local'

  return {
    scenario,
    development,
    appUrl,
    firstUrl: deepLink ? new URL(new URL(deepLink).pathname, appUrl).href : appUrl,
    version: packaged ? app.getVersion() : checkoutVersion(),
    manifest,
    dataDir,
    storageDir: join(dataDir, 'desktop-storage'),
    chromeRoot: env.ORVANEL_CHROME_ROOT?.trim() || (ownChrome ? join(dataDir, 'chrome-profile') : DEFAULT_CHROME_ROOT),
    webRoot: packaged ? join(resourcesPath, 'web') : checkout.web,
    productHostRoot: packaged ? join(resourcesPath, 'cu-runtime') : checkout.productHost,
    speechServer: join(packaged ? resourcesPath : join(WORKSPACE, 'vendor'), 'voice', 'llama-server'),
  }
}

/** The other scenarios break the application on purpose, which a packaged one must not offer. */
function scenarioOf(asked: string | undefined, packaged: boolean): string {
  return asked && (asked === 'cu' || !packaged) ? asked : 'main'
}

function usersDataDir({ orvanelDataFolder }: Launch['manifest'], env: Environment): string {
  const standard = defaultDataDir(process.platform, env)
  return orvanelDataFolder ? join(standard, '..', orvanelDataFolder) : standard
}

/** The self-test overwrites settings, so it gets neither the user's folder nor the user's database unasked. */
function scratchInstallation(env: Environment): string {
  delete env.DATABASE_URL
  return mkdtempSync(join(tmpdir(), 'orvanel-smoke-'))
}

function checkoutVersion(): string {
  return z.object({ version: z.string() }).parse(readManifest(join(WORKSPACE, '../..'))).version
}

function readManifest(folder: string): unknown {
  return JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
}
