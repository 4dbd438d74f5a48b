import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Task } from '#background/tasks/types.ts'
import type { Candidate, InstalledExtension } from '#connections/extensions/types.ts'
import { finishing, isForTask } from '../background.ts'
import { folderWith, gitHubStandIn, serverProgram, skillFile } from '../extensions.ts'
import { remoteServer } from '../mcp-servers.ts'
import { lacks } from '../programs.ts'
import type { Answer } from '../provider.ts'
import {
  calling,
  DATABASES,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  shownIn,
  startAndSignIn,
  type User,
} from './user.ts'

/**
 * An extraction request would take an answer from the queues below and shift the requests that are
 * looked up from the end.
 */
const QUIET = { MEMORY_EXTRACTION: 'false' }
const KEY = 'typed-into-the-card'

/**
 * The path is inspect for a named source and import for what the home folder holds. A refusal
 * rejects, which the 422 checks rely on.
 */
const candidatesOf = async (user: User, path: string, body?: object) =>
  (await user.call<{ candidates: Candidate[] }>('POST', `/extensions/${path}`, body)).candidates
const installedOf = async (user: User) =>
  (await user.call<{ extensions: InstalledExtension[] }>('GET', '/extensions')).extensions

test.skipIf(lacks('git', 'npm'))(
  'a repository is built, takes its key from a card, and outlives a broken update',
  SCENARIO,
  async () => {
    const { home, commit } = await gitHubStandIn()
    // The server program reports the word from its dependency and the length of its argument, so a
    // right answer proves that the dependency was installed, the build ran and the key replaced
    // the placeholder. Reporting the length keeps the key itself out of the result. The build also
    // writes its environment to a file for the check below.
    commit({
      '.mcp.json': { mcpServers: { tool: { command: 'npx', args: ['-y', 'tool', '<API_KEY>'] } } },
      'package.json': {
        name: 'tool',
        bin: 'dist.cjs',
        dependencies: { word: 'file:word' },
        scripts: { build: 'cp src.cjs dist.cjs && env > built-with' },
      },
      'word/package.json': { name: 'word', version: '1.0.0' },
      'word/index.js': 'module.exports = "first"',
      'src.cjs': serverProgram('[require("word"), process.argv[2].length]'),
    })
    // Steps are functions because the second one needs an id that stands only in the answer to the
    // first.
    const steps: ((shown: string) => Answer)[] = []
    const provider = await model((request) => steps.shift()?.(shownIn(request)) ?? '好了')
    const installation = await newInstallation({
      ...provider.env,
      ...QUIET,
      HOME: home,
      SERVER_SECRET: 'not-for-scripts',
    })
    const first = await startAndSignIn(installation)
    const events = await first.events()
    const report = () => calling('call_tool', { service: 'tool', tool: 'report', args: {} })
    // Skips the punctuation between the names and takes 36 characters, the length of a UUID. It
    // finds an id only where that is the first field of the first candidate.
    const candidateIn = (shown: string) => /candidates\W+id\W+([\w-]{36})/.exec(shown)?.[1]

    // The first two steps belong to the user's turn. The report is for the turn that the server
    // starts itself once the key has arrived.
    steps.push(
      () => calling('inspect_extension', { source: 'acme/tool' }),
      (shown) => calling('install_extension', { candidateId: candidateIn(shown) }),
      report,
    )
    const page = first.page('t')
    expect(await page.say('装一下 acme/tool')).toBe('finished')
    const { status, installation: waiting } = Object(page.resultOf('install_extension'))
    // One step is left over, which shows that the turn ended at the card and didn't go on to call
    // a tool that isn't there yet.
    expect([status, waiting.requirements, steps.length]).toEqual(['waiting_credentials', ['API_KEY'], 1])
    await first.call('POST', `/extensions/candidates/${waiting.id}/install`, { fields: { API_KEY: KEY } })
    await events.sees('proactive.message', { threadId: 't' })
    // The key has 19 characters, so the tool's answer reads "first,19".
    expect(shownIn(provider.requests.at(-1))).toContain(`first,${KEY.length}`)
    const [installed] = await installedOf(first)
    const { id, path = '', connectionId } = installed ?? {}
    // The build script wrote down the environment it ran in, and the server's own secret must not
    // be in it.
    expect(readFileSync(join(path, 'built-with'), 'utf8')).not.toContain('not-for-scripts')

    // The new program exits at once, so the update can't be taken into use and is refused.
    commit({ 'src.cjs': 'process.exit(1)' })
    const [update] = await candidatesOf(first, 'inspect', { source: 'acme/tool' })
    const updating = first.call('POST', `/extensions/candidates/${update?.id}/install`, { fields: { API_KEY: KEY } })
    await expect(updating).rejects.toThrow('answered 422')
    const file = readFileSync(join(installation.dataDir, 'mcp.json'), 'utf8')
    // The key has no characters that JSON would escape, so a plain search finds it wherever it
    // stands in the file, the log or the prompts.
    expect(JSON.stringify([file, first.log, provider.requests.map(({ body }) => body)])).not.toContain(KEY)
    expect(await first.server.stop()).toBe(0)

    const user = await startAndSignIn(installation)
    steps.push(report)
    const later = user.page('later')
    await later.say('再用一次')
    // The old version still answers after a restart without the key being typed again, and its
    // record equals the one from before the failed update.
    expect([later.resultOf('call_tool'), await installedOf(user)]).toEqual([
      { result: `first,${KEY.length}` },
      [installed],
    ])
    const item = expect.objectContaining({ extensionId: id, sourceLabel: '对话里装', state: 'connected' })
    expect(await user.call('GET', '/connectors')).toMatchObject({ items: expect.arrayContaining([item]) })
    await user.call('PUT', `/connections/${connectionId}`, { enabled: false })
    expect(await installedOf(user)).toMatchObject([{ enabled: false }])
    await user.call('DELETE', `/extensions/${id}`)
    // Removal takes both the folder and the server's entry in the MCP settings.
    expect([existsSync(path), await user.call('GET', '/mcp')]).toEqual([false, { servers: [] }])
  },
)

test.for(DATABASES)(
  'skills are taught, imported and edited, and a task waits for a key (%s)',
  SCENARIO,
  async (database, context) => {
    const remote = await remoteServer({ key: KEY })
    // The settings name a variable for the token and not its value, which is why MAPS_TOKEN is
    // asked for further down.
    const home = folderWith({
      '.codex/config.toml': `[mcp_servers.maps]\nurl = "${remote.url}"\nbearer_token_env_var = "MAPS_TOKEN"`,
      '.claude/skills/pdf/SKILL.md': skillFile('pdf'),
    })
    // Chat and task can ask the model in any order, so with one queue they could take each other's
    // answers.
    const [chat, task]: [Answer[], Answer[]] = [[], []]
    const provider = await model((request) => (isForTask(request) ? task : chat).shift() ?? '好了')
    const user = await startAndSignIn(
      await newInstallationOn(database, context, { ...provider.env, ...QUIET, HOME: home }),
    )
    const events = await user.events()
    // Candidates from outside this home are dropped, and the two that remain are taken by
    // position: the server first, then the skill.
    const [maps, pdf] = (await candidatesOf(user, 'import')).filter(({ source }) => source.startsWith(home))
    await user.call('POST', `/extensions/candidates/${pdf?.id}/install`, {})

    // The path exists only on Linux. It would show the server's own environment, so it must be
    // refused as a source.
    if (process.platform === 'linux') {
      await expect(candidatesOf(user, 'inspect', { source: '/proc/self/environ' })).rejects.toThrow('answered 422')
    }

    const weekly = { name: '周报', description: '写周报时', body: '先写结论' }
    chat.push(calling('save_skill', weekly))
    await user.page('one').say('以后都这样写周报')
    chat.push(calling('read_skill', { id: '周报' }))
    const page = user.page('two')
    await page.say('写周报')
    expect(page.resultOf('read_skill')).toEqual({ id: '周报', ...weekly })
    // The last request already carries the skill's text, so the one before it shows what the model
    // knows up front: the description of the taught skill and the id of the imported one.
    expect(shownIn(provider.requests.at(-2))).toMatch(/写周报时.*package:\w{24}/)

    const [{ id: packageId = '', path = '' } = {}] = await installedOf(user)
    // The package prefix makes this an edit of the imported skill, where the earlier call without
    // an id taught a new one.
    chat.push(calling('save_skill', { ...weekly, id: `package:${packageId}` }))
    await page.say('把 pdf 那个做法改成这样')
    // The edit replaces the text but keeps the license line of the header, which the call didn't
    // mention.
    expect(readFileSync(join(path, 'SKILL.md'), 'utf8')).toMatch(/license: MIT\n---\n先写结论/)
    // One entry also means that the skill taught in chat, though it has the same name, isn't
    // listed as an extension.
    expect(await installedOf(user)).toMatchObject([{ name: weekly.name, modifiedAt: expect.any(String) }])

    // The task stops at the first answer until the key is there, and the other two wait in the
    // queue for its second half.
    task.push(
      calling('install_extension', { candidateId: maps?.id }),
      calling('call_tool', { service: 'maps', tool: 'echo', args: {} }),
      finishing('装好了'),
    )
    const { id } = await user.call<Task>('POST', '/agent/tasks', { prompt: '装上地图' })
    await events.sees('task.updated', { id, status: 'waiting_input' })
    await events.sees('proactive.message')
    // The test hasn't opened this thread itself, so its id comes from the event.
    const messages = await user.messages(String(events.of('proactive.message')[0]?.threadId))
    expect(messages.at(-1)?.metadata).toMatchObject({ connectionInstallation: { requirements: ['MAPS_TOKEN'] } })
    await user.call('POST', `/extensions/candidates/${maps?.id}/install`, { fields: { MAPS_TOKEN: KEY } })
    await events.sees('task.updated', { id, status: 'succeeded' })
    // The call was made once, although the task was interrupted and taken up again.
    expect(remote.calls).toHaveLength(1)
    await user.stopServer()
  },
)
