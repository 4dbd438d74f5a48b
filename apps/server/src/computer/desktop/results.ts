/** What the tool host answers, as text and as a model is given it. */
import { randomUUID } from 'node:crypto'
import type { ContentPart } from '#chat/messages/content.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { extensionOf, saveScreenshot } from './screenshots.ts'
import type { DesktopImage, DesktopToolResult } from './tool-host.ts'

/** One part after another, each picture as `forImage`. */
export function resultText({ content }: DesktopToolResult, forImage: string = zhCN.desktop.imageOmitted): string {
  return content.map((part) => (part.type === 'text' ? part.text : forImage)).join('\n')
}

/** The result's texts, for reading them back: nothing stands for a picture. */
export function plainText(result: DesktopToolResult): string {
  return resultText(result, '')
}

export function imagesOf({ content }: DesktopToolResult): DesktopImage[] {
  return content.filter((part) => part.type === 'image')
}

/**
 * Each picture is saved too, and followed by its path: that is how an agent can show it to the user. Never fails: the
 * step has been taken, and a failure would invite taking it again.
 */
export async function resultParts({ content }: DesktopToolResult, folder: string): Promise<ContentPart[]> {
  const parts = content.map(async (part): Promise<ContentPart[]> => {
    if (part.type === 'text') return [{ type: 'text', content: part.text }]
    const picture: ContentPart = { type: 'image', source: { type: 'data', value: part.data, mimeType: part.mimeType } }
    try {
      const path = await saveScreenshot(folder, `${randomUUID()}.${extensionOf(part)}`, part)
      return [picture, { type: 'text', content: zhCN.desktop.imageSaved(path) }]
    } catch (error) {
      backgroundFailure('save screenshot', error)
      return [picture]
    }
  })
  return (await Promise.all(parts)).flat()
}
