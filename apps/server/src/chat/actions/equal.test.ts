/*
 * Proposes payment clicks through the action service on an empty store and looks at which requests
 * share a card. In a chat, a later turn repeats the click under a new key, and the number of open
 * cards tells whether it was taken for the same. In a task the key stays the same and only the
 * payee in the page's text changes.
 */
import { expect, test } from 'vitest'
import { testActions } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'

const FORM = ['张三', '50']
const TEXT = ['转账给', '王五', '余 12 人未付']

test.each([
  ['the same', FORM, TEXT, 1],
  ['the same on a page that goes on', FORM, ['系统将于今晚 23:30 维护', '转账给', '王五', '余 9 人未付'], 1],
  ['one with another form', ['李四', '50'], TEXT, 2],
  ['one that only the page’s text tells apart', FORM, ['转账给', '赵六', '余 12 人未付'], 2],
  ['the same on a page that has changed its text by itself', FORM, ['转账给', '王五', '客服较忙'], 1, '7 3'],
])(
  'after a click in Chrome that waits, a later turn asks for %s',
  async (_, order, details, cards, touches = '7 5') => {
    const { actions } = testActions(await emptyStore())
    const ask = (runId: string, n: number, seen: { order: string[]; details: string[]; touches: string }) => {
      // The element number goes from 7 to 9 between the turns; requestOf drops it and compares the
      // element's text instead.
      const step = { sessionId: 'a', tool: 'browser_click', args: { n }, reason: '涉及付款或下单' }
      const data = { ...step, seen: { title: '转账', elements: { [n]: 'button "确认转账"' }, ...seen } }
      const chat = { threadId: 't', runId }
      return actions.propose('me', { kind: 'computer.desktop', data }, { key: runId, agentId: 'a', chat })
    }
    // The run ids must differ, because findEqual passes over cards of the same run unless they
    // already list the repeated id.
    await ask('1', 7, { order: FORM, details: TEXT, touches: '7 3' })
    await ask('2', 9, { order, details, touches })
    const open = (await actions.chatActions('me', 't')).filter(({ status }) => status === 'awaiting_review')
    expect(open).toHaveLength(cards)
  },
)

test('a task whose first card was refused asks again for an order that only the page’s text tells apart', async () => {
  const { actions } = testActions(await emptyStore())
  const ask = (to: string) => {
    const seen = { title: '转账', elements: { 7: 'button "确认转账"' }, details: ['转账给', to] }
    const data = { sessionId: 'a', tool: 'browser_click', args: { n: 7 }, reason: '涉及付款或下单', seen }
    return actions.propose('me', { kind: 'computer.desktop', data }, { key: 'task:click', taskId: 'task' })
  }
  const { id, hash } = await ask('王五')
  await actions.decide('me', id, hash, 'deny')
  expect(await ask('赵六')).toMatchObject({ status: 'awaiting_review' })
  // The refusal for the first payee still holds after the other order was asked in between, under
  // the same id.
  expect(await ask('王五')).toMatchObject({ id, status: 'denied' })
})
