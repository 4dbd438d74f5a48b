/*
 * Checks when a rewritten file counts as having lost text. Two thousand guest lines, plain or as
 * JSON, stand for a file longer than one read, and `ends` wraps the refusal so that it can be
 * expected to throw or not. Short itineraries and lists then test the milder note, which quotes
 * lines instead of failing.
 */
import { expect, test } from 'vitest'
import { noteOnLost, refuseLostEnd } from './lost-text.ts'

const guests = Array.from({ length: 2000 }, (_, at) => `第 ${at} 位客人，住 ${at % 30} 号房，早餐不要香菜`)
const list = guests.join('\n')
const json = JSON.stringify(guests, null, 2)
/**
 * A string pattern replaces the first match alone, so guest 5 changes and every other line stays a
 * copy.
 */
const corrected = (text: string) => text.replace('住 5 号房', '住 6 号房')
const ends = (replaced: string, text: string) => () => refuseLostEnd(replaced, text, '用命令。')

test('a text that was read only to the middle isn’t written back', () => {
  const read = corrected(list.slice(0, 40_000))
  expect(ends(list, read)).toThrow('结尾')
  // The closing quote and bracket make valid JSON of the cut list, but the bracket line has no
  // letter or digit and so can't pass for the ending.
  expect(ends(json, `${corrected(json).slice(0, 39_998)}"\n]`)).toThrow('结尾')
})

test.each([
  ['emptied', list, ''],
  ['summed up', list, '客人一共 2000 位\n都不要香菜'],
  ['corrected as a whole', list, corrected(list).replace('第 7 位', '')],
  ['without its middle', list, [...guests.slice(0, 900), ...guests.slice(1100)].join('\n')],
  ['short enough to have been read whole', guests.slice(0, 1000).join('\n'), guests.slice(0, 900).join('\n')],
])('a text that is %s is saved', (_, replaced, text) => {
  expect(ends(replaced, text)).not.toThrow()
})

// The new text has 17 characters against 40, less than half, so a note comes. Dropping just the
// last day leaves 29, and none does.
test('what a much shorter text has lost is quoted, and a little less passes without a word', () => {
  const days = ['# 行程', '周一 爬山', '周二 看海', '周三 逛老城', '周四 回家', '周五 收拾照片和行李']
  const lost = noteOnLost(days.join('\n'), '# 行程\n周一 休息\n（其余不变）')
  expect(lost?.note).toMatch(/\n周一 爬山\n周二 看海\n周三 逛老城\n周四 回家\n周五 收拾照片和行李$/)
  expect(noteOnLost(days.join('\n'), days.slice(0, -1).join('\n'))).toBeUndefined()
})

// Both sides are masked and trimmed before lines are compared, so a key that is kept still matches
// itself and isn't quoted as lost.
test('a list without its repeated lines has lost nothing, nor has a line with a key that is still there', () => {
  expect(noteOnLost('苹果\n香蕉  \n'.repeat(9), '苹果\n香蕉')).toBeUndefined()
  const key = 'api_key: sk-proj-abcdefghijklmnopqrstuvwx1234'
  expect(noteOnLost(`${'# 旧的说明'.repeat(20)}\n${key}`, key)?.note).not.toContain('api_key')
})
