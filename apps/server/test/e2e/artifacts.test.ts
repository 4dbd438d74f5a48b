/*
 * Checks on the started server that a presented web page keeps its versions through a kill and
 * goes with its agent. The scripted model presents two contents in one turn, and the test reads
 * both back by their URLs after a restart. Then it alters one stored snapshot, and at the end it
 * deletes the agent and looks for what is left.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { calling, DATABASES, model, newInstallationOn, SCENARIO, startAndSignIn, type User } from './user.ts'

const PAGES = ['<h1>一</h1>', '<h1>二</h1>']

test.for(DATABASES)(
  'a page’s versions outlive a kill, but not their agent: %s',
  SCENARIO,
  async (database, context) => {
    // Both calls have the same kind and title, so the second becomes version 2 of one artifact.
    const presentations = PAGES.map((content) => calling('present_content', { kind: 'web', title: '计划', content }))
    const provider = await model([...presentations, '做好了。'])
    const options = await newInstallationOn(database, context, { ...provider.env, MEMORY_EXTRACTION: 'false' })
    const user = await startAndSignIn(options)
    const { id: agentId } = await user.call<{ id: string }>('POST', '/agents', { name: '小林' })
    expect(await user.page('t', agentId).say('做个页面')).toBe('finished')
    await user.call('PUT', `/panel?agentId=${agentId}`, { open: true })
    const id = String((await listed(user))[0]?.id)
    // The stream is opened after the turn has ended, so this event comes from the replay.
    await (await user.events()).sees('artifact.updated', { id, agentId, threadId: 't', artifactVersion: 2 })
    await user.server.kill()

    const back = await startAndSignIn(options)
    const { versions } = await back.call<{ versions: { url: string }[] }>('GET', `/artifacts/${id}`)
    // A plain `fetch` without the user's session: the URL alone has to open the page.
    const open = () => Promise.all(versions.map(({ url }) => fetch(url)))
    const pages = await open()
    const texts = await Promise.all(pages.map((page) => page.text()))
    expect(texts).toEqual(PAGES)
    // Without `allow-same-origin` the page's scripts run in an origin of their own, apart from the
    // app's.
    expect(pages[0]?.headers.get('Content-Security-Policy')).toMatch(/^sandbox allow-scripts;/)
    expect(await back.call('GET', `/panel?agentId=${agentId}`)).toMatchObject({ state: { open: true } })

    const snapshots = join(options.dataDir, 'artifacts', id)
    writeFileSync(join(snapshots, 'v1'), '<script>steal()</script>')
    // Each version is checked by itself: the altered one is refused, the other still opens.
    expect((await open()).map(({ status }) => status)).toEqual([409, 200])

    await back.call('DELETE', `/agents/${agentId}`)
    expect([await listed(back), existsSync(snapshots)]).toEqual([[], false])
    expect(await back.call('GET', `/panel?agentId=${agentId}`)).toMatchObject({ state: null })
    await back.stopServer()
  },
)

async function listed(user: User) {
  return (await user.call<{ artifacts: { id: string }[] }>('GET', '/artifacts')).artifacts
}
