/*
 * Fills an empty store with the same kinds of rows at five ages, prunes once, and compares which
 * ages are left in each table. Rows carry their age in days in their id, which is how the check
 * tells them apart.
 */
import { expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { pruneHistory } from './retention.ts'

test('each kind of history goes at its own age, and what is still open stays', async () => {
  const store = await emptyStore()
  await store.query(`insert into threads (id, owner) values ('t', 'me')`)
  // The ages fall on both sides of the limits: finished runs of a routine, for example, stay at 89
  // days and go at 91, while usage stays at 91 and goes at 181.
  for (const days of [2, 29, 89, 91, 181]) {
    const at = `now() - interval '${days} days'`
    // This and the next two end inside the first row's values. Each use below completes that row,
    // and may add a second one.
    const routine = `insert into routines (owner, id, name, prompt, cron, tz, enabled, run_at, last_run_at) values ('me'`
    const routineRun = `insert into routine_runs (owner, id, routine_id, scheduled_for, started_at, status) values ('me'`
    const message = `insert into proactive_messages (owner, thread_id, task_id, title, text, id, created_at, dropped_at)
      values ('me', 't', 't', '', ''`
    // Two pairs differ in one point only. A 'once' routine has a `run_at` and a 'paused' one has
    // none, and just the first goes with age. The paused run of a 'once' routine would stay by its
    // status, so its removal shows that it goes with its routine.
    for (const statement of [
      `insert into runs (id, thread_id, events, messages, byte_size, created_at) values ('${days}', 't', '[1]', '[1]', 0, ${at})`,
      `insert into run_usage (id, owner, created_at) values ('${days}', 'me', ${at})`,
      `insert into records values ('me', 'model-call-usage', '${days}', '{}', ${at}), ('me', 'tasks', '${days}', '{}', ${at})`,
      `insert into command_runs (id, owner, command, cwd, status, output_path, completed_at) values ('${days}', 'me', '', '', '', '', ${at})`,
      `${routine}, 'once ${days}', '', '', '', '', false, ${at}, ${at}), ('me', 'paused ${days}', '', '', '', '', false, null, ${at})`,
      `${routineRun}, 'done ${days}', 'a', ${at}, ${at}, 'succeeded'), ('me', 'open ${days}', 'b', ${at}, ${at}, 'paused')`,
      `${routineRun}, 'once ${days}', 'once ${days}', ${at}, ${at}, 'paused')`,
      `${message}, 'dropped ${days}', ${at}, ${at})`,
      `${message}, 'waiting ${days}', ${at}, null)`,
      `insert into routine_events (id, owner, routine_id, payload, received_at, consumed_at)
       values ('taken ${days}', 'me', 'a', '', ${at}, ${at}), ('waiting ${days}', 'me', 'a', '', ${at}, null)`,
    ]) {
      await store.query(statement)
    }
  }

  await pruneHistory(store)

  // Each key is put after `from` as it stands, so it may hold a condition. `runs` is checked twice
  // because old rows stay: they lose their events and keep their messages.
  const left = {
    "runs where events <> '[]'": [2, 29, 89],
    "runs where messages <> '[]'": [2, 29, 89, 91, 181],
    run_usage: [2, 29, 89, 91],
    "records where kind = 'model-call-usage'": [2, 29, 89, 91],
    "records where kind = 'tasks'": [2, 29, 89, 91, 181],
    command_runs: [2, 29, 89],
    "routines where id like 'once%'": [2, 29, 89],
    "routines where id like 'paused%'": [2, 29, 89, 91, 181],
    "routine_runs where id like 'done%'": [2, 29, 89],
    "routine_runs where id like 'once%'": [2, 29, 89],
    "routine_runs where id like 'open%'": [2, 29, 89, 91, 181],
    "proactive_messages where id like 'dropped%'": [2, 29, 89],
    "proactive_messages where id like 'waiting%'": [2, 29, 89, 91, 181],
    "routine_events where id like 'taken%'": [2],
    "routine_events where id like 'waiting%'": [2, 29],
  }
  for (const [rows, ages] of Object.entries(left)) {
    // Takes the first digits of the id as the age, so 'waiting 29' gives 29. The cast makes the
    // order numeric; as text, 181 would come before 2.
    const found = await store.query<{ age: number }>(
      `select substring(id from '\\d+')::int age from ${rows} order by 1`,
    )
    // The second argument names the table and condition when a comparison fails.
    expect(
      found.rows.map(({ age }) => age),
      rows,
    ).toEqual(ages)
  }
})
