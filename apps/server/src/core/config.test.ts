/*
 * Checks how environment variables become the server's configuration: defaults, normalised values,
 * refusals and the paths derived from them. Most cases hand `readConfig` a plain object in this
 * process. The env file and `TZ` are dealt with once, while the module loads, so those cases
 * import it in a child process with its own working folder and environment, and judge it by what
 * it prints.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../test/config.ts'
import { defaultDataDir, readConfig, SERVERS_OWN_VARIABLES } from './config.ts'

test('an empty environment gives a live server that only this machine reaches', () => {
  // `toMatchObject` compares only the fields named here, so the data folder, which differs by
  // platform and user, stays out.
  expect(readConfig({})).toMatchObject({
    mode: 'live',
    host: '127.0.0.1',
    port: 8787,
    publicUrl: 'http://localhost:8787',
    agentBackend: 'model',
    zovMode: 'local',
    computerProvider: 'host',
    computerEnabled: true,
    taskWorkerEnabled: true,
    memoryExtraction: true,
    webSearchEnabled: false,
    sessionTtlSeconds: 86_400,
  })
})

// Blank counts as unset for the settings in the second row: a `PORT` of one space gives 8787, and
// the public URL, built from the port when none is given, follows it. Host roots are trimmed,
// empty entries dropped and "~" expanded, so three entries become two.
test.each([
  [{ WORKSPACE_MODE: 'sample' }, { agentBackend: 'sample' }],
  [
    { HOST: '', PORT: ' ', PUBLIC_API_URL: '', KELVARN_SESSION_TTL_SECONDS: '  ', KELVARN_ACCESS_KEY: ' ' },
    { host: '127.0.0.1', port: 8787, publicUrl: 'http://localhost:8787', sessionTtlSeconds: 86_400 },
  ],
  [{ PORT: '9000' }, { port: 9000, publicUrl: 'http://localhost:9000' }],
  [{ PUBLIC_API_URL: 'https://a.example/' }, { googleRedirectUri: 'https://a.example/api/google/callback' }],
  [{ DATA_DIR: ' data ' }, { dataDir: resolve('data') }],
  [{ KELVARN_ACCESS_KEY: ` ${'k'.repeat(24)}\n` }, { accessKey: 'k'.repeat(24) }],
  [
    { COMPUTER_ENABLED: '', TASK_WORKER_ENABLED: ' ' },
    { computerEnabled: true, taskWorkerEnabled: true },
  ],
  [{ COMPUTER_ENABLED: 'false' }, { computerEnabled: false }],
  [{ COMPUTER_PROVIDER: 'docker', COMPUTER_ENABLED: 'true' }, { computerEnabled: true }],
  [{ COMPUTER_HOST_ROOTS: [' /a ', '', '~/b'].join(delimiter) }, { computerHostRoots: ['/a', `${homedir()}/b`] }],
  [{ BROWSER_WORKER_URL: 'worker:9000' }, { workerUrl: 'http://worker:9000' }],
  [{ BROWSER_WORKER_URL: ' https://10.0.0.5:9000' }, { workerUrl: 'https://10.0.0.5:9000' }],
  [{ ALLOWED_ORIGINS: 'a, b' }, { allowedOrigins: ['a', ' b'] }],
])('%j gives %j', (env, expected) => {
  expect(readConfig(env)).toMatchObject(expected)
})

test('the home folder in DATA_DIR is the user’s, and nobody finds an empty server in place of their old one', () => {
  const home = temporaryFolder()
  const cwd = temporaryFolder()
  vi.stubEnv('HOME', home)
  // `resolve` builds on `process.cwd()`, so this decides where a folder literally named "~" would
  // lie.
  const elsewhere = vi.spyOn(process, 'cwd').mockReturnValue(cwd)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    elsewhere.mockRestore()
  })
  expect(readConfig({ DATA_DIR: '~/kelvarn' }).dataDir).toBe(join(home, 'kelvarn'))
  // This has to come after the first expectation: once the literal folder exists, the same
  // `DATA_DIR` is refused instead of expanded.
  mkdirSync(join(cwd, '~/kelvarn'), { recursive: true })
  expect(() => readConfig({ DATA_DIR: '~/kelvarn' })).toThrow(`${join(cwd, '~/kelvarn')}. Move that folder to ${home}`)
})

test('every setting that holds a secret is kept from services and models', () => {
  const read: string[] = []
  // The proxy notes each name that is looked up and answers undefined, so `readConfig` runs
  // through on its defaults. A new setting is thus covered without being added here.
  readConfig(new Proxy({}, { get: (_, name) => void read.push(String(name)) }))
  const secrets = read.filter((name) => /KEY|TOKEN|SECRET|PASSWORD/.test(name))
  // Without this an empty list would pass, since `arrayContaining([])` matches every array.
  expect(secrets).toContain('AGENT_TOKEN')
  // The constant may hold more than was found: `DATABASE_URL` fits none of the words in the
  // pattern and has to be listed by hand.
  expect(SERVERS_OWN_VARIABLES).toEqual(expect.arrayContaining(secrets))
})

/**
 * Providers other than the host are off unless `COMPUTER_ENABLED` is "true", and the key and
 * deployment id are demanded only when the computer is on.
 */
const e2b = { COMPUTER_PROVIDER: 'e2b-desktop', COMPUTER_ENABLED: 'true' }

// An empty `WORKSPACE_MODE` is refused because `??` replaces only undefined. With two bad settings
// the first one checked is reported, here `AGENT_BACKEND` before `ZOV_MODE`. "eighty" becomes NaN,
// which makes the local URL unparsable, and 23 characters are one short of the minimum.
test.each([
  [{ WORKSPACE_MODE: '' }, 'WORKSPACE_MODE must be sample or live'],
  [{ AGENT_BACKEND: 'x', ZOV_MODE: 'x' }, 'AGENT_BACKEND must be sample, model or agui'],
  [{ AGENT_BACKEND: 'sample' }, 'Live workspaces cannot use the sample agent'],
  [{ PORT: 'eighty' }, 'PORT must be a whole number'],
  [{ PUBLIC_API_URL: 'a.example' }, 'PUBLIC_API_URL must be a URL'],
  [{ ZOV_MODE: 'on' }, 'ZOV_MODE must be off, local, sample or live'],
  [{ ZOV_MODE: 'live', VEZIVORO_API_KEY: ' ' }, 'requires a nonblank VEZIVORO_API_KEY'],
  [{ TASK_WORKER_ENABLED: '0' }, 'TASK_WORKER_ENABLED must be true or false'],
  [{ MODEL_VISION: ' true' }, 'MODEL_VISION must be true or false'],
  [{ COMPUTER_PROVIDER: 'vm' }, 'COMPUTER_PROVIDER must be host, docker or e2b-desktop'],
  [e2b, 'requires a nonblank E2B_API_KEY'],
  [{ ...e2b, E2B_API_KEY: 'k' }, 'requires a unique COMPUTER_DEPLOYMENT_ID'],
  [{ KELVARN_SESSION_TTL_SECONDS: '0' }, 'positive whole number'],
  [{ KELVARN_SESSION_TTL_SECONDS: '1.5' }, 'positive whole number'],
  [{ KELVARN_ACCESS_KEY: 'k'.repeat(23) }, 'KELVARN_ACCESS_KEY must be 24+ characters'],
  [{ VORLIX_ORIGIN: 'http://gateway.example' }, 'VORLIX_ORIGIN must be an https URL'],
  [{ WORKSPACE_MODE: 'sample', HOST: '0.0.0.0' }, 'Sample workspace is local-only'],
])('%j is refused', (env, message) => {
  expect(() => readConfig(env)).toThrow(message)
})

test.each([
  ['darwin', {}, '/h/Library/Application Support/Orvanel/tamsk'],
  ['win32', { APPDATA: '/roaming' }, '/roaming/Orvanel/tamsk'],
  ['win32', { APPDATA: ' ' }, '/h/AppData/Roaming/Orvanel/tamsk'],
  ['linux', { XDG_DATA_HOME: '/data' }, '/data/orvanel/tamsk'],
  ['linux', {}, '/h/.local/share/orvanel/tamsk'],
] as const)('the data folder on %s with %j', (platform, env, folder) => {
  // `join` turns the expected path into the separators of the machine that runs the test, as the
  // function does.
  expect(defaultDataDir(platform, env, '/h')).toBe(join(folder))
})

test('importing the module loads the env file, which becomes one of the protected paths', () => {
  // A temporary folder may lie behind a symbolic link, while the child reports its real working
  // folder.
  const cwd = realpathSync(temporaryFolder())
  writeFileSync(join(cwd, 'keys.env'), 'DATA_DIR=data\n')
  const script = `
    import { readConfig, serverPaths } from '${new URL('config.ts', import.meta.url)}'
    console.log(JSON.stringify(serverPaths(readConfig())))`

  const output = execFileSync(process.execPath, ['-e', script], {
    cwd,
    env: { ENV_FILE: 'keys.env' },
    encoding: 'utf8',
  })

  // `.env` is listed although it was neither loaded nor created.
  expect(JSON.parse(output)).toEqual(['data', '.env', 'keys.env'].map((name) => join(cwd, name)))
})

test.each([
  [{}, '.env is not read. To use it, start with ENV_FILE=.env.'],
  [{ ENV_FILE: 'mine.env' }, 'no start: ENV_FILE points at mine.env, which does not exist.'],
  [{ ENV_FILE: 'folder' }, 'no start: Cannot read folder'],
])('nobody starts an empty server for want of their settings: beside a .env, %j tells "%s"', (env, told) => {
  const cwd = temporaryFolder()
  writeFileSync(join(cwd, '.env'), 'PORT=1\n')
  mkdirSync(join(cwd, 'folder'))
  // A failed load is kept and thrown by `readConfig`, so the prefix shows that the start itself
  // was refused. In the first case the hint alone is expected.
  const script = `
    import { readConfig } from '${new URL('config.ts', import.meta.url)}'
    try { readConfig() } catch (error) { console.error('no start: ' + error.message) }`
  expect(spawnSync(process.execPath, ['-e', script], { cwd, env, encoding: 'utf8' }).stderr).toContain(told)
})

const zone = 'Intl.DateTimeFormat().resolvedOptions().timeZone'
/**
 * The child gets no `TZ`, so it reports the machine's own zone even if the test run has one set.
 */
const systemZone = execFileSync(process.execPath, ['-p', zone], { env: {}, encoding: 'utf8' }).trim()

// In POSIX notation the sign counts westward, so CST-8 is eight hours ahead of UTC, and the
// `Etc/GMT` names use the same sign.
test.each([
  ['', systemZone],
  [':/etc/localtime', systemZone],
  [':/usr/share/zoneinfo/Asia/Tokyo', 'Asia/Tokyo'],
  ['Asia/Shanghai', 'Asia/Shanghai'],
  ['CST-8', 'Etc/GMT-8'],
  ['EST5', 'Etc/GMT+5'],
  ['CST-25', 'TZ must be the name of a time zone, such as Asia/Shanghai'],
  ['Asia/Beijing', 'TZ must be the name of a time zone, such as Asia/Shanghai'],
  ['GMT+8', 'TZ must be the name of a time zone, such as Asia/Shanghai'],
  ['+08:00', 'TZ must be the name of a time zone, such as Asia/Shanghai'],
])('TZ=%s gives %s', (TZ, expected) => {
  const script = `
    import { readConfig } from '${new URL('config.ts', import.meta.url)}'
    try { readConfig(); console.log(${zone}) }
    catch (error) { console.log(error.message) }`
  // The script prints a refusal to stdout too, so zones and messages are compared in the same way.
  expect(execFileSync(process.execPath, ['-e', script], { env: { TZ }, encoding: 'utf8' }).trim()).toBe(expected)
})
