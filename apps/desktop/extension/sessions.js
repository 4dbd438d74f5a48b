/**
 * The extension's half of a tool session: the tabs that each session holds, and the DevTools protocol of those tabs.
 * Nothing here reaches a tab that isn't the asking session's.
 */

/** @typedef {{sessionId: string}} InSession */
/** @typedef {InSession & {tabId: number}} OnTab */

const STORAGE_KEY = 'tamskSessions'
const nothing = () => undefined

/**
 * @param {typeof chrome} api
 * @param {Pick<ReturnType<typeof import('./tabs.js').taskTabs>, 'windows' | 'tabs' | 'handlers'>} task
 * @param {(method: string, params: object) => void} notify Tells the app, if it is there.
 */
export function toolSessions(api, task, notify) {
  /** @type {Map<string, Set<number>>} */
  const sessions = new Map()
  /** Tab ids mean something only to the browser that gave them out, and so they are stored with its name. */
  let browserInstanceId = ''

  // Chrome may end the worker while the app is away.
  const loaded = api.storage.session.get(STORAGE_KEY).then(async (stored) => {
    const state = /** @type {{id: string, held: [string, number[]][]} | undefined} */ (stored[STORAGE_KEY])
    browserInstanceId = state?.id ?? crypto.randomUUID()
    for (const [sessionId, tabs] of state?.held ?? []) sessions.set(sessionId, new Set(tabs))
    await save()
  })

  function save() {
    const held = [...sessions].map(([sessionId, tabs]) => [sessionId, [...tabs]])
    return api.storage.session.set({ [STORAGE_KEY]: { id: browserInstanceId, held } })
  }

  /** @param {string} sessionId */
  function tabsOf(sessionId) {
    const tabs = sessions.get(sessionId)
    if (!tabs) throw new Error('session_ended_or_stale')
    return tabs
  }

  /** @param {OnTab} params */
  function debuggee({ sessionId, tabId }) {
    if (!tabsOf(sessionId).has(tabId)) throw new Error('tab_not_owned')
    return { tabId }
  }

  /** @param {number | undefined} tabId */
  const holderOf = (tabId = -1) => [...sessions].find(([, tabs]) => tabs.has(tabId))?.[0]
  /** @param {number} tabId */
  const detach = (tabId) => api.debugger.detach({ tabId }).catch(nothing)
  /** @param {number} tabId */
  const lookUp = (tabId) => api.tabs.get(tabId).catch(nothing)

  /** @type {(sessionId: string, tabId: number) => Promise<void>} */
  const hold = (sessionId, tabId) => {
    tabsOf(sessionId).add(tabId)
    return save()
  }

  /** @param {number | undefined} tabId */
  async function giveUp(tabId = -1) {
    await loaded
    const sessionId = holderOf(tabId)
    if (!sessionId) return
    tabsOf(sessionId).delete(tabId)
    notify('tab.closed', { sessionId, tabId })
    await save()
  }

  /**
   * Lets go of a tab that stays open. What its page still asks would otherwise meet the user, who could lose what they
   * have written there.
   * @param {number} tabId
   */
  async function handBack(tabId) {
    await api.debugger.sendCommand({ tabId }, 'Page.handleJavaScriptDialog', { accept: false }).catch(nothing)
    await detach(tabId)
  }

  /**
   * Through the protocol where that works: `tabs.remove` lets the page ask whether it may be left, in the user's face.
   * @param {number} tabId
   */
  async function close(tabId) {
    try {
      await api.debugger.attach({ tabId }, '1.3').catch(nothing)
      const target = (await api.debugger.getTargets()).find((candidate) => candidate.tabId === tabId)
      await api.debugger.sendCommand({ tabId }, 'Target.closeTarget', { targetId: target?.id })
    } catch {
      await api.tabs.remove(tabId).catch(async (error) => {
        if (await lookUp(tabId)) throw error
      })
    }
  }

  api.debugger.onEvent.addListener((source, method, params) => {
    if (holderOf(source.tabId)) notify('cdp.event', { source, method, params })
  })
  api.debugger.onDetach.addListener(async ({ tabId = -1 }, reason) => {
    // The user has pressed "Cancel" on Chrome's bar: the tab is theirs again.
    if (reason === 'canceled_by_user') return giveUp(tabId)
    // Chrome also takes the debugger off while the tab shows a page or frame of another extension.
    const sessionId = holderOf(tabId)
    if (sessionId) notify('tab.detached', { sessionId, tabId })
    if (!(await lookUp(tabId))) await giveUp(tabId)
  })
  api.tabs.onRemoved.addListener((tabId) => void giveUp(tabId))
  // A new tab's `openerTabId` may name the user's active tab instead.
  api.webNavigation.onCreatedNavigationTarget.addListener(({ sourceTabId, tabId }) => {
    const sessionId = holderOf(sourceTabId)
    if (!sessionId) return
    void hold(sessionId, tabId)
    notify('tab.child', { sessionId, tabId })
  })

  const handlers = {
    /** @param {InSession} params */
    async 'session.start'({ sessionId }) {
      sessions.set(sessionId, new Set())
      await save()
      return { browserInstanceId }
    },

    /**
     * The debugger outlives a lost port, with a state that the app no longer knows. Nor does it know of a question that
     * a page still asks, which would hold that page for good.
     * @param {InSession} params
     */
    async 'session.resume'({ sessionId }) {
      await Promise.all([...tabsOf(sessionId)].map(handBack))
      return { tabs: [...tabsOf(sessionId)] }
    },

    /**
     * Closes the named tabs and lets go of the others. After a failure the session stays, for another try.
     * An app that had lost the connection doesn't know which of them the user has looked at: those stay open. So does
     * one that is in view, until a later collection.
     * @param {InSession & {close: number[]}} params
     */
    async 'session.stop'({ sessionId, close: named }) {
      const { touched } = await task.handlers['tamsk.tabs.touched']()
      const { tabs } = await task.handlers['tamsk.tabs.reusable']()
      const unseen = named.filter((tabId) => !touched.includes(tabId))
      const watched = unseen.filter((tabId) => tabs.some(({ id, inView }) => id === tabId && inView))
      for (const tabId of watched) await task.handlers['tamsk.tab.keep']({ tabId })
      const doomed = unseen.filter((tabId) => !watched.includes(tabId))
      const endings = [...tabsOf(sessionId)].map((tabId) => (doomed.includes(tabId) ? close(tabId) : handBack(tabId)))
      const errors = (await Promise.allSettled(endings)).flatMap((ending) =>
        ending.status === 'rejected' ? { error: String(ending.reason?.message) } : [],
      )
      if (errors.length === 0) sessions.delete(sessionId)
      await save()
      return { errors }
    },

    /** @param {InSession} params */
    async 'tab.create'({ sessionId }) {
      tabsOf(sessionId)
      const windows = (await task.windows.getAll({ windowTypes: ['normal'] })).filter(({ incognito }) => !incognito)
      const window = windows.find(({ focused }) => focused) ?? windows[0]
      const { id: tabId = -1 } = await task.tabs.create({ windowId: window?.id, url: 'about:blank', active: false })
      if (!sessions.has(sessionId)) await close(tabId)
      await hold(sessionId, tabId)
      return { tabId }
    },

    /** @param {OnTab} params */
    async 'tab.claim'({ sessionId, tabId }) {
      await api.tabs.get(tabId)
      if ((holderOf(tabId) ?? sessionId) !== sessionId) throw new Error('tab_in_use')
      await hold(sessionId, tabId)
    },

    /** @param {OnTab} params */
    async 'tab.attach'(params) {
      await detach(debuggee(params).tabId)
      await api.debugger.attach(debuggee(params), '1.3')
    },

    /** @param {OnTab & {close: boolean}} params */
    async 'tab.release'(params) {
      const { tabId } = debuggee(params)
      await (params.close ? close(tabId) : handBack(tabId))
      await giveUp(tabId)
    },

    /** @param {InSession} params */
    async 'tab.list'({ sessionId }) {
      const tabs = await Promise.all([...tabsOf(sessionId)].map(lookUp))
      return { tabs: tabs.flatMap((tab) => (tab ? { tabId: tab.id, url: tab.url, title: tab.title } : [])) }
    },

    /** @param {OnTab & {cdpSessionId?: string, method: string, params?: Record<string, unknown>}} call */
    'cdp.send': (call) =>
      api.debugger.sendCommand({ ...debuggee(call), sessionId: call.cdpSessionId }, call.method, call.params),
  }

  /** Before the extension goes. */
  const handAllBack = () => Promise.all([...sessions.values()].flatMap((tabs) => [...tabs].map(handBack)))

  return { loaded, handlers, handAllBack, describe: () => ({ browserInstanceId, sessions: sessions.size }) }
}
