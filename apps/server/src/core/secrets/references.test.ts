/*
 * Follows credentials through their whole round: `protect` puts references in place of them in a
 * server's configuration, `expand` puts the values back, `sanitize` replaces known values in texts
 * and JSON, and `hydrate` loads what was saved before. The `secrets` and `references` of one
 * `emptySecrets()` work on the same data, so a value set through the first can be checked through
 * the second. `restarted()` plays a later process that finds the same saved secrets.
 */
import { describe, expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { redactText } from '../log/index.ts'
import { referenceTo as ref } from './notation.ts'
import { credentialReferences } from './references.ts'
import { type Keychain, type SavedSecret, Secrets } from './secrets.ts'
import type { McpServerConfig } from './server-config.ts'

const saved = (name: string) => `已保存为 ${ref(name)}`

describe('sanitize', () => {
  // Has "$&", which a replacement string would expand, a bracket that is special in a pattern, and
  // a quote and a backslash. Its plain, URL and JSON forms all differ, so each has to be searched
  // for.
  const password = 'p$&ss "w(rd\\'

  async function knowing(values: Record<string, string>) {
    const { secrets, references } = await emptySecrets()
    for (const [name, value] of Object.entries(values)) await secrets.set('ann', name, value)
    return references
  }

  // "tok-12345" is the start of "tok-12345x". Were the shorter one tried first, an "x" would be
  // left behind the reference.
  test.each([
    ['the longer of two values', 'a tok-12345x b', `a ${saved('MCP_LONG')} b`],
    ['every occurrence', 'tok-12345,tok-12345', `${saved('MCP_SHORTER')},${saved('MCP_SHORTER')}`],
    ['a value of pattern characters', password, saved('MCP_P')],
    ['its form in a URL', `?p=${encodeURIComponent(password)}`, `?p=${saved('MCP_P')}`],
    ['its form in JSON', JSON.stringify({ p: password }), `{"p":"${saved('MCP_P')}"}`],
    ['nothing inside a reference', ref('X_tok-12345'), ref('X_tok-12345')],
    ['no short value', 'the default user', 'the default user'],
    ['no plain word', '我的博客讲 postgres 调优', '我的博客讲 postgres 调优'],
    ['nor one in capitals', '从 Postgres 到 POSTGRESQL', '从 Postgres 到 POSTGRESQL'],
    ['a long one', 'correcthorsebattery', saved('MCP_PHRASE')],
    ['letters that are no word', 'kTzQwErPlMnB', saved('MCP_LETTERS')],
    ["no secret that isn't a service's", 'a-model-key-1', 'a-model-key-1'],
  ])('replaces %s', async (_, text, expected) => {
    // "default" has seven characters, one too few. The three spellings of postgres are plain
    // words, while "correcthorsebattery", with 19 letters, is over the 15 that a plain word may
    // have.
    const references = await knowing({
      MCP_SHORTER: 'tok-12345',
      MCP_LONG: 'tok-12345x',
      MCP_P: password,
      MCP_TINY: 'default',
      MCP_DB_PASSWORD: 'postgres',
      MCP_DB2_PASSWORD: 'Postgres',
      MCP_DB3_PASSWORD: 'POSTGRESQL',
      MCP_LETTERS: 'kTzQwErPlMnB',
      MCP_PHRASE: 'correcthorsebattery',
      openai: 'a-model-key-1',
    })
    expect(references.sanitize('ann', text)).toBe(expected)
    // Values are known per owner: the same text stays as it is for anyone else.
    expect(references.sanitize('bob', text)).toBe(text)
  })

  test('a long text that was saved by mistake breaks nothing that comes after', async () => {
    // Counts as a key in spite of its Chinese, because "2026-12-28-report" is a run of 17
    // characters. The text itself is within the limit of 10,000, but percent-encoded it has over
    // 34,000, so that form must be left out of the pattern.
    const article = `${'漫'.repeat(3_800)} 2026-12-28-report`
    const references = await knowing({ MCP_PASTED: article, MCP_A: 'saved-afterwards' })
    expect(references.sanitize('ann', `saved-afterwards ${article}`)).toBe(`${saved('MCP_A')} ${saved('MCP_PASTED')}`)
    expect(redactText('saved-afterwards')).toBe('[redacted]')
  })

  test('leaves keys, structural members, other objects and its input as they are', async () => {
    const references = await knowing({ MCP_A: 'stands-everywhere' })
    const word = 'stands-everywhere'
    // Strings under these names stay, `toolCallId` and `createdAt` because of their endings. Only
    // strings are exempt: the `status` further down holds an object, and the text inside it is
    // replaced.
    const structure = { id: word, role: word, kind: word, type: word, status: word, toolCallId: word, createdAt: word }
    const rest = { [word]: 1, none: null, date: new Date(0), untouched: [{ text: 'hello' }] }
    const input = { ...structure, ...rest, parts: [{ text: word, status: { detail: word } }] }
    const before = structuredClone(input)

    const clean = references.sanitize('ann', input)
    const parts = [{ text: saved('MCP_A'), status: { detail: saved('MCP_A') } }]
    expect(clean).toEqual({ ...structure, ...rest, parts })
    // `toBe` asks for the very same array: a branch without a known value isn't copied.
    expect(clean.untouched).toBe(input.untouched)
    expect(input).toEqual(before)
  })
})

describe('hydrate', () => {
  test('loads what an earlier process saved; what is saved afterwards is known at once', async () => {
    const { secrets: earlier, restarted } = await emptySecrets()
    await earlier.set('ann', 'MCP_OLD', 'saved-before-start')
    const { secrets, references } = restarted()
    await references.hydrate('ann')
    expect(references.sanitize('ann', 'saved-before-start')).toBe(saved('MCP_OLD'))

    await secrets.set('ann', 'MCP_NEW', 'saved-after-start')
    expect(references.sanitize('ann', 'saved-after-start')).toBe(saved('MCP_NEW'))
    expect(redactText('saved-after-start')).toBe('[redacted]')
  })

  test('only work that needs a lost credential fails, and none is saved over it', async () => {
    const { lines } = captureLog()
    const { store, secrets, restarted } = await emptySecrets()
    await secrets.set('ann', 'MCP_MAPS_TOKEN', 'readable-value')
    // Written past `secrets.set`, so this ciphertext can't be decrypted.
    await store.query(`insert into secrets (owner, name, ciphertext) values ('ann', 'MCP_WIKI_TOKEN', 'damaged')`)
    const { references } = restarted()
    const server = (name: string) => ({ url: 'https://h/', headers: { Authorization: ref(name) } })

    // An unreadable secret is reported by name and doesn't reject, so the readable one beside it
    // still loads.
    expect(await references.hydrate('ann')).toEqual(['MCP_WIKI_TOKEN'])
    expect(references.sanitize('ann', 'readable-value')).toBe(saved('MCP_MAPS_TOKEN'))
    expect(lines()).toMatchObject([{ level: 'warn', names: ['MCP_WIKI_TOKEN'] }])
    expect(await references.expand('ann', server('MCP_MAPS_TOKEN'))).toEqual({
      url: 'https://h/',
      headers: { Authorization: 'readable-value' },
    })
    await expect(references.expand('ann', server('MCP_WIKI_TOKEN'))).rejects.toThrow('请重新填写：MCP_WIKI_TOKEN')

    // The damaged row still occupies `MCP_WIKI_TOKEN`, so the new value gets a name with a suffix
    // of eight hex digits.
    const another = await references.protectValue('ann', 'of another wiki', 'token', 'wiki')
    expect(another).toMatch(/^\$\{MCP_WIKI_TOKEN_[0-9A-F]{8}\}$/)
    // Setting the name itself does replace the damaged row, after which a new process can read
    // everything.
    await secrets.set('ann', 'MCP_WIKI_TOKEN', 'entered-again')
    expect(await restarted().references.hydrate('ann')).toEqual([])
  })

  test('a keychain that waits for its user is asked for all at once, and holds up only the first', async () => {
    captureLog()
    const store = await emptyStore()
    // Holds each question to the keychain open until the test answers it.
    const waiting: PromiseWithResolvers<string | undefined>[] = []
    const keychain: Keychain = {
      get() {
        const answer = Promise.withResolvers<string | undefined>()
        waiting.push(answer)
        return answer.promise
      },
      set: async () => {},
      delete: async () => {},
    }
    const earlier = new Secrets({ store, keychain })
    for (const name of ['MCP_A', 'MCP_B', 'MCP_C']) await earlier.set('ann', name, `the value of ${name}`)

    const references = credentialReferences(new Secrets({ store, keychain }))
    const loading = references.hydrate('ann')
    // Three open questions before any answer show that they aren't asked one after the other.
    await expect.poll(() => waiting.length).toBe(3)
    // `splice(0)` empties the list as well, so that the next count of three covers new questions
    // only.
    for (const { reject } of waiting.splice(0)) reject(new Error('no answer'))
    await loading
    // Returns although no new question has been answered yet; the first call had to wait for its
    // answers.
    await references.hydrate('ann')
    await expect.poll(() => waiting.length).toBe(3)
    for (const { resolve } of waiting) resolve('heard at last')
    // All three secrets get the same value, so any of their names may win. The poll is needed
    // because loading goes on after `hydrate` has returned.
    await expect.poll(() => references.sanitize('ann', 'heard at last')).toMatch(/MCP_/)
  })
})

describe('protect and expand', () => {
  // Names join "MCP_", the server's name and the kind of credential: " my-maps!", as passed below,
  // becomes "MY_MAPS".
  const KEY = ref('MCP_MY_MAPS_KEY')
  const TOKEN = ref('MCP_MY_MAPS_TOKEN')
  const PASSWORD = ref('MCP_MY_MAPS_PASSWORD')
  const local = (...args: string[]) => ({ command: 'npx', args })

  // Each row holds a configuration and its protected form. In "flags", "--password" takes the next
  // argument whatever it looks like, here "--key", so "plain" stays, as does the last flag, which
  // has no value. A database address with a password is replaced as a whole; one without is kept,
  // and so is "task-…", though "sk-…" stands inside it.
  test.each<[string, McpServerConfig, McpServerConfig]>([
    [
      'headers',
      { url: 'https://h:8080/?to=a@b', headers: { Authorization: 'bearer abc', Cookie: 'sid=9', Accept: 'json' } },
      {
        url: 'https://h:8080/?to=a@b',
        headers: { Authorization: `bearer ${KEY}`, Cookie: ref('MCP_MY_MAPS_COOKIE'), Accept: 'json' },
      },
    ],
    [
      'a URL',
      { url: 'https://me:p%40ss@h/mcp?access_token=a%26b&page=2&key=k1#top' },
      { url: `https://me:${PASSWORD}@h/mcp?access_token=${TOKEN}&page=2&key=${KEY}#top` },
    ],
    [
      'variables',
      { command: 'npx', env: { API_KEY: 'a$&b /', HOME: '/home', EMPTY_TOKEN: '' } },
      { command: 'npx', env: { API_KEY: KEY, HOME: '/home', EMPTY_TOKEN: '' } },
    ],
    [
      'flags',
      local('-y', 'pkg', '--password', '--key', 'plain', '--auth-token=t1', '--api-key'),
      local('-y', 'pkg', '--password', PASSWORD, 'plain', `--auth-token=${TOKEN}`, '--api-key'),
    ],
    ['a header in a flag', local('--header=X-Api-Key: Basic k1'), local(`--header=X-Api-Key: Basic ${KEY}`)],
    [
      'URLs in arguments',
      local('--url=https://h/?key=a%2Fb', 'PROXY=http://me:p%40ss@h'),
      local(`--url=https://h/?key=${KEY}`, `PROXY=http://me:${PASSWORD}@h`),
    ],
    [
      'nameless arguments',
      local('sk-0123456789abcdef', 'task-0123456789abcdef', '--db=postgres://me:p%40ss@h/db', 'postgres://me@h:5/db'),
      local(KEY, 'task-0123456789abcdef', `--db=${PASSWORD}`, 'postgres://me@h:5/db'),
    ],
    [
      'variables with harmless names',
      { command: 'npx', env: { CACHE: 'redis://:pass@h', OPENAI: 'sk-0123456789abcdef' } },
      { command: 'npx', env: { CACHE: PASSWORD, OPENAI: KEY } },
    ],
    ['paths', { url: 'https://h/s/sk-0123456789abcdef/mcp?a=1' }, { url: `https://h/s/${KEY}/mcp?a=1` }],
  ])('%s lose their credentials and get them back', async (_, config, expected) => {
    const { references, restarted } = await emptySecrets()
    const protectedConfig = await references.protect('ann', config, ' my-maps!')
    expect(protectedConfig).toEqual({ ...expected, managed: true })
    // Protecting twice changes nothing: a reference isn't saved as if it were a value, even under
    // another server's name.
    expect(await references.protect('ann', protectedConfig, 'other')).toEqual(protectedConfig)
    // Expanded by a restarted instance, so the values have to come from what was saved, and must
    // return in their original encoding.
    expect(await restarted().references.expand('ann', protectedConfig)).toEqual({ ...config, managed: true })
  })

  test('what is too long for a key is refused before it is saved', async () => {
    const { secrets, references } = await emptySecrets()
    // The value has 12,000 characters, above the limit of 10,000.
    const address = `https://h/?key=${'?key'.repeat(3_000)}`
    await expect(references.protect('ann', { url: address }, 'maps')).rejects.toThrow('太长')
    expect(await secrets.list('ann')).toEqual([])
  })

  test('a value keeps its name, and values that race for a name each get their own', async () => {
    const { secrets, references } = await emptySecrets()
    const protect = async (value: string) =>
      (await references.protect('ann', { command: 'x', env: { KEY: value } }, '地图')).env.KEY
    // All three run at once: the two calls with "one" must agree on a name, while "two" has to
    // move to a suffixed one.
    const [first, second, again] = await Promise.all(['one', 'two', 'one'].map(protect))
    expect(first).toMatch(/^\$\{MCP_[0-9A-F]{12}_KEY\}$/)
    expect(second).toMatch(/^\$\{MCP_[0-9A-F]{12}_KEY_[0-9A-F]{8}\}$/)
    expect(again).toBe(first)

    const name = first?.slice(2, -1) ?? ''
    await secrets.remove('ann', name)
    // The value gets its former name back after the removal, and must also be saved again, or the
    // reference would lead nowhere.
    expect(await protect('one')).toBe(first)
    expect(await secrets.get('ann', name)).toBe('one')
  })

  test('an old value that is typed again leaves alone what has its name by now', async () => {
    const { secrets, references } = await emptySecrets()
    for (const value of ['old-value-1', 'new-value-2']) await secrets.set('ann', 'MCP_A', value)
    // The old value was once known as `MCP_A`. Reusing that name would either hand out a reference
    // to the new value or overwrite it.
    expect(await references.protectValue('ann', 'old-value-1', 'key', 'b')).toBe(ref('MCP_B_KEY'))
    expect(await secrets.get('ann', 'MCP_A')).toBe('new-value-2')
  })

  test('onSaved hears once of a configuration, and only when it held a credential', async () => {
    const { references } = await emptySecrets()
    const heard: [string, SavedSecret[]][] = []
    references.onSaved = async (owner, list) => void heard.push([owner, list])
    await references.protect('ann', local('--key', 'k', '--token', 't'), 'A')
    // Holds only a reference, so nothing is saved and `onSaved` isn't called a second time.
    await references.protect('ann', local('--key', KEY), 'A')
    const list = [
      { name: 'MCP_A_KEY', value: 'k' },
      { name: 'MCP_A_TOKEN', value: 't' },
    ]
    expect(heard).toEqual([['ann', list]])
  })

  test('expand takes labelled and encoded references, keeps plain variables, and learns what it inserts', async () => {
    const { secrets, references } = await emptySecrets()
    await secrets.set('ann', 'maps', 'expanded value')
    // The encoded reference is recognised in either case of its hex digits, and inside a URL the
    // value is encoded: its blank becomes "%20". `HOME` is no saved secret and stays for whoever
    // resolves variables.
    expect(await references.expand('ann', local(saved('maps'), 'https://h/%24%7bmaps%7D', ref('HOME')))).toEqual(
      local('expanded value', 'https://h/expanded%20value', ref('HOME')),
    )
    expect(references.sanitize('ann', 'expanded value')).toBe(saved('maps'))
  })

  test.each(['MCP_GONE', 'GITHUB_TOKEN'])("expand fails without %s, even if it is another owner's", async (name) => {
    const { secrets, references } = await emptySecrets()
    // The name does exist, but for another owner, and must be reported as missing all the same.
    await secrets.set('bob', name, 'b')
    await expect(references.expand('ann', local(ref(name)))).rejects.toThrow(`缺少密钥：${name}`)
  })
})
