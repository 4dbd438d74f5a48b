/*
 * Checks what a mail draft keeps after cleaning, and which drafts are refused.
 */
import { expect, test } from 'vitest'
import { emailDraftSchema } from './mail.ts'

const draft = { to: ['li@example.com'], subject: 'Hi', body: 'Text' }

test('invisible characters go before trimming and before lengths are counted', () => {
  // Once cleaned and trimmed, 997 letters and "!" make exactly the 998 allowed. The body keeps its
  // outer whitespace.
  const subject = `\u200B ${'s'.repeat(997)}\u202E\u{E0041}! \u2066`
  expect(emailDraftSchema.parse({ ...draft, subject, body: ' a\uFEFF\u2060😀\n' })).toEqual({
    ...draft,
    subject: `${'s'.repeat(997)}!`,
    body: ' a😀\n',
    cc: [],
    bcc: [],
    attachmentIds: [],
  })
})

test.each([
  { subject: '\u200B\u{E007F}' },
  { subject: 'Hi\r\nBcc: eve@example.com' },
  { body: '\u200B' },
  { to: [] },
  { cc: ['li@example.com\nBcc: eve@example.com'] },
])('%j is refused', (change) => {
  // The array must match in length, so each change causes exactly one issue, at its own field.
  expect(emailDraftSchema.safeParse({ ...draft, ...change }).error?.issues).toMatchObject([
    { path: expect.arrayContaining(Object.keys(change)) },
  ])
})
