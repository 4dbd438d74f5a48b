/**
 * Working the remote desktop, one action at a time. An action has a receipt before its input is sent, so under one
 * key it is sent once, whatever becomes of the server.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { replaceFile } from '#core/util/private-file.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { DesktopActionOptions, DesktopActionResult, RemoteDesktop } from '../service/backend.ts'
import { ComputerBusyError, type ComputerLeases } from '../service/lease.ts'
import type { CommandReceipt } from '../service/receipts.ts'
import { WORKSPACE } from '../service/remote.ts'
import {
  type DesktopAction,
  describeDesktopAction,
  desktopActionSchema,
  SCREEN_SIZE,
  sendsInput,
} from './desktop-action.ts'
import { type Acted, type E2BDesktopComputer, SCREENSHOT } from './desktop-computer.ts'

interface ActionReceipt extends CommandReceipt {
  /** The action that the idempotency key stands for, when there is one. */
  actionHash?: string
}

/** Each owner has one such record. */
interface LatestScreenshot {
  id: 'latest'
  receiptId: string
  mimeType: string
  takenAt: string
  /** The name of its file. A record that names none holds the image itself, in base64. */
  blob?: string
  data?: string
}

interface DesktopServices {
  dataDir: string
  store: Pick<Store, 'get' | 'put'>
  leases: Pick<ComputerLeases, 'exclusive' | 'closing'>
  computer: Pick<E2BDesktopComputer, 'act' | 'desktopUrl'>
}

/** The chat or task that works on a screen, from its first input until its turn or run ends. */
interface Shift {
  actorId: string
  /** Aborted at that end. */
  signal: AbortSignal
  /** Its model has seen what the one before has left there. */
  hasLooked: boolean
}

const RECEIPTS: Kind<ActionReceipt> = 'computer-desktop-actions'
const SCREENS: Kind<LatestScreenshot> = 'computer-desktop-screens'
const texts = zhCN.computerErrors

const desktopShot = (receiptId: string) => `${WORKSPACE}/screenshots/${receiptId}.jpg`
const blobOf = (owner: string) => `${sha256Hex(owner)}.jpg`

export class DesktopActions implements RemoteDesktop {
  readonly size = SCREEN_SIZE
  readonly actionSchema = desktopActionSchema
  readonly #services: DesktopServices
  readonly #folder: string
  /** Who has each owner's screen. A restart forgets it, and then nobody is held back. */
  readonly #shifts = new Map<string, Shift>()

  constructor(services: DesktopServices) {
    this.#services = services
    this.#folder = join(services.dataDir, 'desktop-screens')
  }

  async desktopAction(owner: string, given: unknown, options: DesktopActionOptions = {}) {
    const { idempotencyKey: key } = options
    const { store, leases } = this.#services
    const action = desktopActionSchema.parse(given)
    const id = key ? sha256Hex(`computer-desktop-action:${key}`) : randomUUID()
    // The schema has put the fields in its own order.
    const actionHash = key ? sha256Hex(JSON.stringify(action)) : undefined

    const shift = sendsInput(action) ? this.takeScreen(owner, options) : undefined
    return leases.exclusive(owner, async () => {
      const earlier = key ? await store.get(owner, RECEIPTS, id) : undefined
      if (earlier && earlier.actionHash !== actionHash) throw new AppError(texts.desktopOperationIdTaken, 409)
      if (earlier) return this.#repeat(owner, earlier)
      if (!shift || shift.hasLooked) return this.#perform(owner, action, { id, actionHash }, options.signal)

      // The key stays free, so that the action can still be sent.
      const look = await this.#perform(owner, { action: 'screenshot' }, { id: randomUUID() }, options.signal)
      void options.actor?.answered.then(() => {
        shift.hasLooked = true
      })
      return { ...look, warning: texts.desktopTaken }
    })
  }

  takeScreen(owner: string, { actor, signal }: DesktopActionOptions): Shift | undefined {
    if (!actor || !signal) return undefined
    const last = this.#shifts.get(owner)
    const isSame = last?.actorId === actor.id
    if (last && !isSame && !last.signal.aborted) throw new ComputerBusyError()
    const shift = isSame ? last : { actorId: actor.id, hasLooked: !last, signal }
    shift.signal = signal
    this.#shifts.set(owner, shift)
    return shift
  }

  /** Fails with 404 when there is none, or when the latest isn't that of the receipt. */
  async latestScreenshot(owner: string, receiptId?: string): Promise<{ mimeType: string; bytes: Buffer }> {
    const latest = await this.#services.store.get(owner, SCREENS, 'latest')
    if (!latest || (receiptId && latest.receiptId !== receiptId)) throw new AppError(texts.noScreenshot, 404)
    const { mimeType, blob, data = '' } = latest
    const bytes = blob === blobOf(owner) ? await readFile(join(this.#folder, blob)) : Buffer.from(data, 'base64')
    return { mimeType, bytes }
  }

  async desktopUrl(owner: string): Promise<{ url: string }> {
    const { computer, leases } = this.#services
    return { url: await computer.desktopUrl(owner, (work) => leases.exclusive(owner, work)) }
  }

  async #perform(
    owner: string,
    action: DesktopAction,
    names: Pick<ActionReceipt, 'id' | 'actionHash'>,
    signal?: AbortSignal,
  ) {
    const { store, computer, leases } = this.#services
    const save = (receipt: ActionReceipt) => store.put(owner, RECEIPTS, receipt)
    const command = describeDesktopAction(action)
    const begun = { ...names, command, cwd: WORKSPACE, stdout: '', truncated: false, startedAt: now() }

    const dispatch = () => save({ ...begun, status: 'interrupted', stderr: texts.dispatching })
    const stop = AbortSignal.any([leases.closing, ...(signal ? [signal] : [])])
    const options = { dispatch, path: desktopShot(names.id), signal: stop }
    const acted = await computer.act(owner, action, options).catch(async (error) => {
      // A refusal leaves the key free: the action may be asked for again once the computer runs.
      if (error instanceof AppError && error.status === 409) throw error
      const stderr = error instanceof Error ? error.message : texts.actionFailed
      await save({ ...begun, status: 'failed', stderr, completedAt: now() })
      throw error
    })

    const { uncertain, warning, width, height, image, mimeType } = acted
    const outcome = uncertain
      ? { status: 'interrupted' as const, stderr: warning ?? texts.inputUnknown }
      : { status: 'succeeded' as const, stderr: '', exitCode: 0 }
    const receipt = { ...begun, ...outcome, stdout: warning ?? texts.screenshot(width, height), completedAt: now() }
    try {
      await save(receipt)
      if (image.length > 0) {
        await this.#keepScreenshot(owner, image, { receiptId: receipt.id, mimeType, takenAt: receipt.completedAt })
      }
      return resultOf(receipt, acted)
    } catch {
      // The action has happened: a failure would invite doing it again.
      const unsaved = uncertain ? texts.unsavedAfterUncertain(warning ?? '') : texts.unsavedAfterAction
      return resultOf(receipt, { ...acted, warning: unsaved })
    }
  }

  async #repeat(owner: string, receipt: ActionReceipt) {
    const shot = await this.latestScreenshot(owner, receipt.id).catch(() => undefined)
    return resultOf(receipt, {
      ...SCREENSHOT,
      image: Buffer.alloc(0),
      ...(shot && { image: shot.bytes, mimeType: shot.mimeType, path: desktopShot(receipt.id) }),
      uncertain: receipt.status === 'interrupted',
      warning: texts.duplicateReceipt(Boolean(shot)),
    })
  }

  async #keepScreenshot(owner: string, image: Buffer, facts: Omit<LatestScreenshot, 'id'>): Promise<void> {
    const blob = blobOf(owner)
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    await replaceFile(join(this.#folder, blob), image)
    await this.#services.store.put(owner, SCREENS, { id: 'latest', ...facts, blob })
  }
}

function resultOf(receipt: ActionReceipt, acted: Acted): DesktopActionResult & Acted {
  return { receipt, ...acted, data: acted.image.toString('base64') }
}

function now(): string {
  return new Date().toISOString()
}
