import type { Artifact } from '#computer/artifacts/types.ts'
import type { Store } from '#core/db/store.ts'

/** The files that a task has presented, or the commands that it has started. Oldest first. */
export async function taskArtifacts(
  store: Pick<Store, 'query'>,
  owner: string,
  taskId: string,
  kind: Artifact['kind'],
) {
  const { rows } = await store.query<{ title: string; source: string; current_version: number }>(
    `select title, source, current_version from artifacts where owner = $1 and task_id = $2 and kind = $3
     order by created_at, id collate "C"`,
    [owner, taskId, kind],
  )
  return rows
}
