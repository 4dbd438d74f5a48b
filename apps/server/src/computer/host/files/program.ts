/** What `sandboxed.ts` starts: each order is a line of JSON on standard input, its answer one on standard output. */
import { isRecord } from '#core/util/json.ts'
import { readLines } from '#core/util/lines.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { sipsImages } from '../image-darwin.ts'
import { HostPathError } from '../paths.ts'
import { darwinShell } from '../shell-darwin.ts'
import { hostFile } from './index.ts'
import type { FileAnswer, FileOrder } from './sandboxed.ts'

// In a terminal these signals reach all that the server has started. It waits for this process, which must not end half
// done.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})

// Electron's Node takes an ".asar" file, which many applications hold, for a folder. None could be copied or deleted.
Object.assign(process, { noAsar: true })

async function carryOut({ request, access, programs }: FileOrder): Promise<FileAnswer> {
  try {
    const host = { access, shell: darwinShell(programs), images: sipsImages(programs.sips) }
    return { answer: await hostFile(request, host) }
  } catch (error) {
    if (error instanceof HostPathError) return { refusal: error.message }
    const code = isRecord(error) && typeof error.code === 'string' ? error.code : ''
    return { refusal: zhCN.computerHost.fileFailed(code) }
  }
}

readLines(process.stdin, (order) => {
  void carryOut(JSON.parse(order)).then((answer) => process.stdout.write(`${JSON.stringify(answer)}\n`))
})
