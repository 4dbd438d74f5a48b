/** The verb in the title of a desktop step's approval card, by tool name. */
export const desktopVerbs: Readonly<Record<string, string>> = {
  computer_click: '点击',
  computer_type: '输入',
  computer_set_value: '填写',
  computer_key: '按键',
  computer_batch: '连续操作',
  computer_open_app: '打开',
  computer_drag: '拖动',
  computer_scroll: '滚动',
  browser_type: '输入',
  browser_set_value: '填写',
  browser_select: '选择',
  browser_key: '按键',
  browser_scroll: '滚动',
  browser_open: '打开',
  browser_back: '返回',
  browser_read: '查看',
  browser_click: '点击',
  browser_tabs: '查看标签页',
  browser_close: '关闭标签页',
  browser_call: '运行脚本',
}

/** Wherever a model is given memories. */
export const discretion = '要瞒着谁的事，不在那个人看得到的地方透露；这个屏幕别人也看得到。'

/** The last line of a conversation record. Stored history is taken apart at its first occurrence. */
export const recordEnd = '【记录结束，以下是之后的原话】'
