/** What a post card says of its media. */
export interface PostWithMedia {
  kind: 'post'
  url: string
  author: { avatar?: string; affiliate?: { avatar: string } }
  images: string[]
  /** With a `kind`, `url` is a page (a player or the post itself), not a file. */
  video?: { kind?: string; url: string; poster: string }
}

/** A copy of the post whose media load through this server, by paths that `sign` turns into links. */
export function withMediaLinks(post: PostWithMedia, sign: (path: string) => string): PostWithMedia {
  const referer = `${new URL(post.url).origin}/`
  const link = (url: string) =>
    sign(`/api/social-post/media/${Buffer.from(JSON.stringify({ url, referer })).toString('base64url')}`)

  const copy = structuredClone(post)
  const { author, video } = copy
  if (author.avatar) author.avatar = link(author.avatar)
  if (author.affiliate) author.affiliate.avatar = link(author.affiliate.avatar)
  copy.images = copy.images.map(link)
  if (video?.poster) video.poster = link(video.poster)
  if (video && !video.kind) video.url = link(video.url)
  return copy
}
