/** The last picture of a task that worked on the desktop: of its own page or window, never of the whole screen. */
import { rm } from 'node:fs/promises'
import { z } from 'zod'
import { sha256Hex } from '#core/util/hash.ts'
import { parseJson } from '#core/util/json.ts'
import { smallerPicture } from '#core/util/smaller-picture.ts'
import { messageOf } from '#core/util/text.ts'
import type { Artifacts } from '../artifacts/artifacts.ts'
import type { ArtifactContext } from '../artifacts/types.ts'
import type { DesktopLease } from './lease.ts'
import { imagesOf, plainText } from './results.ts'
import type { WindowRef } from './run-memory.ts'
import { extensionOf, saveScreenshot } from './screenshots.ts'
import type { PageSnapshot } from './snapshots.ts'
import type { DesktopImage, DesktopRunId } from './tool-host.ts'

/** Kept in the task's state as `completionScreenshot`. */
export type CompletionScreenshot =
  | { status: 'saved'; artifactId: string; run: DesktopRunId; source: Source; sha256: string }
  | { status: 'unavailable'; reason: string }

type Source = { tabId: number; url: string } | WindowRef

interface Picture {
  image: DesktopImage
  source: Source
}

type Lease = Pick<DesktopLease, 'runId' | 'screenshots' | 'call' | 'pageFor' | 'windowFor' | 'progress'>

const tabScreenshot = z.object({ data: z.string(), mime_type: z.literal('image/png') })

/** To be called before the lease is released. Never fails: the task's work is done with or without a picture. */
export async function captureCompletion(
  lease: Lease,
  artifacts: Pick<Artifacts, 'present'>,
  owner: string,
  context: ArtifactContext,
): Promise<CompletionScreenshot> {
  try {
    const { image: taken, source } = await lastPicture(lease)
    const image = await smaller(taken)
    const extension = extensionOf(image)
    const name = `${sha256Hex(lease.runId)}-completion.${extension}`
    const path = await saveScreenshot(lease.screenshots, name, image)
    const shown = artifacts.present(owner, { path, title: `任务完成画面.${extension}` }, context)
    // The artifact has a copy, and a routine takes such a picture at every run.
    const { artifact, version } = await shown.finally(() => rm(path, { force: true }))
    return { status: 'saved', artifactId: artifact.id, run: lease.runId, source, sha256: version.sha256 }
  } catch (error) {
    return { status: 'unavailable', reason: messageOf(error) }
  }
}

async function smaller(image: DesktopImage): Promise<DesktopImage> {
  const jpeg = await smallerPicture(Buffer.from(image.data, 'base64'))
  return jpeg ? { ...image, data: jpeg.toString('base64'), mimeType: 'image/jpeg' } : image
}

function lastPicture(lease: Lease): Promise<Picture> {
  const [page, window] = [lease.pageFor(), lease.windowFor()]
  if (page) return pictureOfTab(lease, page)
  if (window) return pictureOfWindow(lease, window)
  throw new Error('原任务页或窗口不可用，未截图')
}

async function pictureOfTab(lease: Lease, page: PageSnapshot): Promise<Picture> {
  const progress = lease.progress()
  const lookedInto = progress.findLast(({ body, observedText }) => body !== undefined || observedText !== undefined)
  const tabId = tabNumber(lookedInto?.tabId ?? page.tabId)
  if (!Number.isInteger(tabId)) throw new Error('任务页缺少标签页标识，未截图')

  const result = await lease.call('browser_call', { command: { type: 'tab_screenshot', tab_id: tabId } })
  if (result.isError) throw new Error(plainText(result).trim())
  const { data: shot } = tabScreenshot.safeParse(parseJson(plainText(result)))
  if (!shot) throw new Error('任务页没有返回 PNG 截图')

  const url = progress.findLast((entry) => entry.url && tabNumber(entry.tabId) === tabId)?.url ?? page.url
  return { image: { type: 'image', data: shot.data, mimeType: shot.mime_type }, source: { tabId, url } }
}

async function pictureOfWindow(lease: Lease, { pid, windowId }: WindowRef): Promise<Picture> {
  const result = await lease.call('computer_window', { pid, window_id: windowId })
  const [image] = imagesOf(result)
  if (result.isError || !image) throw new Error('原任务窗口未能返回截图')
  return { image, source: { pid, windowId } }
}

/** Tabs are named by numbers and by their digits. `Number` alone would make tab 0 of a `null`. */
function tabNumber(tabId: unknown): number {
  return typeof tabId === 'number' || (typeof tabId === 'string' && tabId.trim()) ? Number(tabId) : Number.NaN
}
