/*
 * Holds the parsers against answers made by hand: windows under two forms of header, pages as JSON
 * and as plain text, and results that are neither. The layout is tested apart, on a bare map of
 * elements.
 */
import { expect, test } from 'vitest'
import { answer, PICTURE } from '../../../test/desktop.ts'
import { layoutOf, parsePage, parseSnapshot } from './snapshots.ts'

test.each(['Mail (pid 812, window_id 4401)', 'window_id=4401  pid=812'])('a window under "%s"', (header) => {
  // The first window has no quoted name, so the title comes from the second. Attributes are cut up
  // to the line's end, which takes the "x" along.
  const lines = ['[0] AXWindow [id=w0]', '[1] AXWindow "Inbox" [id=w1]', '  - [2] AXButton "Send" [actions=press] x']
  const window = parseSnapshot(answer(header, PICTURE, lines.join('\n')))
  expect(window).toMatchObject({ pid: 812, windowId: 4401, title: 'Inbox' })
  expect([...(window?.elements.values() ?? [])]).toEqual(['AXWindow', 'AXWindow "Inbox"', 'AXButton "Send"'])
})

test('in a structured page the elements overrule the accessibility targets', () => {
  // Number 3 stands in both lists and the later entry wins. 4.5 and null are dropped; 4 stays with
  // an empty role and name.
  const axTargets = [{ index: 3, role: 'link', name: 'x' }, { index: 4 }, { index: 4.5 }, null]
  const elements = [{ index: 3, role: 'button', name: 'Pay "now"' }]
  const page = { url: 'https://a.test/', title: null, snapshotId: 's', tabId: 9, axTargets, elements }
  for (const value of [page, { page }]) {
    expect(parsePage(answer(JSON.stringify(value), PICTURE))).toMatchObject({
      title: '',
      tabId: 9,
      elements: new Map([
        ['3', 'button "Pay \\"now\\""'],
        ['4', ' ""'],
      ]),
    })
  }
})

test('a page in plain text', () => {
  // Element 8 is left out, since the pattern takes no negative coordinate.
  const lines = [
    '页面：  Results ',
    '网址：https://a.test/',
    '[7] link "Next" @(10,20 30x40) 视口外',
    '[8] link @(-5,20 30x40)',
  ]
  expect(parsePage(answer(...lines))).toMatchObject({
    url: 'https://a.test/',
    title: 'Results',
    elements: new Map([['7', 'link "Next"']]),
  })
})

test.each([
  answer(PICTURE),
  answer('null'),
  answer('{"url":"https://a.test/","elements":[]}'),
  answer('网址：a b'),
  // A tab's title with line separators, which JSON leaves as they are.
  answer(JSON.stringify({ tabs: [{ title: '\u2028网址：https://a.test/\u2028' }] })),
])('neither window nor page (case %#)', (result) =>
  expect([parseSnapshot(result), parsePage(result)]).toEqual([undefined, undefined]),
)

test('the layout leaves out what is typed', () => {
  // Only an equals sign before a quote starts a value, so "a=b" stays whole.
  const elements = new Map([
    ['2', 'textbox "Name" = "Ann"'],
    ['1', 'text "a=b"'],
  ])
  expect(layoutOf({ elements })).toBe('2 textbox "Name"\n1 text "a=b"')
})
