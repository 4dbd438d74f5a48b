/*
 * Tests the skills from the front matter parser up to the tools that a model calls. `setUp` puts
 * `PackageSkills` over a real `FileSkills` folder and real installed packages, with only the
 * computer replaced by a small stub. Most tests act through `call`, as a model would, and then
 * look at the files on disk, at the store beneath the tools or at the prompt section. Several
 * depend on the order of their steps, because a later expectation counts what earlier steps have
 * left behind.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Program } from '#computer/host/shell.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { labelledReferenceTo } from '#core/secrets/notation.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { folderWith, skillFile, testExtensions } from '../../../test/extensions.ts'
import { captureLog } from '../../../test/log.ts'
import { lacks } from '../../../test/programs.ts'
import { parseSkill, serializeSkill } from './format.ts'
import { PackageSkills } from './package-store.ts'
import { FileSkills } from './store.ts'
import { skillsSection, skillTools } from './tools.ts'

/**
 * The provider decides whether packages can run: `host` gives each reading an execution copy,
 * while another name makes `prepare` answer with `executionUnavailable` instead.
 */
async function setUp(provider = 'host') {
  const bench = await testExtensions()
  const confined = vi.fn(async (program: Program) => program)
  // `prepare` offers `/elsewhere` first and `bench.home` second. Only paths under the home resolve
  // here, which is why the tests look for the copies there.
  const presentable = async (path: string) =>
    path.startsWith(bench.home) ? path : Promise.reject(new Error('outside'))
  const skills = new PackageSkills({
    store: bench.store,
    authored: new FileSkills(bench.dataDir),
    extensions: bench.extensions,
    computer: {
      provider: { name: provider },
      workspace: '/elsewhere',
      presentable,
      confined,
    },
    config: { computerEnabled: true, computerHostRoots: [bench.home] },
  })
  const tools = skillTools(skills, { owner, signal: new AbortController().signal, before: async () => {} })
  // `Object()` turns an `undefined` result into `{}`, so a test can read a property of any answer
  // without a check.
  const call = async (name: string, args: object) =>
    Object(await tools.find((tool) => tool.name === name)?.execute(args))
  return { ...bench, skills, call, confined }
}

const text = { name: '周报', description: '写周报时', body: '三段' }

// The first case keeps the second colon, since a key ends at the first one, and loses the stray
// `\r` by trimming. In the second, the indented line and the `#` line are no fields; otherwise
// `no` would replace the name. The third hides the same invisible character once as a JSON escape
// and once raw: cleaning comes after decoding, so both go. The last joins a block's indented and
// blank lines with single spaces.
test.for([
  ['description: Use when: x\r\nname: "a\\"b"\r', { name: 'a"b', description: 'Use when: x' }],
  ["name: 'it''s'\n  skipped: yes\n# name: no", { name: "it's", description: '' }],
  ['description: "a\\udb40\\udc41"\nname: n\u{E0041}', { name: 'n', description: 'a' }],
  ['description: >-\n  one\n\n  two: 2\nname: n', { name: 'n', description: 'one two: 2' }],
] as const)('reads the front matter %j', ([frontMatter, fields]) => {
  expect(parseSkill(`---\n${frontMatter}\n---\n body\u{E0041} \n`)).toEqual({ ...fields, body: 'body' })
})

test('no front matter is long enough to freeze the server', () => {
  // Two inputs on which a backtracking pattern could take quadratic time: a million lone `\r` in
  // one line without a colon, and a million spaces inside a value. Only the ends are trimmed, so
  // the name keeps 1 + 1,000,000 + 1 characters.
  const frontMatter = `${'a\r'.repeat(1_000_000)}\nname: >\n a${' '.repeat(1_000_000)}b`
  expect(parseSkill(`---\n${frontMatter}\n---\nbody`).name).toHaveLength(1_000_002)
})

test('skills saved side by side get an id each, and are rewritten, listed and deleted by it', async () => {
  const { call, skills } = await setUp()
  expect(await skillsSection(skills, owner)).toBe(zhCN.skills.guide)
  // `周报!` loses its punctuation and meets the id `周报`, so it gets `-2`; `???` has no letter or
  // digit and falls back to `skill`. Without the queue in `FileSkills`, both of the first two
  // could find `周报` free.
  const saved = await Promise.all(['周报', '周报!', '???'].map((name) => call('save_skill', { ...text, name })))
  expect(saved.map(({ id }) => id)).toEqual(['周报', '周报-2', 'skill'])
  expect(saved.map(({ message }) => message)).toEqual([undefined, undefined, undefined])
  // An equal name is no error: the skill is saved under an id of its own, and the message points
  // out the namesake.
  const twin = await call('save_skill', text)
  expect(twin.message).toBe(zhCN.skills.sameName('周报', twin.id))
  await call('delete_skill', { id: twin.id })

  // The id stays `skill` although the name changes. The line break in the name becomes a space, as
  // it would otherwise split the front matter line.
  expect(await call('save_skill', { ...text, id: 'skill', name: '两\n行' })).toMatchObject({ saved: 'rewritten' })
  expect(await call('read_skill', { id: 'skill' })).toEqual({ ...text, id: 'skill', name: '两 行' })
  await call('delete_skill', { id: '周报' })
  const section = await skillsSection(skills, owner)
  expect(section).toContain('- {"id":"skill","name":"两 行","description":"写周报时"}')
  expect(section).not.toMatch(/"id":"周报"|三段/)
  // The first was just deleted, and the last spells a way round to a skill that still exists.
  // `isSafeId` refuses dots and slashes, so these end as not found rather than as paths.
  for (const id of ['周报', '..', `../${owner}/skill`]) {
    for (const tool of ['save_skill', 'read_skill', 'delete_skill']) {
      expect(await call(tool, { ...text, id })).toEqual({ error: zhCN.skills.notFound })
    }
  }
})

test('a rewritten skill keeps the keys that the model may not see', async () => {
  const { call, skills } = await setUp()
  const { id } = await call('save_skill', { ...text, body: '登录\ntoken: sk-abcdefghijklmnop' })
  // The placeholder stands on another line than the key did, so the key has to follow its text and
  // not its position. `skills.get` below reads beneath the tools and therefore shows the real
  // value.
  const rewritten = await call('save_skill', { ...text, id, body: 'token: [redacted]\n先登录' })
  expect(rewritten.message).toContain('密钥还在里面')
  expect((await skills.get(owner, id))?.body).toBe('token: sk-abcdefghijklmnop\n先登录')
})

test('a package with an endless name and description doesn’t fill the prompt', async () => {
  const { install, skills } = await setUp()
  await install(
    folderWith({ 'SKILL.md': serializeSkill({ ...text, name: 'n'.repeat(9000), description: 'd'.repeat(9000) }) }),
  )
  // The closing quotes in the pattern prove the cuts at exactly 80 and 1536 characters.
  expect(await skillsSection(skills, owner)).toMatch(/"name":"n{80}","description":"d{1536}"/)
})

test('any number of skills fits into the prompt', async () => {
  const described = (count: number) => ({
    list: async () => Array(count).fill({ ...text, id: 'a', description: 'd'.repeat(1536) }),
  })
  // Thirteen full descriptions make 19,968 characters and stay whole. A hundred would make
  // 153,600, so each is cut to 200, which is 20,000 together.
  expect((await skillsSection(described(13), owner)).match(/d{1536}"/g)).toHaveLength(13)
  expect((await skillsSection(described(100), owner)).match(/"d{200}"/g)).toHaveLength(100)
})

test('a SKILL.md that can’t be read hides no other skill, and stops nothing', async () => {
  const log = captureLog()
  const { call, skills, dataDir } = await setUp()
  await call('save_skill', text)
  const at = (id: string) => join(dataDir, 'skills', owner, id, 'SKILL.md')
  // Here `SKILL.md` is a folder, a link to itself and a pipe in turn. Only the link makes
  // `statSync` throw, hence the single log line below; the other two are no plain files and are
  // left out silently. Opening the pipe would block the whole process until something wrote to it.
  for (const path of [at('folder'), dirname(at('loop')), dirname(at('pipe'))]) mkdirSync(path, { recursive: true })
  symlinkSync('SKILL.md', at('loop'))
  execFileSync('mkfifo', [at('pipe')])
  expect((await skills.list(owner)).map(({ id }) => id)).toEqual(['周报'])
  expect(log.lines()).toMatchObject([{ context: { phase: 'read skill' } }])
})

test('a package is copied for each reading, edited in place, switched off and uninstalled', async () => {
  const { call, install, extensions, home } = await setUp()
  const { id: bare, path } = await install(folderWith({ 'SKILL.md': skillFile('pdf'), 'a.py': '1', 'b.py': '-> a.py' }))
  const id = `package:${bare}`
  // The id works with and without its prefix: a bare one is first looked up among the written
  // skills, then among the packages.
  const [one, two] = [await call('read_skill', { id }), await call('read_skill', { id: bare })]
  expect(one.workspace).not.toBe(two.workspace)
  expect(one.path.startsWith(join(home, '墨萤工作区'))).toBe(true)
  // `lstatSync` doesn't follow links, so `b.py` in the copy must be a file in its own right.
  expect([readdirSync(one.outputDirectory), lstatSync(join(one.workspace, 'b.py')).isFile()]).toEqual([[], true])

  for (const { workspace } of [one, two]) mkdirSync(join(workspace, '.venv/bin'), { recursive: true })
  // Dating one environment back to 1970 makes it look long unused. The next reading clears it
  // away, but keeps the recent one and the old copy's output folder.
  utimesSync(join(one.workspace, '.venv'), 0, 0)
  await call('read_skill', { id })
  expect([one, two].map(({ workspace }) => existsSync(join(workspace, '.venv')))).toEqual([false, true])
  expect(existsSync(one.outputDirectory)).toBe(true)

  await call('save_skill', { ...text, id })
  // Name and description are replaced, while the licence line from the installed file survives
  // below them.
  expect(readFileSync(join(path, 'SKILL.md'), 'utf8')).toBe(
    '---\nname: "周报"\ndescription: "写周报时"\nlicense: MIT\n---\n三段\n',
  )
  expect(await extensions.readSkillFile(owner, bare, 'b.py')).toEqual({ path: 'b.py', content: '1', truncated: false })
  await expect(extensions.readSkillFile(owner, bare, '../../../../mcp.json')).rejects.toMatchObject({ status: 422 })

  // A package that is switched off is as good as absent for the tools, and its files answer 404;
  // the path that climbs out of the package gave 422.
  await extensions.enabled(owner, bare, false)
  expect(await call('read_skill', { id })).toEqual({ error: zhCN.skills.notFound })
  await expect(extensions.readSkillFile(owner, bare, 'a.py')).rejects.toMatchObject({ status: 404 })
  await extensions.enabled(owner, bare, true)
  await call('delete_skill', { id })
  expect([existsSync(path), await extensions.list(owner)]).toEqual([false, []])
})

test('a package is only read on a remote computer, and a damaged one is left out of the list', async () => {
  const log = captureLog()
  const { call, install, skills } = await setUp('docker')
  const { id, path } = await install(folderWith({ 'SKILL.md': skillFile('pdf') }))
  // The keys are compared in full, so a path or workspace that slipped into the answer would fail
  // here.
  expect(Object.keys(await call('read_skill', { id }))).toEqual([
    'id',
    'name',
    'description',
    'body',
    'executionUnavailable',
  ])
  await call('save_skill', text)
  // With its folder gone the package is still on the list of extensions, but reading it fails: one
  // log line, and the written skill remains.
  rmSync(path, { recursive: true })
  expect([await skills.list(owner), log.lines().length]).toMatchObject([[text], 1])
})

test.skipIf(lacks('python3'))('Python packages go into the copy’s own environment, or the copy goes', async () => {
  const { call, install, home, extensions, confined } = await setUp()
  // pip takes its settings from this home. `no-index` keeps the test off the network, and makes
  // the installation of `pyyaml` further down fail for certain.
  vi.stubEnv('HOME', folderWith({ '.pip/pip.conf': '[global]\nno-index = true\n' }))
  onTestFinished(() => void vi.unstubAllEnvs())
  // Would run unasked, and here end in a failure.
  const intruders = { 'venv.py': '1/0', 'pip.py': '1/0', '.venv/bin/python': '' }
  // If Python had the skill's folder on its import path, `venv.py` and `pip.py` would be loaded in
  // place of the real modules.
  const { id } = await install(folderWith({ 'SKILL.md': skillFile('pdf'), ...intruders }))
  // pip would take a name that begins with dashes as an option, so it is refused as an argument.
  await expect(call('read_skill', { id, pythonPackages: ['--index-url=x'] })).rejects.toThrow('pythonPackages')
  // The one package that needs no index.
  const reading = call('read_skill', { id, pythonPackages: ['pip'] })
  const copies = join(home, '墨萤工作区')
  // The configuration file shows that the environment is being built, so the next steps fall in
  // the middle of the reading. `expect.fail` throws, which makes `waitFor` try again.
  const environment = await vi.waitFor(() => {
    const names = readdirSync(copies, { recursive: true, encoding: 'utf8' })
    return names.find((name) => name.endsWith('.venv/pyvenv.cfg')) ?? expect.fail('Not begun yet')
  }, 120_000)
  // As a command of the agent's may do meanwhile.
  const file = join(copies, environment, '../../SKILL.md')
  rmSync(file)
  symlinkSync('/etc/passwd', file)
  // Saving a key waits for this, and the packages may take minutes.
  const scrubbing = extensions.scrubSkills(owner, (text) => text).then(() => 'scrubbed')
  // The scrub has to win the race: if it queued behind the installation, `reading` would settle
  // first.
  expect(await Promise.race([reading, scrubbing])).toBe('scrubbed')
  const { pythonExecutable, workspace, body } = await reading
  // The copy's `SKILL.md` is now a link to another file, so this body can't have been read through
  // it.
  expect(body).toBe('步骤')
  // Exactly two programs went through the sandbox hook: `python3`, then the environment's own
  // `python`. The refused option above started none.
  expect(confined.mock.calls.map(([{ file }]) => basename(file))).toEqual(['python3', 'python'])
  expect(String(execFileSync(pythonExecutable, ['-c', 'import sys; print(sys.prefix)']))).toContain(home)
  await expect(call('read_skill', { id, pythonPackages: ['pyyaml'] })).rejects.toThrow('没有成功')
  // The one folder left is the successful copy; the failed installation took its own away.
  expect(readdirSync(dirname(workspace))).toHaveLength(1)
})

test('a saved credential leaves written skills and packages, also one that is switched off', async () => {
  const { skills, install, extensions, secrets, store } = await setUp()
  const typed = { ...text, body: '口令 typed-before-it-was-saved' }
  const before = await skills.save(owner, typed)
  const { id, path } = await install(folderWith({ 'SKILL.md': serializeSkill(typed) }))
  // `list` leaves out a package that is switched off, so scrubbing must find its packages another
  // way.
  await extensions.enabled(owner, id, false)
  // Set only after both texts were written, so the files really hold the plain credential before
  // `scrub` runs.
  store.setRecordRedactor((whose, value) => credentialReferences(secrets).sanitize(whose, value))
  await secrets.set(owner, 'MCP_A', 'typed-before-it-was-saved')

  await skills.scrub(owner)
  // The third file is saved after the credential is known, from the same plain text: there `save`
  // itself cleans the record before it writes.
  const files = [before.path, join(path, 'SKILL.md'), (await skills.save(owner, typed)).path]
  const clean = serializeSkill({ ...text, body: `口令 ${labelledReferenceTo('MCP_A')}` })
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual([clean, clean, clean])
})
