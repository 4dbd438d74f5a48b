/**
 * A card's sandbox takes from a page its storage, its forms, its questions to the user and its links, and tells nobody.
 * This runs before the page's own scripts and does what it can of that in their place. In a copy that the user has
 * saved and opens outside a card, it leaves the browser's own functions alone.
 * @param {Record<'ok' | 'cancel' | 'lostAnswer' | 'elsewhere' | 'noDownload' | 'noPrint', string>} texts
 */
export default function standInForSandbox(texts) {
  try {
    void localStorage
  } catch {
    document.currentScript?.remove()
    const later = window.setTimeout.bind(window)

    // Storage, as long as the page is open.

    for (const name of ['localStorage', 'sessionStorage']) {
      /** @type {Record<string, string>} */
      const items = Object.create(null)
      const methods = {
        getItem: (/** @type {string} */ key) => items[key] ?? null,
        setItem: (/** @type {string} */ key, /** @type {unknown} */ value) => void Reflect.set(items, key, `${value}`),
        removeItem: (/** @type {string} */ key) => void delete items[key],
        clear: () => Object.keys(items).forEach(methods.removeItem),
        key: (/** @type {number} */ index) => Object.keys(items)[index] ?? null,
        get length() {
          return Object.keys(items).length
        },
      }
      const value = new Proxy(items, {
        get: (_, key) => (key in methods ? Reflect.get(methods, key) : Reflect.get(items, key)),
        set: (_, key, given) => Reflect.set(items, key, `${given}`),
      })
      Object.defineProperty(window, name, { value, configurable: true })
    }

    // Questions. No call can wait for the user here. So it breaks off the event in which the page asks, such as a click,
    // and once there is an answer the same event comes again. The call then gets that answer.

    /**
     * One run of an event, with the answers that its calls get, in their order.
     * @typedef {{answers: unknown[], asked: number, paused?: boolean, again: (answers: unknown[]) => void}} Run
     * @typedef {{message: string, kind: 'alert' | 'confirm' | 'prompt', initial?: string, answer?: (value: unknown) => void}} Question
     */

    const PAUSED = new Error('Waiting for the user')
    const MOST_OPEN = 10
    /** @type {WeakMap<Event, Run>} */
    const runs = new WeakMap()
    /** What loads the page can't come again. */
    let isLoading = true
    const endLoading = () => {
      isLoading = false
    }
    addEventListener('load', () => later(endLoading))
    /** @type {Question[]} */
    const questions = []
    /** @type {HTMLElement | undefined} */
    let box

    /** @param {Event} event */
    function runOf(event) {
      const known = runs.get(event)
      if (known) return known
      const { target } = event
      /** @type {Run['again']} */
      const again = (answers) => {
        const Kind = /** @type {typeof Event} */ (event.constructor)
        const repeated = new Kind(event.type, event)
        /** @type {Run} */
        const run = { answers, asked: 0, again }
        runs.set(repeated, run)
        if (repeated instanceof SubmitEvent) send(/** @type {HTMLFormElement} */ (target), repeated)
        else target?.dispatchEvent(repeated)
        // Meanwhile the page may have drawn another button in the place of this one.
        if (run.asked === 0) tell(texts.lostAnswer)
      }
      /** @type {Run} */
      const run = { answers: [], asked: 0, again }
      runs.set(event, run)
      return run
    }

    /** @type {(kind: Question['kind'], message: unknown, initial?: string) => unknown} */
    function ask(kind, message, initial) {
      const question = { kind, message: `${message ?? ''}`, initial }
      const event = isLoading ? undefined : window.event
      if (!event) return answerNo(question)
      const run = runOf(event)
      const { answers, again } = run
      const at = run.asked++
      if (at < answers.length) return answers[at]
      if (kind === 'alert') {
        // The page may take the break for an error, and say so.
        if (run.paused) return undefined
        answers.push(undefined)
        show(question)
        return undefined
      }
      if (!run.paused) show({ ...question, answer: (value) => again([...answers, value]) })
      run.paused = true
      // All that follows from the event comes with its repetition.
      event.preventDefault()
      event.stopImmediatePropagation()
      throw PAUSED
    }

    /** While the page loads, or from a timer: the user reads the question, and the page gets a no. @param {Question} question */
    function answerNo({ kind, message }) {
      if (kind === 'alert') return tell(message)
      const words = `${message}\n${texts.lostAnswer}`
      // A page that goes on asking until it is answered would hang, and the window with it.
      if (questions.length >= MOST_OPEN || questions.some((open) => open.message === words)) throw PAUSED
      tell(words)
      return kind === 'confirm' ? false : null
    }

    for (const type of /** @type {const} */ (['error', 'unhandledrejection'])) {
      addEventListener(type, (event) => {
        if ((event instanceof ErrorEvent ? event.error : event.reason) !== PAUSED) return
        event.preventDefault()
        event.stopImmediatePropagation()
      })
    }

    /** One after the other; the first of `questions` is open. @param {Question} question */
    function show(question) {
      questions.push(question)
      if (questions.length === 1) open(question)
    }

    /** @param {string} message */
    const tell = (message) => show({ kind: 'alert', message })

    /** Something that the page has made itself is opened to be saved. @param {string} address */
    const refusalOf = (address) =>
      /^(data|blob):/i.test(address) ? texts.noDownload : `${texts.elsewhere}\n${address}`

    /** @param {Question} question */
    function open({ kind, message, initial, answer }) {
      const host = document.createElement('div')
      box = host
      host.style.cssText = 'all: initial !important; position: fixed !important'
      // Apart from the page's styles, and from its scripts that listen for any click or key.
      const root = host.attachShadow({ mode: 'open' })
      for (const type of ['click', 'pointerdown', 'mousedown', 'keydown', 'keypress', 'keyup', 'input']) {
        host.addEventListener(type, (event) => event.stopPropagation())
      }
      /** @type {<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, style: string, text?: string) => HTMLElementTagNameMap[Tag]} */
      const add = (tag, style, text = '') => {
        const element = document.createElement(tag)
        element.style.cssText = style
        element.textContent = text
        ;(root.firstElementChild ?? root).append(element)
        return element
      }
      const dialog = add('dialog', 'box-sizing: border-box; width: 22em; max-width: 90%; font: 15px system-ui')
      add('p', 'margin: 0 0 1em; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text', message)
      const field =
        kind === 'prompt'
          ? add('input', 'box-sizing: border-box; width: 100%; margin: 0 0 1em; font: inherit')
          : undefined
      if (field) field.value = initial ?? ''

      /** @param {unknown} value */
      const close = (value) => {
        // Gives the focus back.
        dialog.close()
        host.remove()
        later(() => {
          questions.shift()
          if (questions[0]) open(questions[0])
          answer?.(value)
        })
      }
      const accept = () => close(field ? field.value : true)
      const refuse = () => close(kind === 'prompt' ? null : false)
      const buttonStyle = 'margin: 0 .6em 0 0; padding: .3em 1.2em; font: inherit'
      add('button', buttonStyle, texts.ok).onclick = accept
      if (kind !== 'alert') add('button', buttonStyle, texts.cancel).onclick = refuse
      field?.addEventListener('keypress', (event) => event.key === 'Enter' && accept())
      dialog.addEventListener('cancel', refuse)
      document.documentElement.append(host)
      dialog.showModal()
      field?.select()
    }

    window.alert = (message) => void ask('alert', message)
    window.confirm = (message) => ask('confirm', message) === true
    window.prompt = (message, initial) => /** @type {string | null} */ (ask('prompt', message, initial))

    // Forms. The sandbox fires no "submit".

    /** The button that submits a form, if the element is one. @param {Element | null} element */
    const submitterOf = (element) => {
      const isControl = element instanceof HTMLButtonElement || element instanceof HTMLInputElement
      return isControl && element.form && /^(submit|image)$/.test(element.type) ? element : undefined
    }

    /** @type {(form: HTMLFormElement, submitter?: HTMLElement | null) => void} */
    function submit(form, submitter) {
      const unchecked = form.hasAttribute('novalidate') || submitter?.hasAttribute('formnovalidate')
      if (!form.isConnected || !(unchecked || form.reportValidity())) return
      send(form, new SubmitEvent('submit', { bubbles: true, cancelable: true, submitter }))
    }

    /** @type {(form: HTMLFormElement, event: SubmitEvent) => void} */
    function send(form, event) {
      if (!form.dispatchEvent(event)) return
      const { submitter } = event
      const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method')
      const address = submitter?.getAttribute('formaction') ?? form.getAttribute('action')
      if (method?.toLowerCase() === 'dialog') {
        form.closest('dialog')?.close(submitter?.getAttribute('value') ?? undefined)
      } else if (address && !address.startsWith('#')) tell(refusalOf(address))
    }

    HTMLFormElement.prototype.requestSubmit = function (submitter) {
      submit(this, submitter)
    }
    // Enter clicks a form's button by itself.
    addEventListener(
      'keypress',
      (event) => {
        const field = event.target
        if (event.key !== 'Enter' || !(field instanceof HTMLInputElement) || !field.form || submitterOf(field)) return
        const { form } = field
        const hasButton = [...document.querySelectorAll('button, input')].some((one) => submitterOf(one)?.form === form)
        if (!hasButton) later(() => event.defaultPrevented || submit(form))
      },
      true,
    )

    // Links. In a frame another address would take the page's place with an error.

    /** @param {HTMLAnchorElement} link */
    function problemOf(link) {
      if (link.hasAttribute('download')) return texts.noDownload
      const isHere = link.href.split('#')[0] === document.URL.split('#')[0] || link.protocol === 'javascript:'
      if (isHere || (window.parent === window && link.target !== '_blank')) return undefined
      return refusalOf(`${link.getAttribute('href')}`)
    }

    /** In the capturing phase, since dialogs often stop the clicks inside them. @param {MouseEvent} event */
    function onClick(event) {
      const { target } = event
      if (!(target instanceof Element) || target === box) return
      const submitter = submitterOf(target.closest('button, input'))
      const form = submitter?.form
      if (form) later(() => event.defaultPrevented || submit(form, submitter))

      const link = target.closest('a[href]')
      const problem = link instanceof HTMLAnchorElement && problemOf(link)
      if (!problem) return
      const given = link.getAttribute('target')
      // The sandbox opens no window, so the click does nothing, and the page can still prevent it.
      link.target = '_blank'
      later(() => {
        if (given === null) link.removeAttribute('target')
        else link.target = given
        if (!event.defaultPrevented) tell(problem)
      })
    }

    addEventListener('click', onClick, true)
    // A page that saves a file clicks a link that it never shows.
    HTMLAnchorElement.prototype.click = function () {
      if (!this.isConnected) this.addEventListener('click', onClick, { once: true })
      HTMLElement.prototype.click.call(this)
    }
    window.open = (address) => {
      if (address) tell(refusalOf(`${address}`))
      return null
    }
    window.print = () => tell(texts.noPrint)

    // The clipboard takes no text from a frame, but still what the user copies.

    const clipboard = navigator.clipboard ?? {}
    clipboard.writeText = async (text) => {
      const copy = (/** @type {ClipboardEvent} */ event) => {
        event.clipboardData?.setData('text/plain', text)
        event.preventDefault()
        event.stopImmediatePropagation()
      }
      addEventListener('copy', copy, true)
      const copied = document.execCommand('copy')
      removeEventListener('copy', copy, true)
      if (!copied) throw new DOMException('', 'NotAllowedError')
    }
    Object.defineProperty(navigator, 'clipboard', { value: clipboard, configurable: true })
  }
}
