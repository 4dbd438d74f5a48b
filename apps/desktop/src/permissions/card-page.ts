/*
 * Builds the whole card as one string that loads nothing from outside. The states before and after
 * the grant are both in it: the headline carries its later text in `data-granted`, and style rules
 * keyed to the same attribute on the body hide the row and the small print. The bridge switches
 * over by copying that text and setting the body's attribute to `true`, so name and value must
 * match on both sides.
 */
import { PERMISSIONS, type Permission } from './permissions.ts'

const FALLBACK = '也可以在系统设置里点 + 号，从「应用程序」中选择本 App。'
/**
 * Follows the fallback for `screen` alone; the other two permissions show just the fallback.
 */
const RESTART_HINT = '若仍显示未授权，需要重启 App —— macOS 会缓存上一次的拒绝结果。'

/** The page has no script of its own: `card-bridge.cjs` finds its elements by their ids. */
export function permissionCardPage(permission: Permission, iconUrl: string): string {
  const { label } = PERMISSIONS[permission]
  // The content policy admits images from `data:` addresses and inline styles, nothing else.
  // `iconUrl` therefore has to be a data URL, as the caller's `toDataURL()` gives; with a file
  // path the row would lose its picture.
  return `<!doctype html>
<html lang="zh-CN">
<head>
  <meta charset="utf-8">
  <meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
  <style>
    :root { --panel: #f6f6f6ee; --row: #fff; --text: #1d1d1f; --green: #1a7f37 }
    @media (prefers-color-scheme: dark) { :root { --panel: #28282aee; --row: #48484a; --text: #f5f5f7; --green: #4ade80 } }
    * { box-sizing: border-box }
    body { display: flex; align-items: center; gap: 16px; height: 100vh; margin: 0; padding: 0 28px 0 16px;
      color: var(--text); font: 13px/1.35 system-ui, sans-serif; overflow: hidden; user-select: none }
    body::before { content: ""; position: fixed; inset: 0; z-index: -1; border-radius: 14px; background: var(--panel) }
    #close { position: fixed; top: 6px; right: 8px; border: 0; background: none; color: inherit; font-size: 16px; opacity: 0.6 }
    #row { display: flex; flex: none; align-items: center; gap: 8px; width: 220px; padding: 8px 10px; border-radius: 7px;
      background: var(--row); box-shadow: 0 0 0 1px #0002; cursor: grab }
    #icon { width: 28px; height: 28px }
    #name { flex: 1; font-weight: 600 }
    #hint { padding: 1px 8px; border-radius: 9px; background: #2563eb; color: #fff; font-size: 11px; animation: pulse 1.6s infinite }
    @keyframes pulse { 50% { opacity: 0.45 } }
    @media (prefers-reduced-motion: reduce) { #hint { animation: none } }
    #headline { font-weight: 600 }
    #sub { margin-top: 3px; font-size: 11px; opacity: 0.7 }
    body[data-granted="true"] { justify-content: center }
    body[data-granted="true"] :is(#row, #sub) { display: none }
    body[data-granted="true"] #headline { color: var(--green); font-size: 15px }
  </style>
</head>
<body>
  <button id="close" type="button" aria-label="关闭">×</button>
  <div id="row"><img id="icon" src="${iconUrl}" alt=""><span id="name">墨萤</span><span id="hint">拖我</span></div>
  <div>
    <div id="headline" data-granted="${label}已开启">把 墨萤 拖到上面的列表里，即可开启「${label}」</div>
    <div id="sub">${permission === 'screen' ? `${FALLBACK} ${RESTART_HINT}` : FALLBACK}</div>
  </div>
</body>
</html>`
}
