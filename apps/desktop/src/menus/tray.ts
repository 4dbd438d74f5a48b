/** The icon in the menu bar, whose menu says what the assistant is doing right now. */
import { join } from 'node:path'
import type { Store } from '@assistant/server/core/db/store'
import type { Framework, Tray } from '../framework.ts'

type Records = Pick<Store, 'query' | 'scanByStatus'>

const ICON = join(import.meta.dirname, '../../icons/trayTemplate.png')

/** The garbage collector would take the icon off the menu bar. */
const shown = new Set<Tray>()

/** Without a server a click shows no menu: it ends as an unhandled failure, which raises the problem banner. */
export function createTray(
  { Menu, Tray, nativeImage }: Pick<Framework, 'Menu' | 'Tray' | 'nativeImage'>,
  { backend, showMainWindow }: { backend: Promise<{ db: Records }>; showMainWindow(): void },
): void {
  const icon = nativeImage.createFromPath(ICON).resize({ width: 18, height: 18 })
  icon.setTemplateImage(true)
  const tray = new Tray(icon)
  shown.add(tray)
  tray.setToolTip('墨萤')

  async function popUp() {
    const status = await statusLine((await backend).db)
    tray.popUpContextMenu(
      Menu.buildFromTemplate([
        { label: '打开墨萤', click: () => showMainWindow() },
        { label: status, enabled: false },
        { label: '退出墨萤', role: 'quit' },
      ]),
    )
  }
  tray.on('click', () => void popUp())
  tray.on('right-click', () => void popUp())
}

export async function statusLine(db: Records): Promise<string> {
  const tasks = await db.scanByStatus('tasks', ['running', 'queued'])
  if (tasks.length > 0) return `${tasks.length} 件事在做`

  const { rows } = await db.query<{ name: string; next_run_at: Date }>(
    // For a routine that waits for a mail, that is only when its mailbox is looked into.
    `select name, next_run_at from routines
     where enabled and next_run_at is not null and mail_query is null order by next_run_at limit 1`,
  )
  const [next] = rows
  if (!next) return '现在没有定时任务'
  const format = { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return `下一个定时：${next.next_run_at.toLocaleString('zh-CN', format)} ${next.name}`
}
