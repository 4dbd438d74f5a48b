/*
 * Maps one detail record to the shared card shape through path readers that turn a missing member
 * into an empty text, so an incomplete record gives a sparser card and no exception.
 */
import { SITES } from '@assistant/domain/sites'
import { at, isoTime, type Social, seconds, textAt } from './site-data.ts'

/** A video of Douyin, from the answer of its detail API. */
export function douyinSocial(aweme: unknown): Social | undefined {
  const author = textAt(aweme, 'author.nickname')
  // Without an author the record counts as no post, and the search goes on to an older response.
  if (!author) return undefined
  // The id goes into a query string, so one such as `v-1&x=y` leaves the video empty.
  const playId = textAt(aweme, 'video.play_addr.uri')
  return {
    platform: '抖音',
    text: textAt(aweme, 'desc'),
    author,
    avatar: textAt(aweme, 'author.avatar_thumb.url_list.0'),
    publishedAt: isoTime(Number(at(aweme, 'create_time')) * 1000),
    images: [],
    poster: textAt(aweme, 'video.cover.url_list.0', 'video.origin_cover.url_list.0'),
    video: /^\w+$/.test(playId) ? `https://${SITES.douyin.www}/aweme/v1/play/?video_id=${playId}` : '',
    duration: seconds(at(aweme, 'video.duration')),
    stats: {
      likes: textAt(aweme, 'statistics.digg_count'),
      comments: textAt(aweme, 'statistics.comment_count'),
      collects: textAt(aweme, 'statistics.collect_count'),
      shares: textAt(aweme, 'statistics.share_count'),
    },
  }
}
