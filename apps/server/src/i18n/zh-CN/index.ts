import { agents } from './agents.ts'
import { artifacts } from './artifacts.ts'
import { chat } from './chat.ts'
import { chatTools } from './chat-tools.ts'
import { checkIn } from './check-in.ts'
import { computerErrors } from './computer-errors.ts'
import { computerHost } from './computer-host.ts'
import { desktop } from './desktop.ts'
import { exportData } from './export-data.ts'
import { feed } from './feed.ts'
import { google } from './google.ts'
import { history } from './history.ts'
import { localKeys } from './local-keys.ts'
import { mcp } from './mcp.ts'
import { memory } from './memory.ts'
import { models } from './models.ts'
import { policy } from './policy.ts'
import { proactive } from './proactive.ts'
import { remoteComputer } from './remote-computer.ts'
import { reports } from './reports.ts'
import { routines } from './routines.ts'
import { search } from './search.ts'
import { server } from './server.ts'
import { settings } from './settings.ts'
import { skills } from './skills.ts'
import { tasks } from './tasks.ts'
import { threads } from './threads.ts'

/**
 * The server's Chinese texts, for people and for models: data and small pure functions that import nothing from
 * outside this folder. Texts for a model name tools, parameters and result fields by their exact identifiers, so
 * renaming one of those means changing its texts here too.
 */
export const zhCN = {
  reports,
  checkIn,
  threads,
  models,
  policy,
  desktop,
  localKeys,
  memory,
  agents,
  settings,
  exportData,
  chat,
  chatTools,
  remoteComputer,
  routines,
  skills,
  proactive,
  google,
  mcp,
  artifacts,
  computerHost,
  search,
  history,
  feed,
  tasks,
  computerErrors,
  server,
}
