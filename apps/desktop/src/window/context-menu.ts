import type { ContextMenuParams } from 'electron'
import type { Framework, MenuItem, ShellWindow, WebContents } from '../framework.ts'

type Click = Pick<ContextMenuParams, 'x' | 'y' | 'mediaType' | 'hasImageContents' | 'isEditable' | 'selectionText'> & {
  editFlags: Partial<ContextMenuParams['editFlags']>
}

const SEPARATOR: MenuItem = { type: 'separator' }

export function attachContextMenu(window: ShellWindow, menus: Framework['Menu']): void {
  window.webContents.on('context-menu', (_event, click) => {
    const items = contextMenuItems(click, window.webContents)
    if (items.length > 0) menus.buildFromTemplate(items).popup({ window })
  })
}

export function contextMenuItems(click: Click, page: Pick<WebContents, 'copyImageAt'>): MenuItem[] {
  const edits = editItems(click)
  if (click.mediaType !== 'image' || !click.hasImageContents) return edits
  const copyImage = { label: '复制图片', click: () => page.copyImageAt(click.x, click.y) }
  return edits.length > 0 ? [copyImage, SEPARATOR, ...edits] : [copyImage]
}

function editItems({ isEditable, selectionText, editFlags: flags }: Click): MenuItem[] {
  if (!isEditable) return selectionText.trim() ? [{ label: '复制', role: 'copy', enabled: flags.canCopy ?? true }] : []
  return [
    { label: '剪切', role: 'cut', enabled: flags.canCut ?? false },
    { label: '复制', role: 'copy', enabled: flags.canCopy ?? false },
    { label: '粘贴', role: 'paste', enabled: flags.canPaste ?? false },
    SEPARATOR,
    { label: '全选', role: 'selectAll', enabled: flags.canSelectAll ?? false },
  ]
}
