/*
 * Checks which reply addresses get a remark and where an answer that nobody looks at then goes.
 * Both functions are run on the same mails, since they rest on one judgement: a remark on any
 * address sends the answer to `from` instead.
 */
import { expect, test } from 'vitest'
import { answerAddresses, withMarkedReplyTo } from './reply-address.ts'

const from = 'wang@customer.example'

// Subdomains belong together in both directions, but `notcustomer.example` lacks the dot before
// the name. At a public provider only the same address passes, whatever its case. `noreply` counts
// only before the @.
test.each([
  [from, 'wang@customer-mail.example', true],
  [from, 'wang@notcustomer.example', true],
  [from, 'wang.assistant@Customer.example', false],
  [from, 'wang@mail.customer.example', false],
  ['news@mail.customer.example', from, false],
  ['no-reply@forms.example', from, false],
  ['shares-noreply@drive.example', from, false],
  ['wang@a.noreply.example', from, true],
  ['wang@163.com', 'wang.zong88@163.com', true],
  ['wang@163.com', 'wang@vip.163.com', true],
  ['wang@vip.163.com', 'Wang@VIP.163.com', false],
  [from, 'wang@163.com', true],
])('of a mail from %s, with answers to %s', (sender, address, leadsAway) => {
  const mail = { id: 'm', from: sender, replyTo: [address] }
  const warning = leadsAway ? '（不是发件人的地址，先问用户回给哪个）' : ''
  expect(withMarkedReplyTo(mail)).toEqual({ ...mail, replyTo: [address + warning] })
  expect(answerAddresses(mail)).toEqual([leadsAway ? sender : address])
})

const list = 'team@customer.example'
// A copy to an address suggests a list only where the domains agree; the stranger's still gets the
// remark that it isn't the sender's.
test.each([
  ['to a list that answers go to', { from, to: [list], replyTo: ['Team@customer.example'] }, '也发到了这个地址'],
  ['with a copy to it', { from, to: ['me@x.example'], cc: [list], replyTo: [list] }, '也发到了这个地址'],
  ['with a copy to a stranger', { from, cc: ['wang@163.com'], replyTo: ['wang@163.com'] }, '不是发件人的地址'],
  ['with a copy to its sender', { from, cc: [from], replyTo: [from] }, undefined],
  ['of a web form', { from: 'no-reply@forms.example', to: [from], replyTo: [from] }, undefined],
])('a mail %s', (_, mail, remark) => {
  expect(withMarkedReplyTo(mail).replyTo).toEqual(remark ? [expect.stringContaining(remark)] : mail.replyTo)
  expect(answerAddresses(mail)).toEqual(remark ? [from] : mail.replyTo)
})

test('of a list that sends in its members’ names, it is the sender that may be one', () => {
  const mail = { from: list, to: [list], replyTo: ['li@163.com'] }
  expect(withMarkedReplyTo(mail).replyTo).toEqual([expect.stringContaining('发到了 from')])
})

test('without an address of its own the answer goes to the sender', () => {
  expect(withMarkedReplyTo({ from })).toEqual({ from })
  // `replyTo` falls back to `from`, which is then judged like any other address and gets no
  // remark.
  expect(answerAddresses({ from })).toEqual([from])
})
