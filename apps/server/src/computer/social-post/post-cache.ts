const FRESH_MS = 5 * 60_000
const MAX_POSTS = 200

/**
 * `read`, remembered by URL, for a few minutes unless told otherwise. Callers share one reading, also while it is
 * pending, so none may change the post. A reading that fails is forgotten.
 */
export function cachedPosts<Post>(
  read: (url: string) => Promise<Post>,
  freshMs = FRESH_MS,
): (url: string) => Promise<Post> {
  const entries = new Map<string, { at: number; post: Promise<Post> }>()

  return (url) => {
    const known = entries.get(url)
    if (known && Date.now() - known.at <= freshMs) return known.post

    const entry = { at: Date.now(), post: read(url) }
    // Setting a key again would leave it in its old place, next to be dropped.
    entries.delete(url)
    entries.set(url, entry)
    const [oldest] = entries.keys()
    if (oldest !== undefined && entries.size > MAX_POSTS) entries.delete(oldest)

    entry.post.catch(() => {
      if (entries.get(url) === entry) entries.delete(url)
    })
    return entry.post
  }
}
