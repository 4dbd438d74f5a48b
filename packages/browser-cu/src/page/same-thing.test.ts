/*
 * Checks when a listed delete button still counts as the same one after its row's text has
 * changed. Each case lists some rows, then holds the first against new words, with the real
 * countdown logic and no page.
 */
import { withEarlierTimes } from '@assistant/domain/countdown'
import { expect, test } from 'vitest'
import { createSameThing } from './same-thing.ts'

const sameThing = createSameThing(withEarlierTimes)

/** A list of delete buttons, each with what its row says. */
function list(...rows: string[]) {
  // Seen ten seconds ago, so "0:49" is set back to "0:59" before it is compared. Each button has
  // its own row, or a text said twice wouldn't count as shared.
  const listed = rows.map((says, id) => ({
    role: 'button',
    name: '删除',
    says,
    id,
    at: Date.now() - 10_000,
    row: [id],
  }))
  const compare = sameThing.among(listed)
  /** Holds the first one against what its row says now. */
  const first = (rule: 'isSame' | 'isSameAfterFilling', says: string, name = '删除') => {
    const [known] = listed
    return known && compare[rule](known, { role: 'button', name, says })
  }
  return { first }
}

// Both rows of the first case say "# 人在看", so 甲 alone tells them apart and 5 may become 9. "订单 #"
// tells nothing apart, so there the figures must match.
test.each([
  [['甲\n5 人在看', '乙\n6 人在看'], '甲\n9 人在看', true],
  [['甲\n5 人在看', '乙\n6 人在看'], '乙\n5 人在看', false],
  [['甲\n已读', '乙\n已读'], '甲\n未读\n更多', true],
  [['订单 1', '订单 2'], '订单 3', false],
  [['G7301\n余 40 张', 'G7311\n余 33 张'], 'G7301\n余 39 张', true],
  [['甲\n12月30日 7排8座', '乙\n12月31日 1排1座'], '甲\n12月31日 7排8座', false],
  [['甲 18:30\n座位 7排', '乙 18:30\n座位 8排'], '甲 18:30\n座位 7排', true],
  [['甲\n余 8 座', '乙\n余 9 座'], '甲\n余 7 座', true],
  [['还剩 0:59', '还剩 5:00'], '还剩 0:49', true],
  [['10:30', '11:30'], '11:30', false],
])('of the rows %j, is the first still the same when it says %j? %s', (rows, now, isSame) => {
  expect(list(...rows).first('isSame', now)).toBe(isSame)
})

// Only all the words of the second row make it another's, so an added total passes. The last case
// fails by the button's name.
test('a row follows what is filled in there, but is another’s when the list sorts itself by that', () => {
  const { first } = list('甲\n1 件', '乙\n2 件')
  expect(first('isSameAfterFilling', '甲\n3 件\n合计 297 元')).toBe(true)
  expect(first('isSameAfterFilling', '乙\n2 件')).toBe(false)
  expect(first('isSameAfterFilling', '甲\n3 件', '支付')).toBe(false)
})
