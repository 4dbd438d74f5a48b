/** A post of X, from the answers of its GraphQL API. */
import { asText, at, isoTime, listAt, type Social, seconds, textAt } from './site-data.ts'

/**
 * All three are required because `completed` spreads them over the markup's post, where they have
 * to replace its video, cover and duration together.
 */
export type PostVideo = Required<Pick<Social, 'video' | 'poster' | 'duration'>>

/**
 * Bounds the recursion of `findPost`; anything nested deeper counts as not found.
 */
const MAX_DEPTH = 40
/**
 * The keys are also the words of the summary, in this order, as in `0 replies, 9 views`.
 */
const COUNTS = {
  replies: 'legacy.reply_count',
  reposts: 'legacy.retweet_count',
  likes: 'legacy.favorite_count',
  bookmarks: 'legacy.bookmark_count',
  views: 'views.count',
}

/** The post with that id, wherever it lies in an answer. */
export function findPost(value: unknown, id: string, depth = 0): unknown {
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return undefined
  const named = at(value, 'rest_id') === id || at(value, 'id_str') === id
  // The id alone isn't enough: an object that only refers to the post has no content, so the
  // search goes on inside it.
  if (named && (at(value, 'legacy') || at(value, 'extended_entities'))) return value
  for (const member of Object.values(value)) {
    const post = findPost(member, id, depth + 1)
    if (post) return post
  }
  return undefined
}

export function xSocial(post: unknown): Social | undefined {
  const own = contentOf(post)
  if (!own) return undefined
  const label = at(userOf(post), 'affiliates_highlighted_label.label')
  const quoted = contentOf(unwrapped(at(post, 'quoted_status_result.result')))
  // A count of 0 reads as the text `0` and stays, while a missing one reads as empty and is
  // dropped.
  const counts = Object.entries(COUNTS).filter(([, path]) => textAt(post, path))
  return {
    platform: 'X',
    ...own,
    affiliate: textAt(label, 'badge.url'),
    affiliateName: URL.parse(textAt(label, 'url.url'))?.pathname.split('/')[1] || textAt(label, 'description'),
    ...(quoted && { quoted }),
    ...(xVideo(post) ?? { poster: '', video: '', duration: '' }),
    stats: {
      summary: counts.map(([name, path]) => `${textAt(post, path)} ${name}`).join(', '),
      viewsText: textAt(post, COUNTS.views),
    },
  }
}

/** The best MP4 of the post's video. Of several videos, the one whose cover the page shows. */
export function xVideo(post: unknown, poster = ''): PostVideo | undefined {
  // A cover at `/ext_tw_video_thumb/8/a.jpg` asks for the video with id 8. Any other address, or
  // none, leaves the choice to the first video.
  const wanted = /\/(?:amplify_video_thumb|ext_tw_video_thumb)\/(\d+)\//.exec(URL.parse(poster)?.pathname ?? '')?.[1]
  // `findPost` also accepts an object with its media at the top level, without `legacy`.
  const media = listAt(post, `${at(post, 'legacy.extended_entities.media') ? 'legacy.' : ''}extended_entities.media`)
  const item = media.find((it) => at(it, 'video_info') && (!wanted || at(it, 'id_str') === wanted))
  const bitrate = (variant: unknown) => Number(at(variant, 'bitrate')) || 0
  const [best] = listAt(item, 'video_info.variants')
    .filter((variant) => {
      const path = URL.parse(textAt(variant, 'url'))?.pathname ?? ''
      // The file's path must contain the item's own id, so video 7 accepts `/7/3.mp4` and no file
      // of another video.
      const isOwn = path.includes(`/${textAt(item, 'id_str')}/`)
      return at(variant, 'content_type') === 'video/mp4' && isOwn && path.endsWith('.mp4')
    })
    .sort((a, b) => bitrate(b) - bitrate(a))
  if (!best) return undefined
  const duration = seconds(at(item, 'video_info.duration_millis'))
  return { video: textAt(best, 'url'), poster: textAt(item, 'media_url_https'), duration }
}

/** What a post and a quoted post both have. */
function contentOf(post: unknown): Social['quoted'] {
  const user = userOf(post)
  const name = textAt(user, 'core.name', 'legacy.name')
  const handle = textAt(user, 'core.screen_name', 'legacy.screen_name')
  // A post without a name and a handle gives no card, though `xVideo` may still find its video.
  if (!at(post, 'legacy') || !(name || handle)) return undefined
  const photos = listAt(post, 'legacy.extended_entities.media').filter((item) => at(item, 'type') === 'photo')
  return {
    author: handle ? `${name}@${handle}` : name,
    avatar: textAt(user, 'avatar.image_url', 'legacy.profile_image_url_https'),
    verified: ['is_blue_verified', 'verification.verified', 'legacy.verified'].some((path) => at(user, path) === true),
    text: wordsOf(post),
    publishedAt: isoTime(Date.parse(textAt(post, 'legacy.created_at'))),
    images: photos.map((photo) => textAt(photo, 'media_url_https')).filter(Boolean),
  }
}

/** The post's words as the page shows them: links by their visible form, and none to the post's own pictures. */
function wordsOf(post: unknown): string {
  const note = at(post, 'note_tweet.note_tweet_results.result')
  const long = at(note, 'text')
  // Without a range both are undefined, and `slice` then keeps the whole text.
  const [start, end] = listAt(post, 'legacy.display_text_range').map(Number)
  // The range counts code points, so the text is spread into characters first; slicing the string
  // itself would be off by one after each emoji. A long text is taken whole, as the range belongs
  // to the short one.
  let text =
    typeof long === 'string'
      ? unescaped(long)
      : [...unescaped(String(at(post, 'legacy.full_text') ?? ''))].slice(start, end).join('')

  const links = at(note, 'entity_set.urls') ? listAt(note, 'entity_set.urls') : listAt(post, 'legacy.entities.urls')
  for (const link of links) {
    const [url, shown] = [textAt(link, 'url'), textAt(link, 'display_url')]
    // The replacement is a function because a plain string would have `$&` in it expanded to the
    // matched link.
    if (url && shown) text = text.replaceAll(url, () => shown)
  }
  for (const item of listAt(post, 'legacy.extended_entities.media')) text = text.replaceAll(textAt(item, 'url'), '')
  return asText(text)
}

function userOf(post: unknown): unknown {
  return unwrapped(at(post, 'core.user_results.result'))
}

function unwrapped(value: unknown): unknown {
  // A post may be wrapped in a `tweet` member. A value with neither member is returned as it is,
  // which also suits users that have only `core`.
  return at(value, 'legacy') ? value : (at(value, 'tweet') ?? value)
}

function unescaped(text: string): string {
  // The ampersand comes last, so `&amp;lt;` ends as `&lt;` and isn't unescaped twice into `<`.
  return text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')
}
