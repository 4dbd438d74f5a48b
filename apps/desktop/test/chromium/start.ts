/**
 * `npm run desktop:chromium -- [--smoke] [--web <folder>]`: the shell on a headless Chromium in place of Electron.
 * A parent that has forked this process may send it scripts to run in the first window, and gets their values back.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { messageOf } from '@assistant/server/core/util/text'
import { startShell } from '../../src/main.ts'
import { chromiumFramework } from './framework.ts'

const { values } = parseArgs({
  options: { smoke: { type: 'boolean' }, web: { type: 'string' } },
  allowPositionals: true,
})

const scratch = mkdtempSync(join(tmpdir(), 'orvanel-layer-'))
process.on('exit', () => rmSync(scratch, { recursive: true, force: true }))

/** The self-test writes into the web root. */
function copyOf(standIn: string): string {
  const folder = join(scratch, standIn)
  cpSync(join(import.meta.dirname, '..', standIn), folder, { recursive: true })
  return folder
}

function productHost(): string {
  if (process.env.ORVANEL_SMOKE_SCENARIO !== 'cu') return join(scratch, 'none')
  const root = copyOf('product-host')
  mkdirSync(join(root, 'runtime'))
  symlinkSync(process.execPath, join(root, 'runtime', 'node'))
  return root
}

const { framework, windows } = chromiumFramework()
startShell(framework, { web: values.web ? resolve(values.web) : copyOf('web'), productHost: productHost() })

process.on('message', (script: string) => {
  const [window] = windows
  const running = window?.webContents.executeJavaScript(script, true) ?? Promise.reject(new Error('No window is open'))
  running.then(
    (value) => process.send?.({ value }),
    (error) => process.send?.({ error: messageOf(error) }),
  )
})
