/*
 * Checks the Chinese messages whose wording depends on their arguments: how an approved command
 * ended, a failed file operation and the description of an image. The first three tests spell out
 * the full expected text, so a change of wording in computer-host.ts has to be made here too. The
 * last one looks for a single phrase.
 */
import { expect, test } from 'vitest'
import { computerHost } from './computer-host.ts'

// An exit code of 0 must still be shown, so the message has to test for undefined and not for a
// falsy code.
test.each([
  ['failed', 2, '命令结束状态：failed（退出码 2）\noops'],
  ['interrupted', 0, '命令结束状态：interrupted（退出码 0）\noops'],
  ['interrupted', undefined, '命令结束状态：interrupted\noops'],
])('an approved command that ended %s with exit code %s', (status, exitCode, text) => {
  expect(computerHost.approvedEnded(status, exitCode, 'oops')).toBe(text)
})

test('a failed file operation names the system error code only when there is one', () => {
  expect(computerHost.fileFailed('EACCES')).toBe('文件操作失败（EACCES），请检查路径和权限。')
  expect(computerHost.fileFailed('')).toBe('文件操作失败，请检查路径和权限。')
})

test("an image is described by the file's own format and size, and a scaled copy apart from them", () => {
  const image = { width: 1024, height: 768, original: { width: 4032, height: 3024, format: 'heic' } }
  const file = '图片「a.heic」：HEIC 格式，4032×3024。'
  expect(computerHost.operations.imageRead('a.heic', { ...image, copied: false })).toBe(file)
  expect(computerHost.operations.imageRead('a.heic', { ...image, copied: true })).toBe(
    `${file}为了发给你，另做了一份 1024×768 的 JPEG 副本；文件本身仍是 HEIC，没有改动。`,
  )
})

// The price list's short side of 123 is under 400, and twice it is under 1080. The strip's 154 is
// small too, but 308 is not below its original 300.
test.each([
  ['a price list', 1080, 9000, 123, 1024, true],
  ['a screenshot', 1170, 2532, 473, 1024, false],
  ['a small strip', 2000, 300, 1024, 154, false],
])('a copy of %s is told to be illegible only when it is', (_, width, height, copyWidth, copyHeight, isIllegible) => {
  const original = { width, height, format: 'png' }
  const told = computerHost.operations.imageRead('a', { width: copyWidth, height: copyHeight, copied: true, original })
  expect(told.includes('裁成几段')).toBe(isIllegible)
})
