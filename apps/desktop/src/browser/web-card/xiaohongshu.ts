/** A note of Xiaohongshu, from its feed API or from the state that its page is served with. */
import { overHttps } from '@assistant/domain/sites'
import { isRecord, parseJson } from '@assistant/server/core/util/json'
import { asText, at, isoTime, listAt, type Social, textAt } from './site-data.ts'

/** `note` is in the feed API's form, whose keys are in snake case. */
export function xhsSocial(note: unknown): Social | undefined {
  const author = textAt(note, 'user.nickname', 'user.nick_name')
  if (!author) return undefined
  const isVideo = at(note, 'type') === 'video'
  const pictures = listAt(note, 'image_list')
    .map((picture) => textAt(picture, 'url_default', 'url'))
    .filter(Boolean)
  const [time, place] = [isoTime(Number(at(note, 'time'))), textAt(note, 'ip_location')]
  return {
    platform: '小红书',
    title: textAt(note, 'title', 'display_title'),
    text: textAt(note, 'desc'),
    author,
    avatar: textAt(note, 'user.avatar'),
    publishedAt: time && place ? `${time} · ${place}` : time,
    images: isVideo ? [] : pictures,
    poster: (isVideo && pictures[0]) || '',
    video: isVideo ? smallestStream(note) : '',
    duration: isVideo && Number(at(note, 'video.capa.duration')) ? textAt(note, 'video.capa.duration') : '',
    stats: {
      likes: textAt(note, 'interact_info.liked_count'),
      collects: textAt(note, 'interact_info.collected_count'),
      comments: textAt(note, 'interact_info.comment_count'),
      shares: textAt(note, 'interact_info.share_count'),
    },
  }
}

/** `state` is a literal of the page's script. It is never run. */
export function noteInState(state: string, id: string): Social | undefined {
  const notes = at(parseJson(asJson(state.trim().replace(/;$/, ''))), 'note.noteDetailMap')
  const pair = Array.isArray(notes) ? notes.find((entry) => at(entry, '0') === id) : [id, at(notes, id)]
  return xhsSocial(snakeCased(at(pair, '1.note')))
}

function isMp4(url: string): boolean {
  return /^[^?#]*\.mp4($|[?#])/i.test(url)
}

function smallestStream(note: unknown): string {
  const encodings = at(note, 'video.media.stream')
  const streams = Object.values(isRecord(encodings) ? encodings : {})
    .flat()
    .filter((stream) => textAt(stream, 'master_url'))
    .map((stream) => {
      const master = textAt(stream, 'master_url')
      // An address with a query is signed, and expires.
      const backups = [at(stream, 'backup_urls')]
        .flat()
        .map(asText)
        .filter((url) => url && !url.includes('?'))
      const url = [...backups, master].find(isMp4) ?? backups[0] ?? master
      return { url: overHttps(url), size: Number(at(stream, 'size')) || Number.MAX_VALUE }
    })
    .sort((a, b) => a.size - b.size)
  return (streams.find(({ url }) => isMp4(url)) ?? streams[0])?.url ?? ''
}

/** A map becomes its list of pairs, a date its argument, and what JSON has no word for becomes null. */
function asJson(literal: string): string {
  const closers: string[] = []
  // A string without its end is taken whole, or every later quote would start the search anew.
  const tokens = /"[^"\\]*(?:\\.[^"\\]*)*"?|new (?:Map|Set|Date)\(|[()]|\b(?:undefined|NaN)\b|-?\bInfinity\b/gs
  return literal.replace(tokens, (token, offset: number) => {
    if (token.startsWith('"')) return token
    if (token === ')') return closers.pop() ?? token
    if (!token.endsWith('(')) return 'null'
    closers.push(token === '(' ? ')' : '')
    if (token === '(') return token
    return literal[offset + token.length] === ')' ? 'null' : ''
  })
}

function snakeCased(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(snakeCased)
  if (!isRecord(value)) return value
  const snake = (key: string) => key.replace(/[A-Z]/g, (capital) => `_${capital.toLowerCase()}`)
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [snake(key), snakeCased(member)]))
}
