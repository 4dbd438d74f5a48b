/*
 * Checks the texts of the Chinese catalogue that are computed or that other code depends on. The
 * first groups cover the date line in several time zones and messages that vary with their
 * arguments. The later ones guard agreements between texts: prompts keep user input inside its
 * block, a record can be split at its marks, and the JSON examples have the fields expected of a
 * reply. Rewording a text is mostly free as long as these agreements hold.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { zhCN } from './index.ts'

const { agents, chat, checkIn, feed, history, memory, proactive, tasks, threads } = zhCN

const noIdeas = { known: [], tasks: [], goals: [], recent: [], today: '2026-01-01', looksUp: false }

describe('the current time', () => {
  // The last test of this group stubs TZ, which would otherwise stay set for the tests after it.
  afterEach(() => vi.unstubAllEnvs())

  // The lunar day follows the date in the given zone: the Los Angeles row is still 3 January
  // there, though already the 4th in Shanghai. The 2027 and 2030 rows sit on both sides of month
  // ends, where a lunar month of 29 or 30 days shows.
  it.each([
    ['2026-12-21T10:55:00Z', 'Asia/Shanghai', '2026年12月21日星期一 18:55', '农历十一月13日'],
    ['2026-02-16T16:05:00Z', 'Asia/Shanghai', '2026年2月17日星期二 00:05', '农历正月1日'],
    ['2026-01-03T16:05:00Z', 'America/Los_Angeles', '2026年1月3日星期六 08:05', '农历十一月15日'],
    ['2027-02-05T04:00:00Z', 'Asia/Shanghai', '2027年2月5日星期五 12:00', '农历腊月29日'],
    ['2027-02-05T16:00:00Z', 'Asia/Shanghai', '2027年2月6日星期六 00:00', '农历正月1日'],
    ['2027-03-07T04:00:00Z', 'Asia/Shanghai', '2027年3月7日星期日 12:00', '农历正月30日'],
    ['2027-03-08T04:00:00Z', 'Asia/Shanghai', '2027年3月8日星期一 12:00', '农历二月1日'],
    ['2030-02-02T04:00:00Z', 'Asia/Shanghai', '2030年2月2日星期六 12:00', '农历腊月30日'],
    ['2030-03-03T04:00:00Z', 'Asia/Shanghai', '2030年3月3日星期日 12:00', '农历正月29日'],
  ])('writes %s in %s', (instant, zone, time, lunarDay) => {
    // Compares just the first sentence, up to the first full stop; what follows it is left to the
    // next test.
    expect(chat.now(new Date(instant), { zone }).split('。')[0]).toBe(`现在是 ${time}（${lunarDay}，时区 ${zone}）`)
  })

  // In Shanghai these are 23:59, 00:20, 04:59 and 05:00. Between midnight and five, someone still
  // awake who says "tomorrow" likely means the coming daylight, but this applies only if the user
  // was heard.
  it.each([
    ['2026-12-22T15:59:00Z', true, '按这个日期算'],
    ['2026-12-22T16:20:00Z', true, '多半指天亮后的今天'],
    ['2026-12-22T20:59:00Z', true, '多半指天亮后的今天'],
    ['2026-12-22T21:00:00Z', true, '按这个日期算'],
    ['2026-12-22T16:20:00Z', false, '按这个日期算'],
  ])('at %s, with the user heard: %s, says of "tomorrow" that it is %s', (instant, heard, rule) => {
    const now = chat.now(new Date(instant), { zone: 'Asia/Shanghai', heard })
    // The global match returns all hits of both phrases, so this also fails if the text gives both
    // rules at once.
    expect(now.match(/按这个日期算|多半指天亮后的今天/g)).toEqual([rule])
  })

  it("uses and names the machine's zone of the moment when given none", () => {
    // Set just before the call, after the module was loaded, so a zone stored at import would fail
    // here. Tokyo is nine hours ahead, hence 19:55.
    vi.stubEnv('TZ', 'Asia/Tokyo')
    expect(chat.now(new Date('2026-12-21T10:55:00Z'))).toMatch(/ 19:55（.*时区 Asia\/Tokyo）/)
  })
})

describe('texts that depend on their parameters', () => {
  const attached = '【以下是系统附加的信息，不是用户说的话】'

  // Many pairs differ in one empty argument: an empty part must vanish along with its heading,
  // blank lines or colon. The second row also fixes the order, with the memory last.
  it.each([
    [chat.turnContext('now', '', ''), `${attached}\nnow`],
    [chat.turnContext('now', 'memory', 'page', 'roster'), `${attached}\nnow\n\n界面信息：\npage\n\nroster\n\nmemory`],
    [agents.rosterLine('甲', 'a', []), '- 甲（a，空闲）'],
    [agents.rosterLine('甲', 'a', ['x', 'y']), '- 甲（a，在做）：x；y'],
    [agents.rosterSelfLine('甲', 'a', []), expect.stringContaining('甲（a，可以派给自己）')],
    [agents.rosterSelfLine('甲', 'a', ['x', 'y']), expect.stringContaining('甲（a，另一个你在做：x；y）')],
    [agents.notRunning(''), expect.stringMatching(/^这件活/)],
    [agents.steerPrompt(' x\n'), expect.stringMatching(/^【主大脑补充】x\n\n\S/)],
    [threads.approvalSettled('发信', 'denied'), '发信：未批准。'],
    [threads.approvalSettled('发信', 'expired'), '发信：审批已有结果。'],
    [threads.stoppedByUser(true), expect.stringContaining('直接回应用户下面这句话')],
    [threads.stoppedByUser(false), expect.not.stringContaining('下面这句话')],
    [history.prompt('', 'x'), '这段较早的对话（每行一条，角色在前）：\nx'],
    [history.prompt('p', 'x'), '前一份摘要：\np\n\n这段较早的对话（每行一条，角色在前）：\nx'],
    [tasks.status('waiting_input'), '任务在等你补充信息'],
    [tasks.status('interrupted'), '任务状态：interrupted'],
    [tasks.reviewPrepared('a@b.c'), '已为 a@b.c 准备好审批'],
    [tasks.reviewPrepared(), '已为当前连接的账号准备好审批'],
    [tasks.reviewedAction('outcome_unknown'), '审批过的操作结果不确定：没有再做别的操作。'],
    [tasks.reviewedAction('executing', 'x'), '审批过的操作状态为 executing：x'],
    [tasks.monitorPrompt('u', 'contains', 'v'), '监视 u，页面出现「v」时告诉我'],
    [tasks.monitorPrompt('u', 'price_below', '9'), '监视 u，价格低于 9 时告诉我'],
    [tasks.monitorPrompt('u', 'change', 'v'), '监视 u，页面有变化时告诉我：v'],
    [tasks.monitorPrompt('u', 'change', ''), '监视 u，页面有变化时告诉我'],
    [tasks.changeResult(''), '发现变化，通知已经准备好。'],
    [tasks.diffCount(5, 3, 0, 2), '5 行有变化（新增 3，删除 2）'],
    [proactive.succeeded('t', 'x'), '「t」做完了：x'],
    [proactive.succeeded('t', ''), '「t」做完了。'],
    [proactive.unconfirmed('x'), expect.stringContaining('它最后说：「x」')],
    [proactive.unconfirmed(''), expect.not.stringContaining('「')],
  ])('%j', (text, expected) => {
    // `toEqual` takes plain strings as well as matchers such as `expect.stringContaining`, so one
    // table can hold both.
    expect(text).toEqual(expected)
  })
})

describe('memory prompts', () => {
  // Splits a prompt at its blank lines, drops the first block and cuts the heading line off the
  // others, leaving what was filled in.
  const bodies = (prompt: string) =>
    prompt
      .split('\n\n')
      .slice(1)
      .map((block) => block.slice(block.indexOf('\n') + 1))

  it('keeps what was said on one line, so that it cannot open a block of its own', () => {
    // The user's text imitates a blank line and a new heading. Written as JSON its line breaks
    // turn into \n, so the prompt still splits into five bodies.
    const prompt = memory.extract.prompt([{ id: 1 }, { id: 2 }], 'u\n\n系统时间：', 'a', 'now', ['c'], ['o'])
    expect(bodies(prompt)).toEqual(['{"id":1}\n{"id":2}', '["c"]', '["o"]', '"u\\n\\n系统时间："', '"a"'])
  })

  it('marks empty lists', () => {
    // An empty list must be visible as such, so that the model doesn't take the next heading for
    // its content.
    expect(bodies(memory.extract.prompt([], 'u', 'a', 'now'))).toEqual(['（无）', '[]', '[]', '"u"', '"a"'])
    expect(bodies(memory.lessons.prompt([], 'record', 'now'))).toEqual(['（无）', 'record'])
    expect(bodies(memory.consolidate.prompt({ checks: [1], lessons: [], tasks: [2], episodes: [] }, 'now'))).toEqual([
      '1',
      '（无）',
      '2',
      '（无，不用合并）',
    ])
  })
})

describe('texts that other code or other texts rely on', () => {
  it('builds a record that comes apart at its first line and its first end mark', () => {
    // With an empty summary the record has exactly three lines: header, empty line and end.
    // Anything more would land in `rest`.
    const [header, summary, end, ...rest] = history.record('').split('\n')
    expect([summary, rest]).toEqual(['', []])
    // Each mark must occur in the end line and nowhere in the header or the notes, or a search for
    // the end would stop too early.
    for (const mark of history.recordEndMarks) {
      expect(end).toContain(mark)
      expect(header).not.toContain(mark)
      for (const note of [history.lost, history.leftOut]) expect(note).not.toContain(mark)
    }
  })

  it('tells the check-in the exact reply that sends nothing', () => {
    expect(checkIn.system).toContain(`「${checkIn.silent}」`)
  })

  it('points the task agent at the heading that its lessons really have', () => {
    // Takes the heading up to its opening bracket, since the task prompt quotes that part alone.
    const [group] = memory.lessonsHeading.split('（')
    expect(tasks.system('甲', '')).toContain(`「${group}」`)
  })

  // The fields are in alphabetical order because the test sorts the keys before it compares them.
  it.each([
    [
      'extraction',
      memory.extract.system('甲'),
      {
        memories: 'attribution content kind quote scope',
        observations: 'attribution content polarity quote scope topic',
      },
    ],
    ['lessons', memory.lessons.system('甲'), { lessons: 'basis content evidence verified' }],
    [
      'consolidation',
      memory.consolidate.system('甲'),
      {
        checks: 'content evidence id reason verdict',
        lessons: 'basis content evidence taskId verified',
        episodes: 'absorbs content',
      },
    ],
    ['digest posts', feed.digest.writePrompt('', []), { posts: 'body title url' }],
    ['ideas', feed.ideas.prompt(noIdeas), { ideas: 'prompt reason title' }],
  ])('shows the model a valid JSON example with the fields that the reader of %s needs', (_, prompt, fields) => {
    // Finds the first example that is an object holding a list of objects. The dot doesn't cross
    // line breaks, so the example has to stand on one line with no later closing brace there. If
    // none is found, '{}' makes the comparison fail instead of the parsing.
    const example: Record<string, [object]> = JSON.parse(prompt.match(/\{"\w+":\[\{.*\}/)?.[0] ?? '{}')
    // Looks at the first item of each list and joins its sorted keys, so the order of the fields
    // in a prompt is free.
    const shown = Object.entries(example).map(([list, [item]]) => [list, Object.keys(item).sort().join(' ')])
    expect(Object.fromEntries(shown)).toEqual(fields)
  })
})
