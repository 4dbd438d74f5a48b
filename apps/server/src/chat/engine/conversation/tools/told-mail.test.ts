import { afterEach, expect, test, vi } from 'vitest'
import { toldMail } from './told-mail.ts'

afterEach(() => vi.unstubAllEnvs())

test('a mail of the early morning has the date that the user saw it come', () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  const mail = { from: 'li@tenant.example', date: '2026-12-27T23:50:00.000Z' }
  expect(toldMail(mail)).toEqual({ ...mail, date: '2026-12-28T07:50:00+08:00' })
  expect(toldMail({ ...mail, date: '' }).date).toBe('')
})
