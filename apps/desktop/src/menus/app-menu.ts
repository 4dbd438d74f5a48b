/*
 * Gives the application its menu bar: the application's own menu, editing and the window. The
 * items work by role, so the framework carries them out and no click handler is needed. On macOS
 * the keyboard shortcuts for copy and paste depend on the editing roles being here.
 */
import type { Framework } from '../framework.ts'

export function setApplicationMenu({ Menu }: Pick<Framework, 'Menu'>): void {
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: '墨萤',
        submenu: [
          { label: '关于墨萤', role: 'about' },
          { label: '隐藏墨萤', role: 'hide' },
          { type: 'separator' },
          { label: '退出墨萤', role: 'quit' },
        ],
      },
      {
        label: '编辑',
        submenu: [
          { label: '撤销', role: 'undo' },
          { label: '重做', role: 'redo' },
          { type: 'separator' },
          { label: '剪切', role: 'cut' },
          { label: '复制', role: 'copy' },
          { label: '粘贴', role: 'paste' },
          { label: '全选', role: 'selectAll' },
        ],
      },
      {
        label: '窗口',
        submenu: [
          { label: '最小化', role: 'minimize' },
          { label: '关闭', role: 'close' },
        ],
      },
    ]),
  )
}
