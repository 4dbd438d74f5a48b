/*
 * Checks how a mail's date and attachments are rewritten for a model.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { toldMail } from './told-mail.ts'

afterEach(() => vi.unstubAllEnvs())

test('a mail of the early morning has the date that the user saw it come', () => {
  // The zone comes from the environment; eight hours on from 23:50 UTC it is 07:50 the next day.
  vi.stubEnv('TZ', 'Asia/Shanghai')
  const mail = { from: 'li@tenant.example', date: '2026-12-27T23:50:00.000Z' }
  expect(toldMail(mail)).toEqual({ ...mail, date: '2026-12-28T07:50:00+08:00' })
  expect(toldMail({ ...mail, date: '' }).date).toBe('')
})

test('attachments are told by the names that the user sees, and two of one name by their whole references', () => {
  const [contract, ...scans] = [`m:a1:${encodeURIComponent('合同 100%.pdf')}`, 'm:a2:scan.pdf', 'm:a3:scan.pdf']
  const attachments = [contract, 'file-id', ...scans]
  const attachmentNames = ['合同 100%.pdf', '承诺书.pdf', 'scan.pdf', 'scan.pdf']
  const { attachments: told } = toldMail({ from: 'li@tenant.example', date: '', attachments, attachmentNames })
  // Both scans shorten to one reference, so they keep their whole ones; `file-id` has no colon and
  // is told as a library file.
  expect(told).toEqual(['m:合同 100%.pdf', { fileId: 'file-id', name: '承诺书.pdf' }, ...scans])
})
