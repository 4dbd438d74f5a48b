/*
 * Exercises the file functions on real files in a temporary home and against a local HTTP server;
 * only the system's shell is faked. `HOME` is redirected because the path checks compare with the
 * home folder. The tests then look at what the shell was asked to open, or at the names and
 * contents left in the folder.
 */
import { readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { site } from '../../test/site.ts'
import { openFile, saveFile, showItemInFolder } from './files.ts'

function atHome() {
  // `openFile` resolves links before it opens, so the expected path must be resolved too.
  const home = realpathSync(temporaryFolder())
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const name of ['a.PDF', 'run.command']) writeFileSync(join(home, name), '')
  // Called a document, but leads to a command: the type must be checked again on the link's
  // target.
  symlinkSync('run.command', join(home, 'link.pdf'))
  return { home, shell: { openPath: vi.fn(async (_path: string) => ''), showItemInFolder: vi.fn() } }
}

test("opens a document in place, and passes the system's complaint on", async () => {
  const { home, shell } = atHome()
  await openFile('~/a.PDF', '', home, shell)
  expect(shell.openPath).toHaveBeenCalledExactlyOnceWith(join(home, 'a.PDF'))
  shell.openPath.mockResolvedValue('No application')
  await expect(openFile('~/a.PDF', '', home, shell)).rejects.toThrow('No application')
})

// The last case is refused for its name before any request is made, so nothing has to listen at
// that address.
test.for([
  ['~/../a.pdf', 'a.pdf', '文件不在家目录内'],
  ['~/run.command', 'a.pdf', '不支持打开此文件类型'],
  ['~/link.pdf', 'link.pdf', '不支持打开此文件类型'],
  ['~/moved.pdf', 'moved.pdf', '可能已经移走'],
  ['http://127.0.0.1:9/a.pdf', 'a.pdf/run.command', '不支持打开此文件类型'],
] as const)('refuses to open %s as %s', async ([source, name, refusal]) => {
  const { home, shell } = atHome()
  await expect(openFile(source, name, home, shell)).rejects.toThrow(refusal)
  expect(shell.openPath).not.toHaveBeenCalled()
})

// The prefix matters by itself: two characters are cut off, so "/etc/passwd" would become
// "tc/passwd" inside the home.
test.for(['/etc/passwd', '~/../x', '~x'])("doesn't show %s", (path) => {
  expect(() => showItemInFolder(path, atHome().shell)).toThrow('文件不在家目录内')
})

test('a download stays in its folder and overwrites nothing', async () => {
  const { home, shell } = atHome()
  const { url } = await site((request, response) => response.writeHead(request.url === '/' ? 200 : 404).end('content'))
  const folder = join(home, 'opened-files')
  // The folders in the first name are dropped, so both want the same file, and whoever writes
  // second gets " (1)".
  await Promise.all([openFile(url, '../../报告.Docx', home, shell), openFile(url, '报告.Docx', home, shell)])
  await saveFile(url, '.env', folder)
  await saveFile(url, '.env', folder)
  await expect(saveFile(`${url}/gone`, 'gone.txt', folder)).rejects.toThrow(/^404$/)

  // A leading dot starts no ending, hence ".env (1)".
  expect(readdirSync(folder).sort()).toEqual(['.env', '.env (1)', '报告 (1).Docx', '报告.Docx'])
  expect(shell.openPath.mock.calls.map(([path]) => readFileSync(path, 'utf8'))).toEqual(['content', 'content'])
})

test('a title that is too long for a file is cut, and keeps its number and its ending', async () => {
  const { home } = atHome()
  const { url } = await site((_request, response) => response.end())
  const title = '报'.repeat(90)
  for (const name of [`${title}.xlsx`, `${title}.xlsx`, `2.5 ${title}`]) await saveFile(url, name, join(home, 'saved'))
  // Each character takes 3 bytes. Of 255, ".xlsx" leaves 250, which hold 83; " (1).xlsx" leaves
  // 246, which hold 82. The third name has no ending, and "2.5 " leaves 251, again 83.
  expect(readdirSync(join(home, 'saved')).sort()).toEqual(
    [`${title.slice(0, 83)}.xlsx`, `${title.slice(0, 82)} (1).xlsx`, `2.5 ${title.slice(0, 83)}`].sort(),
  )
})
