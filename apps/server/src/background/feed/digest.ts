/** One run of the digest: think of queries, search, and write up the articles that the owner hasn't been shown yet. */
import { z } from 'zod'
import type { SearchInput } from '#chat/engine/conversation/tools/web.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import type { SearchSource } from '#computer/search/result.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AskServices, ask, known, replyList, replyText } from './ask.ts'
import { readFeed, writeFeed } from './state.ts'

/** The record kind. */
export const DIGEST: Kind<DigestPost> = 'digest'

export interface DigestPost {
  /** Made from the URL, so that an article is posted once. */
  id: string
  title: string
  body: string
  url: string
  /** The site's name. */
  source: string
  image?: string
  publishedAt?: string
  status: 'new' | 'dismissed'
  createdAt: string
}

export interface DigestServices extends AskServices {
  store: Pick<Store, 'get' | 'insertIfAbsent' | 'compareAndSwap'>
  search(input: SearchInput, model: ResolvedModel): Promise<{ results: readonly SearchSource[] }>
  coverImage(url: string): Promise<string | undefined>
}

const MAX_TOPICS_LENGTH = 600
const MAX_ARTICLE_TEXT = 1500
const texts = zhCN.feed.digest

const queriesReply = z.object({ topics: replyText(MAX_TOPICS_LENGTH).catch(''), queries: replyList(replyText(100), 5) })
const postsReply = z.object({
  posts: replyList(z.object({ title: replyText(120), body: replyText(600), url: z.url() }), 5),
})

interface Plan extends z.infer<typeof queriesReply> {
  /** All that the model was told. */
  prompt: string
}

/**
 * By owner, what the last digest that came to no result had looked for. Without a search service one fails all day long,
 * and would ask the model every hour for nothing.
 */
export type FailedSearches = Map<string, Plan>

/** Posts that were stored before a failure stay. */
export async function runDigest(services: DigestServices, owner: string, failed: FailedSearches): Promise<void> {
  const { store, models, search } = services
  const searchModel = await models.resolve(owner, 'search')
  const { topics: current, topicsGuessed } = await readFeed(store, owner)
  // An earlier guess would pass for the user's own words, for good.
  const given = topicsGuessed ? '' : current
  const plan = await planFor(services, owner, given, failed.get(owner))
  const { topics, queries } = plan
  failed.set(owner, plan)
  if (!given) {
    const guess = { topics, topicsGuessed: topics !== '' }
    // Unless the user has set some meanwhile.
    await writeFeed(store, owner, guess, { topics: current, topicsGuessed })
  }
  if (queries.length === 0) throw new Error(texts.nothingToSearch)

  const objective = topics || given || queries.join('、')
  const { results } = await search({ objective, search_queries: queries }, searchModel)
  failed.delete(owner)
  const fresh = await unposted(services, owner, results)
  if (fresh.length === 0) return

  const pages = fresh.map(({ url, title, publish_date: date, excerpts }) => {
    return { url, title, date, text: head(excerpts.join('\n'), MAX_ARTICLE_TEXT) }
  })
  const { posts } = await ask(services, owner, {
    kind: 'digest',
    system: texts.writeSystem,
    prompt: texts.writePrompt(given || topics, pages),
    reply: postsReply,
  })
  for (const post of posts) {
    const article = fresh.find(({ url }) => url === post.url)
    if (!article) continue
    await store.insertIfAbsent(owner, DIGEST, {
      id: sha256Hex(post.url),
      ...post,
      source: new URL(post.url).hostname.replace(/^www\./, ''),
      image: article.image,
      publishedAt: article.publish_date ?? undefined,
      status: 'new',
      createdAt: new Date().toISOString(),
    })
  }
}

/**
 * The `last` one serves again that day, for as long as the same is known of the user. Only what all agents may know goes
 * into it: a search service gets the queries, and other agents see the topics.
 */
async function planFor(services: DigestServices, owner: string, given: string, last: Plan | undefined): Promise<Plan> {
  const prompt = texts.queryPrompt(given, await known(services, owner), localDay(new Date()))
  if (last?.prompt === prompt) return last
  const reply = await ask(services, owner, { kind: 'digest', system: texts.querySystem, prompt, reply: queriesReply })
  return { ...reply, prompt }
}

/** The articles that have no post yet, with their covers. A post that lacks its cover gets it on the way. */
async function unposted({ store, coverImage }: DigestServices, owner: string, articles: readonly SearchSource[]) {
  const fresh: (SearchSource & { image?: string })[] = []
  for (const article of articles) {
    const post = await store.get(owner, DIGEST, sha256Hex(article.url))
    if (post?.image) continue
    const image = await coverImage(article.url).catch(() => undefined)
    if (!post) fresh.push({ ...article, image })
    else if (image) await store.insertIfAbsent(owner, DIGEST, { ...post, image })
  }
  return fresh
}
