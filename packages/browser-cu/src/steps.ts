/** What tools and commands are made of: looking at a tab, and acting on one and then looking. */
import type { Page } from 'playwright-core'
import { z } from 'zod'
import type { Engine } from './engine.ts'
import { webAddress } from './page/input.ts'
import { Observer } from './page/observe.ts'
import { DialogError, type Tab } from './page/tab.ts'
import { type Answer, CONNECTION_LOST, reasonOf } from './results.ts'

/** A tool or a command. */
export interface Operation {
  description: string
  input: z.ZodObject
  /** Checks the arguments first. */
  run(steps: Steps, args: unknown): Promise<Answer>
}

export function operation<Shape extends z.ZodRawShape>(
  description: string,
  shape: Shape,
  run: (steps: Steps, args: z.infer<z.ZodObject<Shape>>) => Promise<Answer>,
): Operation {
  const input = z.object(shape)
  return {
    description,
    input,
    async run(steps, args) {
      const { data, error } = input.safeParse(args)
      if (error)
        throw new Error(`参数不对：${error.issues.map((it) => `${it.path.join('.')}: ${it.message}`).join('；')}`)
      return run(steps, data)
    },
  }
}

export function jsonSchema(input: z.ZodObject) {
  const { $schema: _, ...schema } = z.toJSONSchema(input, { io: 'input' })
  return schema
}

interface ReadOptions {
  withImage?: boolean
  withTouches?: boolean
  wait?: 'settle' | 'waitOn'
}

type Action = (page: Page, signal: AbortSignal, tab: Tab) => Promise<Answer | undefined>

export class Steps {
  readonly engine: Engine
  readonly observer = new Observer()

  constructor(engine: Engine) {
    this.engine = engine
  }

  /** The current tab's page. */
  read({ withImage, withTouches, wait }: ReadOptions = {}): Promise<Answer> {
    const tab = this.engine.tab()
    return tab.step(async (page, signal) => {
      if (wait) await tab[wait](page, signal)
      // First what may fail: a page's numbers must not come into force without the safety policy seeing them.
      const image = withImage ? await screenshot(page) : undefined
      const { touches, ...seen } = await this.observer.observe(page, tab.id, signal)
      // What a late answer brings was asked for by an earlier touch.
      const isSettled = withTouches && !tab.isUnanswered
      const told = isSettled && { touches: `${touches} ${this.engine.scriptedAt}` }
      return { page: { ...seen, ...told }, image, ...aboutUnseen(tab) }
    })
  }

  /**
   * Acts on the current tab and answers the page that results; a tab that the action opens becomes current. Once the
   * action is done, a page that can't be read is no failure: whoever saw one would act again.
   */
  async act(snapshotId: string | undefined, action: Action, { afterDialog = false } = {}): Promise<Answer> {
    const tab = this.engine.tab()
    const before = { tabs: new Set(this.engine.tabs.keys()), openedByPages: this.engine.openedByPages }
    let done: Answer | undefined
    try {
      await tab.step(async (page, signal) => {
        if (snapshotId) await this.observer.requireDocument(page, snapshotId)
        signal.throwIfAborted()
        if (!afterDialog) tab.beginAction()
        done = (await action(page, signal, tab)) ?? {}
        await tab.settle(page, signal)
      })
      return { ...done, ...(await this.#resultIn(tab, before)) }
    } catch (error) {
      if (!done || (error instanceof DialogError && error.interrupted)) throw error
      return { ...done, performed: true, observationError: { error: this.explain(error) } }
    }
  }

  /** The page of a tab that the action has opened, else that of its own tab. */
  async #resultIn(tab: Tab, before: { tabs: ReadonlySet<number>; openedByPages: number }): Promise<Answer> {
    const opened = [...this.engine.tabs.keys()].findLast((tabId) => !before.tabs.has(tabId))
    if (opened !== undefined) {
      this.engine.current = opened
      const note = `页面打开了新标签页 ${opened}，已切换过去；原页面还在标签页 ${tab.id}。`
      try {
        return { note, ...(await this.read({ wait: 'settle' })) }
      } catch (error) {
        if (this.engine.tabs.has(opened) || !this.engine.tabs.has(tab.id)) throw error
        this.engine.current = tab.id
      }
    }
    const answer = await this.read()
    // Chrome closes the tab of a link that turns out to be a file.
    const hasClosed = this.engine.openedByPages > before.openedByPages
    return hasClosed && !answer.download ? { ...answer, download: LIKELY_DOWNLOAD } : answer
  }

  /** Opens the address in that tab, which becomes current; without one, in a new tab. */
  async navigate(url: string, tabId: number | undefined): Promise<Answer> {
    const address = webAddress(url)
    this.switchTo(tabId ?? (await this.engine.createTab()))
    return this.act(undefined, async (page, signal, tab) => {
      await tab.leaveField(page, signal)
      await page.goto(address, { waitUntil: 'commit', signal }).catch((error: unknown) => {
        if (!String(error).includes('Download is starting')) throw error
      })
      return undefined
    })
  }

  switchTo(tabId: number): void {
    this.engine.current = this.engine.tab(tabId).id
  }

  /** Without the connection everything fails, each thing in its own words. */
  explain(error: unknown): string {
    return this.engine.connected ? reasonOf(error) : CONNECTION_LOST
  }
}

const LIKELY_DOWNLOAD =
  '点开的新标签页马上自己关上了。点的是文件的话，Chrome 已经开始下载：到用户的下载文件夹（一般是 ~/Downloads）里看，不用再点。'

/** The page stays as it was, as if nothing had happened. */
function aboutUnseen(tab: Tab) {
  const { downloads, wantsFile, notice } = tab.takeUnseen()
  const names = downloads.map((name) => `「${name}」`).join('、')
  return {
    download: names
      ? `Chrome 已经开始下载${names}，存在用户的下载文件夹里（一般是 ~/Downloads），不用再点。`
      : undefined,
    upload: wantsFile
      ? '网页要在这里选一个文件，这一步只有用户能做。其他内容先填好，不要提交；再请用户在这个标签页里选好文件、自己提交。'
      : undefined,
    notice: notice && `离开上一页时，那里的网页提示：「${notice}」。`,
    unanswered: tab.isUnanswered
      ? '网页还在等服务器回应，这里可能还是之前的内容。看不到结果就重新读一次页面，不要重复刚才的操作。'
      : undefined,
  }
}

/** The viewport as a PNG, one pixel for each CSS pixel. */
export function screenshot(page: Page): Promise<Buffer> {
  return page.screenshot({ scale: 'css', caret: 'initial', timeout: 30_000 })
}
