/*
 * Sends mails through a Gmail client whose requests a handler in the test answers, then decodes
 * the raw mail from the body of the first write. `send` lays a few changes over one common draft,
 * and a second parser reads the result. The tests cover the encoding, what a reply takes from its
 * source mail, and input that must be refused with no write recorded.
 */
import { type EmailDraft, emailDraftSchema } from '@assistant/domain/mail'
import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import { clientOver, headerList } from '../../test/google.ts'
import type { Attachment } from './mime.ts'

/**
 * `topicOf` takes both prefixes off, so as a reply this draft matches the default source subject
 * in `gmail()`.
 */
const draft = emailDraftSchema.parse({ to: ['a@x.com'], subject: 'RE: re:你好', body: 'hi' })
const reply = { replyToMessageId: 'm' }
const file = { name: 'a.pdf', mimeType: 'application/pdf', bytes: Uint8Array.of(0, 255) }
/**
 * Ten is still allowed for one file: `sized(10)` twice plus the two bytes of `file` breaks only
 * the total limit.
 */
const sized = (mebibytes: number) => ({ ...file, bytes: new Uint8Array(mebibytes * 1024 * 1024) })

function gmail(sourceHeaders: Record<string, string> = {}, sendAnswer: object = { id: 'sent' }) {
  const headers = headerList({ 'Message-ID': '<m@x>', Subject: '=?utf-8?B?5L2g5aW9?=', ...sourceHeaders })
  const { client, writes } = clientOver(({ url, method }) => {
    if (method === 'POST') return sendAnswer
    return url.pathname.endsWith('/profile')
      ? { emailAddress: 'me@x.com' }
      : { id: 'm', threadId: 't', payload: { headers } }
  })
  async function send(change: Partial<EmailDraft>, attachments: Attachment[] = []) {
    await client.sendEmail({ ...draft, ...change }, attachments)
    const { raw, threadId } = JSON.parse(String(writes()[0]?.body))
    const source = Buffer.from(raw, 'base64url').toString()
    return { source, threadId, read: await PostalMime.parse(source) }
  }
  return { send, writes }
}

test('another parser reads back all that was sent, from short lines of ASCII', async () => {
  // The emoji takes four bytes in UTF-8. The first encoded word has to end after the 39 x, so that
  // the emoji goes whole into the next one.
  const subject = `${'x'.repeat(39)}😀${'周报'.repeat(20)}`
  const recipients = { to: ['a@x.com', 'b@x.com'], cc: ['c@x.com'], bcc: ['d@x.com'] }
  const name = "李's (*).pdf"
  const { source, read, threadId } = await gmail().send({ ...recipients, subject, body: '长'.repeat(99) }, [
    { ...file, name },
  ])

  expect(read).toMatchObject({
    from: { address: 'me@x.com' },
    to: [{ address: 'a@x.com' }, { address: 'b@x.com' }],
    cc: [{ address: 'c@x.com' }],
    bcc: [{ address: 'd@x.com' }],
    subject,
    text: expect.stringContaining('长'.repeat(99)),
    attachments: [{ filename: name, content: file.bytes.buffer }],
  })
  expect(threadId).toBeUndefined()
  expect(source).toContain(`Subject: =?UTF-8?B?${btoa('x'.repeat(39))}?=\r\n =?UTF-8?B?`)
  // `encodeURIComponent` leaves the apostrophe, brackets and star as they are, but this form of
  // the parameter needs them escaped.
  expect(source).toContain("filename*=UTF-8''%E6%9D%8E%27s%20%28%2A%29.pdf")
  expect(source.split('\r\n').filter((line) => !/^[ -~]{0,90}$/.test(line))).toEqual([])
})

test('a mail without attachments is one part, with CRLF in its text', async () => {
  const { source } = await gmail().send({ body: 'a\nb\rc\r\nd' })
  expect(source.split('MIME-Version: 1.0\r\n')[1]).toBe(
    `Content-Type: text/plain; charset=UTF-8\r\nContent-Transfer-Encoding: base64\r\n\r\n${btoa('a\r\nb\r\nc\r\nd')}`,
  )
  expect(source).not.toMatch(/^B?cc:/im)
})

/** Of 20 characters each, with the blank behind it. */
const messageIds = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => `<${String(from + index).padStart(15, '0')}@x>`).join(' ')

// Sixty ids of 20 characters and `<m@x>` make 1205, over the limit of 950. The first id, a blank
// and `<m@x>` take 25, and the 925 left hold 46 more ids, 14 to 59. In the last row the first id
// has 945 characters, which makes 951 with `<m@x>`, so it is dropped.
test.each([
  ['', '<m@x>'],
  ['<a@x><m@x>  <b@x> ', '<a@x> <m@x> <b@x>'],
  ['<a@x>\r\n\t<b@x>', '<a@x> <b@x> <m@x>'],
  ['<a@x>,<no-id> text, <b@x>;', '<a@x> <b@x> <m@x>'],
  [messageIds(0, 60), `${messageIds(0, 1)} ${messageIds(14, 60)} <m@x>`],
  [`<${'a'.repeat(941)}@x> <b@x>`, '<b@x> <m@x>'],
])('a reply to a mail with the references %j', async (References, references) => {
  expect(await gmail({ References }).send(reply)).toMatchObject({
    threadId: 't',
    read: { inReplyTo: '<m@x>', references },
  })
})

// The draft's subject comes first, the source's second. Only counts before the leading colons are
// dropped: the "（2）" inside a topic has to match. An empty source subject also accepts the
// placeholder.
test.each([
  ['Re: 合同', '回复：合同'],
  ['回复: Re：答覆: 合同  附件', 'RE: 合同 附件'],
  ['Re: 合同', '回复(2)：合同'],
  ['Re: 合同（2）：附件', 'Re[3]: 回复（12） ： 合同（2）：附件'],
  ['Re: (No subject)', ''],
])('%s answers "%s"', async (subject, Subject) => {
  expect(await gmail({ Subject }).send({ ...reply, subject })).toMatchObject({ threadId: 't', read: { subject } })
})

// The long name has only 61 characters but 181 bytes, and bytes are what count. The Message-ID of
// 954 characters can't be shortened like older references, because a reply must name the mail it
// answers.
test.each<[string, Partial<EmailDraft>, Record<string, string>?, Attachment[]?]>([
  ['Invalid subject', { subject: 'a\tb' }],
  ['Replies require replyToMessageId', { threadId: 't' }],
  ['Reply thread does not match', { ...reply, threadId: 'other' }],
  ['Reply subject must match', { ...reply, subject: 'Re: 再见' }],
  ['Invalid Message-ID', reply, { 'Message-ID': '<m@x>\r\nBcc: evil@x.com' }],
  ['no valid Message-ID', reply, { 'Message-ID': '<m@x> Bcc: <evil@x.com>' }],
  ['Invalid References', reply, { References: '<a@x>\0<b@x>' }],
  ['exceeds the supported length', reply, { 'Message-ID': `<${'a'.repeat(950)}@x>` }],
  ['count exceeds', {}, {}, Array(11).fill(file)],
  ['Invalid attachment name:', {}, {}, [{ ...file, name: 'a\nb' }]],
  ['name length', {}, {}, [{ ...file, name: `${'长'.repeat(60)}x` }]],
  ['MIME type', {}, {}, [{ ...file, mimeType: 'a/b\r\nX: y' }]],
  ['10 MiB limit', {}, {}, [sized(11)]],
  ['20 MiB limit', {}, {}, [sized(10), sized(10), file]],
])('refused before anything is sent: %s', async (message, change, headers, attachments) => {
  const { send, writes } = gmail(headers)
  await expect(send(change, attachments)).rejects.toThrow(message)
  expect(writes()).toEqual([])
})

// The write has already gone out when its answer fails the schema, so the error must not read like
// a refusal, after which sending again would be harmless.
test('an answer without an id leaves the outcome unknown', async () => {
  await expect(gmail({}, {}).send({})).rejects.toMatchObject({ code: 'outcome_unknown' })
})
