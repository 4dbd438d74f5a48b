/** A form on its way through the started server, and the whole data folder on its way to another one. */
import { join } from 'node:path'
import { createSamplePdf, inspectPdf } from '@assistant/integrations/pdf'
import { expect, test } from 'vitest'
import { importData } from '#core/export/import-data.ts'
import type { FileRecord } from '#core/files/files.ts'
import { temporaryFolder } from '../config.ts'
import { type Answer, Hold } from '../provider.ts'
import { calling, HOSTS, model, newInstallation, SCENARIO, startAndSignIn } from './user.ts'

test.for(HOSTS)('a form is filled, and an export in mid-turn opens with everything ($host)', SCENARIO, async (host) => {
  const answers: (Answer | string)[] = []
  const provider = await model(answers)
  const env = { MEMORY_EXTRACTION: 'false' }
  const user = await startAndSignIn({ ...(await newInstallation(env)), ...host })

  const form = new FormData()
  form.set('file', new File([await createSamplePdf()], '同意书.pdf'))
  // As a stream, whose length nobody knows beforehand.
  const { headers, body } = new Response(form)
  // The headers come from the Response because they name the boundary between the form's parts,
  // without which the body can't be read.
  headers.set('Authorization', `Bearer ${user.server.token}`)
  // Fetch refuses a stream as a body unless duplex is set to half.
  const upload = await fetch(`${user.server.url}/api/files`, { method: 'POST', headers, body, duplex: 'half' })
  const blank = (await upload.json()) as FileRecord
  const fields = { participant_name: 'Li Lei', permission_granted: true }
  const filled = await user.call<FileRecord>('POST', `/files/${blank.id}/fill`, { fields })
  await expect(user.call('POST', `/files/${blank.id}/fill`, { fields: { nobody: 'x' } })).rejects.toThrow('422')

  // The link needs no session, and opens nothing else.
  const bytes = await (await fetch(filled.url)).bytes()
  // The checkbox was filled with a boolean and reads back as the text "true".
  expect(await valuesIn(bytes)).toMatchObject({ participant_name: 'Li Lei', permission_granted: 'true' })
  // The query was made for the other file's id, so with this id it is refused as forbidden.
  // Without a query the request counts as one that isn't signed in.
  expect((await fetch(filled.url.replace(filled.id, blank.id))).status).toBe(403)
  expect((await fetch(filled.url.replace(/\?.*/, ''))).status).toBe(401)

  // The model's key is a saved secret, so the copy can only chat if it can decrypt it.
  await user.call('PUT', '/secrets/MODEL_KEY', { value: 'key-in-the-vault' })
  await user.call('PUT', '/models', {
    profiles: [provider.model({ apiKeyRef: 'secret:MODEL_KEY' }).profile],
    roles: { chat: 'default', task: 'default', summary: 'default' },
  })
  const page = user.page('t')
  // The agent fills the copy that already has the child's name, so its result must hold both
  // names. That is checked after the import.
  const order = { fileId: filled.id, fields: { guardian_name: 'Han Meimei' } }
  answers.push({ text: '我来填。', ...calling('fill_pdf', order) }, '填好了。')
  await page.say('把家长也填上')
  const { id: byAgent } = page.resultOf('fill_pdf') as FileRecord

  // The hold stops the answer between its two halves, and the export runs only once the first half
  // has been seen, so the archive is sure to catch an unfinished turn.
  const exporting = new Hold()
  answers.push({ text: ['还差', exporting, '电话。'] }, '还差紧急联系人。')
  const turn = page.say('还差什么？')
  await page.sees('还差')
  const archive = join(temporaryFolder(), 'backup.zip')
  await user.call('POST', '/export', { path: archive })
  exporting.release()
  expect(await turn).toBe('finished')
  // With the first server stopped, later requests to the model can come only from the copy.
  await user.stopServer()

  const { directory } = await importData(archive, temporaryFolder())
  // The environment names no model, so the copy has to take the profile and its key from the
  // imported data.
  const copy = await startAndSignIn({ dataDir: directory, env, ...host })
  await (await copy.events()).sees('proactive.message', { threadId: 't' })
  // The first server ended its turn with "还差电话。", but the archive was made before that. The copy
  // takes the question up again and gets the next answer in the queue, and the half sentence
  // leaves no trace.
  expect(await copy.words('t')).toEqual(['把家长也填上', '我来填。', '填好了。', '还差什么？', '还差紧急联系人。'])
  expect(provider.requests.at(-1)?.headers.authorization).toBe('Bearer key-in-the-vault')
  const { pathname, search } = new URL(filled.url)
  // A link made before the export still opens on the copy once its host is exchanged, so what
  // signs the links has travelled along.
  expect(await (await fetch(copy.server.url + pathname + search)).bytes()).toEqual(bytes)
  const restored = await (await copy.server.request('GET', `/api/files/${byAgent}/content`)).bytes()
  expect(await valuesIn(restored)).toMatchObject({ participant_name: 'Li Lei', guardian_name: 'Han Meimei' })
  await copy.call('DELETE', '/copilotkit/threads/t')
  expect(await copy.words('t')).toEqual([])
  await copy.stopServer()
})

/**
 * Gives the fields of a PDF by name, so that the checks don't depend on their order.
 */
async function valuesIn(pdf: Uint8Array): Promise<Record<string, string>> {
  return Object.fromEntries((await inspectPdf(pdf)).fields.map(({ name, value }) => [name, value]))
}
