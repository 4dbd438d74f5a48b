/**
 * Which tabs were opened for tasks ("ours", muted), which are results to close later ("kept"), and which the user has
 * looked at ("touched"). A tab that the user has looked at, or is just switching to, is never closed.
 */

/** @typedef {{kept: Set<number>, touched: Set<number>, ours: Set<number>}} ResultTabState */
/**
 * @typedef {object} ResultTabRecord
 * @property {number} id
 * @property {string} url
 * @property {number} windowId
 * @property {number} lastAccessed
 * @property {boolean} [kept]
 * @property {boolean} [ours]
 * @property {boolean} [touched]
 * @property {boolean} [keepMuted]
 */

const STORAGE_KEY = 'tamskResultTabs'
const BLANK = 'about:blank'
/** A page that asks before it is left keeps its removal pending until the user answers. */
const REMOVAL_WAIT_MS = 2000

const nothing = () => undefined

/** @param {{splitViewId?: number}} tab */
const inSplitView = ({ splitViewId }) => Number.isInteger(splitViewId) && splitViewId !== -1

/** @type {(tab: chrome.tabs.Tab, focus: chrome.windows.Window | undefined) => boolean} */
const inView = (tab, focus) => !!focus && focus.state !== 'minimized' && tab.windowId === focus.id && tab.active

/** @param {typeof chrome} api */
export function taskTabs(api) {
  /** @type {Promise<unknown>} */
  let chain = Promise.resolve()
  /** @type {Set<number>} */
  const touching = new Set()
  /** @type {Set<Promise<unknown>>} */
  const checks = new Set()
  /** @type {{windowId?: number, tabId: number} | undefined} */
  let spare

  /** @returns {Promise<ResultTabState>} */
  async function read() {
    /** @type {Record<string, Record<string, number[]> | undefined>} */
    const { [STORAGE_KEY]: stored } = await api.storage.session.get(STORAGE_KEY)
    return { kept: new Set(stored?.kept), touched: new Set(stored?.touched), ours: new Set(stored?.ours) }
  }

  /** @type {<T>(step: () => Promise<T>) => Promise<T>} */
  const inTurn = (step) => {
    const result = chain.then(step)
    chain = result.catch(nothing)
    return result
  }

  /** @type {<T>(edit: (state: ResultTabState) => Promise<T>) => Promise<T>} */
  const change = (edit) =>
    inTurn(async () => {
      const state = await read()
      const result = await edit(state)
      const lists = { kept: [...state.kept], touched: [...state.touched], ours: [...state.ours] }
      await api.storage.session.set({ [STORAGE_KEY]: lists })
      return result
    })

  /** @type {(id: number, muted: boolean) => Promise<unknown>} */
  const mute = (id, muted) => api.tabs.update(id, { muted }).catch(nothing)
  /** @param {number} id */
  const lookUp = (id) => api.tabs.get(id).catch(nothing)
  const focus = () => api.windows.getLastFocused().catch(nothing)
  const settle = () => Promise.all(checks)

  /** @param {number} id */
  function touch(id) {
    touching.add(id)
    return change(async ({ touched, ours }) => {
      touched.add(id)
      if (ours.delete(id)) await mute(id, false)
    }).finally(() => touching.delete(id))
  }

  /** @param {() => Promise<number | undefined>} lookedAt */
  function checkFocus(lookedAt) {
    // The check ends when its touch is queued, not done: a collection settles while it holds the chain.
    const check = lookedAt()
      .catch(nothing)
      .then((id) => {
        if (id !== undefined) touch(id).catch(nothing)
        checks.delete(check)
      })
    checks.add(check)
  }

  /** @type {(id: number | undefined, child?: boolean) => Promise<void>} */
  const markOurs = async (id, child = false) => {
    if (id === undefined || !Number.isInteger(id)) return
    await mute(id, true)
    await settle()
    await change(async ({ touched, ours }) => {
      if (child) {
        // Chrome activates a tab that a page opens, which says nothing about the user.
        touching.delete(id)
        touched.delete(id)
        ours.add(id)
        await mute(id, true)
      } else if (touched.has(id) || touching.has(id)) await mute(id, false)
      else ours.add(id)
    })
  }

  api.tabs.onActivated.addListener(({ tabId, windowId }) =>
    checkFocus(async () => ((await api.windows.get(windowId)).focused ? tabId : undefined)),
  )
  api.windows.onFocusChanged.addListener((windowId) => {
    if (windowId >= 0) checkFocus(async () => (await api.tabs.query({ windowId, active: true }))[0]?.id)
  })
  api.tabs.onUpdated.addListener((id, update) => {
    if (inSplitView(update)) touch(id).catch(nothing)
  })
  api.tabs.onRemoved.addListener((id) => {
    if (spare?.tabId === id) spare = undefined
    change(async (state) => {
      for (const ids of Object.values(state)) ids.delete(id)
    }).catch(nothing)
  })

  const windows = {
    ...api.windows,
    /** @param {chrome.windows.CreateData} data */
    async create(data) {
      const window = await api.windows.create(data)
      await markOurs(window?.tabs?.[0]?.id)
      return window
    },
    /**
     * Chrome may run without any window. A minimised one is made then, for task tabs to lie in.
     * @param {chrome.windows.QueryOptions} query
     */
    async getAll(query = {}) {
      const all = await api.windows.getAll(query)
      const usable = all.some(({ type, incognito }) => type === 'normal' && !incognito)
      if (usable || !query.windowTypes?.includes('normal')) return all
      const window = await api.windows.create({ url: BLANK, focused: false, state: 'minimized' })
      const tabId = window?.tabs?.[0]?.id
      if (tabId !== undefined) spare = { windowId: window?.id, tabId }
      return window ? [...all, window] : all
    },
  }

  const tabs = {
    ...api.tabs,
    /** @param {chrome.tabs.CreateProperties} properties */
    async create(properties) {
      const tab = (await takeSpare(properties)) ?? (await api.tabs.create(properties))
      await markOurs(tab.id)
      return tab
    },
  }

  /** @param {chrome.tabs.CreateProperties} properties */
  async function takeSpare({ windowId, url }) {
    if (!spare || spare.windowId !== windowId || url !== BLANK) return undefined
    const { tabId } = spare
    spare = undefined
    const tab = await lookUp(tabId)
    return (tab?.pendingUrl ?? tab?.url) === BLANK ? tab : undefined
  }

  /** @param {{tabId: number}} params */
  async function keep({ tabId }) {
    if (!Number.isInteger(tabId)) throw new Error('invalid_task_tab')
    await change(async ({ kept }) => kept.add(tabId))
    return { kept: true, tabId }
  }

  /** @param {{except?: number[]}} params */
  async function collect({ except = [] }) {
    const focused = await focus()
    return change(async ({ kept, touched }) => {
      const closed = []
      for (const id of [...kept]) {
        if (except.includes(id)) continue
        kept.delete(id)
        if (touched.has(id)) continue
        const tab = await lookUp(id)
        await settle()
        if (!tab || touching.has(id) || inSplitView(tab)) continue
        // A page that a script has opened came to the front by itself. The user may be watching it all the same, so it
        // waits for a later collection.
        if (inView(tab, focused)) {
          kept.add(id)
          continue
        }
        await Promise.race([api.tabs.remove(id).catch(nothing), new Promise((go) => setTimeout(go, REMOVAL_WAIT_MS))])
        closed.push(id)
      }
      return { closed }
    })
  }

  async function listTouched() {
    const all = await api.tabs.query({}).catch(() => [])
    await settle()
    // Noted before the read: a touch that ends during it would be in neither place.
    const underWay = [...touching]
    const split = all.filter(inSplitView).map(({ id }) => id)
    return { touched: [...new Set([...(await read()).touched, ...underWay, ...touching, ...split])] }
  }

  /** @param {{tabs?: ResultTabRecord[]}} params */
  async function restore({ tabs: records = [] }) {
    const focused = await focus()
    return change(async (state) => {
      const restored = []
      for (const { id, url, windowId, lastAccessed, kept = true, ours, touched, keepMuted } of records) {
        const tab = Number.isInteger(id) && lastAccessed > 0 ? await lookUp(id) : undefined
        if (!tab || tab.url !== url || tab.windowId !== windowId || tab.lastAccessed !== lastAccessed) continue
        const seen = inView(tab, focused) || inSplitView(tab)
        if (kept) state.kept.add(id)
        if (touched || seen) state.touched.add(id)
        if (ours) {
          const stillOurs = !seen && (!touched || !!keepMuted)
          if (stillOurs) state.ours.add(id)
          await mute(id, stillOurs)
        }
        restored.push(id)
      }
      return { restored }
    })
  }

  function listReusable() {
    return inTurn(async () => {
      const [{ kept, ours }, all, focused] = await Promise.all([read(), api.tabs.query({}), focus()])
      const listed = all.flatMap((tab) => {
        const { id, url = '', windowId, active, audible, lastAccessed = 0 } = tab
        if (id === undefined || tab.incognito || !/^https?:/.test(url)) return []
        const marks = { kept: kept.has(id), ours: ours.has(id) || undefined }
        return { id, ...marks, url, windowId, active, audible, lastAccessed, inView: inView(tab, focused) }
      })
      return { focusedWindowId: focused?.id, tabs: listed }
    })
  }

  return {
    windows,
    tabs,
    handlers: {
      'tamsk.tab.keep': keep,
      'tamsk.tabs.collect': collect,
      'tamsk.tabs.touched': listTouched,
      'tamsk.tabs.restore': restore,
      'tamsk.tabs.reusable': listReusable,
    },
    sent: {
      'tab.child': (/** @type {{tabId: number}} */ { tabId }) => markOurs(tabId, true),
      'tamsk.tab.show': (/** @type {{tabId: number}} */ { tabId }) => touch(tabId),
    },
  }
}
