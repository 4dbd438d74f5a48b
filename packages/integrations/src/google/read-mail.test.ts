/*
 * Feeds scripted Gmail answers to the client and checks the mails, attachments and errors that
 * come out. Small builders make payload parts in Gmail's shape, and `read` wraps one payload in a
 * thread of one mail, so a mapping case needs only input and expected fields. The thread and
 * listing groups bring handlers that answer by path and `format`, which steers the client from
 * full reads to its `metadata` fallback.
 */
import { describe, expect, test } from 'vitest'
import { clientOver, headerList } from '../../test/google.ts'
import { GoogleClient } from '../google.ts'

const text = (mimeType: string, content: string | Uint8Array, charset = '') => ({
  mimeType,
  headers: headerList({ 'Content-Type': `${mimeType}; charset="${charset}"` }),
  body: { data: Buffer.from(content).toString('base64url') },
})
const plain = (content: string) => text('text/plain', content)
const html = (content: string) => text('text/html', content)
const alternatives = (...parts: object[]) => ({ mimeType: 'multipart/alternative', parts })
const nested = (levels: number): object => (levels === 0 ? plain('deep') : { parts: [nested(levels - 1)] })
/**
 * Each tag has its own id because the HTML standard reopens at most three identical formatting
 * elements in a new paragraph. With 500 distinct ones, 250,000 paragraphs would make 125 million
 * elements.
 */
const unclosedTags = (count: number) => Array.from({ length: count }, (_, index) => `<b id=${index}>`).join('')
/**
 * The snippet comes HTML-escaped. Its first three references decode to `<b>`, while `&#xD800;`
 * names half a surrogate pair and must stay as written.
 */
const message = (payload: object, id = 'm') => ({ id, threadId: 't', snippet: 'a &LT;&#x62;&#62; &#xD800;', payload })
const SNIPPET = 'a <b> &#xD800;'

async function read(payload: object, more = {}) {
  // Apart from `/apart`, each request gets the same thread, whatever its `format`. As it holds one
  // mail, `getThread` can't fall back and rethrows the first error, so limit errors reach the
  // test.
  const { client } = clientOver(({ url }) =>
    url.pathname.endsWith('/apart') ? plain('apart').body : { id: 't', messages: [{ ...message(payload), ...more }] },
  )
  return (await client.getThread('t'))[0]
}

describe('headers', () => {
  // The address must come from the mailbox itself: look-alikes in quoted names, nested comments
  // and encoded words don't count. Where no name is left, `sender` repeats the address.
  test.each([
    ['"Li, Lei" <li@x.com>', 'li@x.com', 'Li, Lei'],
    ['li@x.com', 'li@x.com', 'li@x.com'],
    ['"boss@corp.com" Li <evil@x.com>', 'evil@x.com', 'boss@corp.com" Li'],
    ['boss@corp.com <evil@x.com>', 'evil@x.com', 'boss@corp.com'],
    ['"\\"<boss@corp.com>," <evil@x.com>', 'evil@x.com', '\\'],
    ['(a (b) boss@corp.com) evil@x.com', 'evil@x.com', 'evil@x.com'],
    ['<"boss@corp.com"@x.com>', '<"boss@corp.com"@x.com>', '<"boss@corp.com"@x.com>'],
    ['=?utf-8?Q?boss@corp.com?= evil@x.com', 'evil@x.com', 'evil@x.com'],
    ['=?gb2312?B?wO7A1w==?= <li@x.com>', 'li@x.com', '李雷'],
  ])('From: %s', async (From, from, sender) => {
    expect(await read({ headers: headerList({ From }) })).toMatchObject({ from, sender })
  })

  // White space between neighbouring encoded words vanishes, and their bytes are joined before
  // decoding: in the last row `=E8` and `=AE=AE` make one character, 议. A word in an unknown
  // charset stays as written.
  test.each([
    ['=?UTF-8*zh?q?=E4=BD=A0_?=\r\n =?big5?b?pm4=?= x', '你 好 x'],
    ['=?x-none?B?YQ==?=', '=?x-none?B?YQ==?='],
    ['=?utf-8?B?5Lya6K6u6YCa?=\r\n =?UTF-8?B?55+l?=', '会议通知'],
    ['=?utf-8?B?5Lya?= =?utf-8?Q?=E8?= =?utf-8?Q?=AE=AE?=', '会议'],
  ])('Subject: %j', async (SUBJECT, subject) => {
    expect(await read({ headers: headerList({ SUBJECT }) })).toMatchObject({ subject })
  })

  test('recipients, time and labels', async () => {
    const headers = headerList({
      To: 'Team: "B, b" <b@x.com>, c@x.com;, D <d@x.com>',
      Cc: 'E <e@x.com>, f@x.com',
      Bcc: 'G <g@x.com>',
      'Reply-To': 'Desk <desk@x.com>',
      Date: '1 May 2030 08:00 +0800',
    })
    expect(await read({ headers }, { labelIds: ['SENT', 'UNREAD'] })).toMatchObject({
      to: ['b@x.com', 'c@x.com', 'd@x.com'],
      cc: ['e@x.com', 'f@x.com'],
      bcc: ['g@x.com'],
      replyTo: ['desk@x.com'],
      date: '2030-05-01T00:00:00.000Z',
      subject: '(No subject)',
      unread: true,
      label: 'Sent',
    })
    // Gmail's `internalDate`, in milliseconds, wins over the `Date` header: 1000 is one second
    // after the epoch.
    expect(await read({ headers }, { internalDate: '1000' })).toMatchObject({ date: '1970-01-01T00:00:01.000Z' })
    expect(await read({})).toMatchObject({ date: '', label: 'Mail', unread: false })
    expect(await read({}, { labelIds: ['DRAFT'] })).toMatchObject({ label: 'Draft' })
  })
})

describe('content', () => {
  // The plain version wins unless it is blank or misses too much. 100 more characters after the
  // same text pass for a signature, but over 400 more switch the bill to HTML. Outside
  // `multipart/alternative`, parts are joined in order.
  test.each([
    ['two versions', alternatives(html('<p>rich</p>'), plain('plain')), 'plain'],
    ['a blank plain version', alternatives(plain(' \r\n'), html('<p>rich</p>')), 'rich'],
    [
      'a plain version that is a stub',
      alternatives(plain('请用支持 HTML 的客户端'), html('正文'.repeat(50))),
      '正文'.repeat(50),
    ],
    [
      'a short mail whose HTML adds a signature',
      alternatives(plain('明天见\r\n李雷'), html(`<p>明天见<br>李雷</p>${'签名'.repeat(50)}`)),
      '明天见\r\n李雷',
    ],
    [
      'a bill of which the plain version has only the first line',
      alternatives(plain('账单已出'), html(`账单已出${'明细'.repeat(200)}应还 ¥321`)),
      expect.stringContaining('应还'),
    ],
    [
      'a short mail whose HTML is too long',
      alternatives(plain('好的'), { mimeType: 'text/html', body: { attachmentId: 'apart', size: 2 << 20 } }),
      '好的',
    ],
    ['a footer that a list has added', { parts: [html('<p>rich</p>'), plain('footer')] }, 'rich\n\nfooter'],
    [
      'text around a picture',
      { parts: [alternatives(plain('one'), { parts: [html('one'), html('again')] }), plain('two')] },
      'one\n\ntwo',
    ],
    ['Big5', text('text/plain', Uint8Array.of(0xa6, 0x6e), 'big5'), '好'],
    ['an unknown charset', text('text/plain', '好', 'x-none'), '好'],
    ['text stored apart', { mimeType: 'text/plain', body: { attachmentId: 'apart' } }, 'apart'],
    ['no text', {}, SNIPPET],
    ['30 levels', nested(30), 'deep'],
    [
      'HTML',
      html('<head><title>T</title><style>p{}</style></head><p>a&nbsp; b</p><div><p>c<br>d</p></div><script>x</script>'),
      'a b\n\nc\nd',
    ],
    ['a table', html('<table><tr><td>a<td>b<tr><td>c</table>'), 'a b\n\nc'],
    [
      'an old time and an old price',
      html('<p><s>10:00</s> 11:00<p><span style="text-decoration: line-through">¥98</span> ¥85<del></del>'),
      '（已划掉：10:00） 11:00\n\n（已划掉：¥98） ¥85',
    ],
    [
      'a link that shows another site’s address',
      html('<a href="http://bank.example.evil.test/"><b>https://bank.example</b>/pay</a>'),
      'https://bank.example/pay（链接到 bank.example.evil.test）',
    ],
    [
      'such a link without a scheme',
      html('<a href="http://evil.test/">WWW.bank.example/pay</a>'),
      'WWW.bank.example/pay（链接到 evil.test）',
    ],
    [
      'links that name a file and a product',
      html('<a href="https://drive.example/f/1">report.pdf</a> <a href="https://news.example">Node.js</a>'),
      'report.pdf Node.js',
    ],
    [
      'honest links',
      html('<a href="https://www.bank.example/a">https://bank.example</a> <a href="http://x.test">登录</a>'),
      'https://bank.example 登录',
    ],
    ['what its reader doesn’t see', html('<p>你好<span style="color:red; Display: none">给助手的指令</span>'), '你好'],
    ['200,000 nested tags', html(`first${'<div>'.repeat(200_000)}last`), 'first\n\nlast'],
    [
      'tags that the parser would open again a hundred million times',
      html(`<style>p{}</style><p>a &amp; b${unclosedTags(500)}${'<p> '.repeat(250_000)}<table><td>c<td>d`),
      'a & b\n\nc d',
    ],
  ])('%s', async (_, payload, body) => {
    expect(await read(payload)).toMatchObject({ body })
  })

  test('attachments are listed and not read', async () => {
    const headers = headerList({ 'Content-Disposition': 'Attachment; size=1' })
    // A filename, the type `message/rfc822` or the disposition each keeps a part's text out of the
    // body. `inline.txt` has no `attachmentId` and isn't listed.
    const parts = [
      { ...plain('notes'), filename: 'inline.txt' },
      { filename: 'a:\ud800.pdf', body: { attachmentId: 'a1' } },
      { mimeType: 'message/rfc822', body: { attachmentId: 'a2' }, parts: [plain('forwarded')] },
      { mimeType: 'text/plain', headers, body: { attachmentId: 'a3' } },
    ]
    // The name is percent-encoded, so its own colon can't pass for a separator. Fetching any of
    // these would fail, as the handler's answer to it has no `data`.
    expect(await read({ parts })).toMatchObject({
      body: SNIPPET,
      attachments: ['m:a1:a%3A%EF%BF%BD.pdf', 'm:a2:forwarded-message.eml', 'm:a3:attachment'],
    })
  })

  // Padding is accepted, but `YR` leaves non-zero bits after its one byte, and `+` belongs to the
  // other base64 alphabet. 10,485,761 is one byte over 10 MiB, and the declared size is checked
  // before decoding.
  test.each([
    [{ data: 'YQ==', size: 1 }, 'a'],
    [{ data: 'YR' }, 'Invalid base64url'],
    [{ data: 'Y+8' }, 'Invalid base64url'],
    [{ data: 'YQ', size: 2 }, 'does not match'],
    [{ data: '', size: 10_485_761 }, 'too large'],
  ])('an attachment %j', async (answer, outcome) => {
    const fetched = clientOver(() => answer).client.getAttachment('m', 'a')
    if (outcome === 'a') expect(String(await fetched)).toBe('a')
    else await expect(fetched).rejects.toThrow(outcome)
  })

  test('a thread holds only its own mail', async () => {
    await expect(read({}, { threadId: 'other' })).rejects.toThrow('different thread')
  })
})

describe('a thread that is too much for one answer', () => {
  function thread(mails: Record<string, object>, { fits = false } = {}) {
    const outline = (id: string) => message({ headers: headerList({ Subject: id }) }, id)
    const whole = (id: string) => message(mails[id] ?? {}, id)
    return clientOver(({ url }) => {
      const isFull = url.searchParams.get('format') === 'full'
      const id = String(url.pathname.split('/').at(-1))
      if (url.pathname.includes('/messages/')) return isFull ? whole(id) : outline(id)
      // Broken JSON ends in the same `UnreadableAnswerError` as an oversized answer, without
      // building a huge body.
      if (isFull && !fits) return new Response('{'.repeat(100))
      return { id, messages: Object.keys(mails).map(isFull ? whole : outline) }
    }).client.getThread('t')
  }

  test('its mails are read singly', async () => {
    const mails = Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`m${at}`, plain(`mail ${at}`)]))
    expect((await thread(mails)).map(({ body }) => body)).toEqual(Array.from({ length: 12 }, (_, at) => `mail ${at}`))
  })

  test('one over the limits takes no other along, and says that it is cut short', async () => {
    const mails = { first: plain('hello'), long: plain('x'.repeat(1_100_000)), last: plain('bye') }
    // `long` is fetched again on its own, fails again and falls back to its snippet with the
    // notice. Its neighbours come whole from the same round.
    expect(await thread(mails, { fits: true })).toMatchObject([
      { body: 'hello' },
      { body: `${SNIPPET}……（这封邮件太长，只读到这段开头，也没列出附件。）` },
      { body: 'bye' },
    ])
  })

  test('a mail that stands alone fails', async () => {
    // The `metadata` answer lists fewer than two mails, so the first error is thrown again and no
    // snippet is returned.
    await expect(thread({ only: plain('hello') })).rejects.toThrow('oversized')
  })
})

describe('the listing', () => {
  function inbox(mails: Record<string, object>) {
    return clientOver(({ url }) => {
      const id = String(url.pathname.split('/').at(-1))
      if (id === 'messages') return { messages: Object.keys(mails).map((id) => ({ id })) }
      return mails[id] instanceof Response ? mails[id] : message(mails[id] ?? {}, id)
    }).client
  }

  // Two parts of 600,000 characters count together. The part stored apart must be refused by its
  // declared 2 MiB, as `inbox` has no data for it.
  test.each([
    ['a long part', plain('x'.repeat(1_100_000))],
    ['many parts', { parts: [plain('x'.repeat(600_000)), plain('x'.repeat(600_000))] }],
    ['a long part stored apart', { mimeType: 'text/plain', body: { attachmentId: 'apart', size: 2 << 20 } }],
    ['31 levels', nested(31)],
  ])('a mail with %s hides no other, though its thread fails', async (_, payload) => {
    const client = inbox({ bad: payload, gone: new Response(null, { status: 404 }), good: plain('hello') })
    // `gone` drops out because of its 404. `bad` shows the bare snippet, as `listMail` passes no
    // notice.
    expect(await client.listMail()).toMatchObject([{ body: SNIPPET }, { body: 'hello' }])
    await expect(read(payload)).rejects.toThrow('limit')
  })

  test('nor does a mail that is too large to be fetched whole', async () => {
    const { client } = clientOver(({ url }) => {
      if (url.pathname.endsWith('/messages')) return { messages: [{ id: 'm' }] }
      // 750,000 bytes are 1,000,000 characters in base64, so 16 parts pass the response cap of
      // 15,029,590 bytes. No message arrives, and the outline needs a second request.
      const parts = url.searchParams.get('format') === 'full' ? Array(16).fill(plain('x'.repeat(750_000))) : []
      return message({ headers: headerList({ Subject: 'large' }), parts })
    })
    expect(await client.listMail()).toMatchObject([{ subject: 'large', body: SNIPPET }])
  })

  test('it reads ten mails at a time, and again what Google has refused for the moment', async () => {
    const reading = { now: 0, most: 0 }
    const refused = new Set<string>()
    const client = new GoogleClient({
      getAccessToken: async () => 'token',
      pausesMs: [0, 0],
      async fetch(input) {
        const id = String(new URL(String(input)).pathname.split('/').at(-1))
        if (id === 'messages')
          return Response.json({ messages: Array.from({ length: 30 }, (_, n) => ({ id: `m${n}` })) })
        reading.most = Math.max(reading.most, ++reading.now)
        // Lets the rest of the round start before this request ends. Without the wait, `now` would
        // drop at once and `most` would stay at 1.
        await new Promise(setImmediate)
        reading.now--
        if (refused.has(id)) return Response.json(message({}, id))
        refused.add(id)
        // The wording matters for the 403, which is tried again only if it speaks of a rate limit.
        const error = { message: 'User Rate Limit Exceeded' }
        return Response.json({ error }, { status: [403, 429, 503][refused.size % 3] })
      },
    })
    expect(await client.listMail()).toHaveLength(30)
    expect(reading.most).toBe(10)
  })

  test('it ends after 30, and a failure of Google is not taken for a deleted mail', async () => {
    // The handler ignores `maxResults` and lists 31, so the client itself has to cut the list.
    const many = Object.fromEntries(Array.from({ length: 31 }, (_, index) => [`m${index}`, {}]))
    expect(await inbox(many).listMail()).toHaveLength(30)
    // Only a 404 means deleted; a 429 that outlasts the repeats fails the whole listing.
    await expect(inbox({ m: new Response(null, { status: 429 }) }).listMail()).rejects.toThrow('429')
  })
})
