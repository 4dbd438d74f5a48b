/**
 * Reads what a link card or a post card needs. It only reads, and throws on no page: what is missing is empty.
 * @param {string} readAt
 * @param {{xPictures: string, xhsCdn: string}} hosts
 */
export default function captureWebCard(readAt, hosts) {
  /** @typedef {ParentNode | null | undefined} Root */

  const META_KEYS = [
    ...['og:title', 'og:description', 'og:image', 'og:site_name', 'og:type', 'og:video', 'description', 'author'],
    ...['article:published_time', 'product:price:amount', 'product:price:currency'],
    ...['twitter:title', 'twitter:description', 'twitter:image'],
  ]
  /** What translation extensions put into a page. Their words are no part of a post. */
  const INJECTED = `app-translate-content, app-translate-render, app-keyword-content, app-plain-keyword-content,
    app-translate-loading, app-translate-failed-retry, [class*=eusoft], [class*=eudic], [class*=immersive-translate],
    [class*=cyxy-trs], [data-immersive-translate-translation-element-mark]`

  /** @type {(node: Node | null | undefined) => string} */
  const textOf = (node) => {
    // Ends the recursion: a text node gives its words, while a comment, null or undefined gives an
    // empty string. Callers can therefore pass on a failed lookup unchecked.
    if (!(node instanceof Element)) return node instanceof Text ? node.data : ''
    if (node.matches(INJECTED)) return ''
    // Children are walked one by one only if something injected is among the descendants. A
    // paragraph with "Hello" and an injected "你好" gives "Hello"; without the injected part,
    // textContent gives the same at once. Neither way adds a line break for a br element.
    return node.querySelector(INJECTED) ? [...node.childNodes].map(textOf).join('') : node.textContent
  }
  /** @type {(root: Root, selector: string) => Element[]} */
  const all = (root, selector) => [...(root?.querySelectorAll(selector) ?? [])]
  /** @type {(root: Root, selector: string) => string} */
  const text = (root, selector) => textOf(root?.querySelector(selector))
  /** @type {(root: Root, selector: string, name: string) => string} */
  const attribute = (root, selector, name) => root?.querySelector(selector)?.getAttribute(name) ?? ''
  /** @param {Element[]} pictures */
  const sources = (pictures) => pictures.map((picture) => picture.getAttribute('src') ?? '').filter(Boolean)
  /** @param {string} key */
  const meta = (key) => attribute(document, `meta[property="${key}"], meta[name="${key}"]`, 'content')

  // A page can show several posts, so the one to read is found by the id in the address. Returns
  // undefined when there is none, which lets the next reader try.
  function xPost() {
    /** @param {string | null} path */
    const statusId = (path) => path?.split('/status/')[1]?.split(/[?/]/)[0]
    // "/alice/status/123/photo/1" gives "123". A path without "/status/" gives undefined.
    const id = statusId(location.pathname)
    // The first article with a link to the same id is taken, wherever it stands among the others.
    const post = all(document, 'article[data-testid=tweet]').find((article) =>
      all(article, 'a[href*="/status/"]').some((link) => statusId(link.getAttribute('href')) === id),
    )
    // The id is checked too: an address that ends in "/status/" gives an empty one, which could
    // equal that of a link just as empty.
    if (!id || !post) return undefined

    const NAME_ROW = '[data-testid=User-Name]'
    // A profile picture inside a link of the name row belongs to an affiliated account; the
    // author's own avatar is looked up separately, in byline.
    const BADGE = 'img[src*=profile_images]'
    const PICTURE = `img[src*="${hosts.xPictures}/media/"]`
    // A quoted post is a box that acts as a link and has a name row of its own; a link box without
    // one is passed over. `own` leaves out what lies inside the quote, so its text, pictures and
    // verified badge aren't taken for the outer post's. Without a quote, `own` keeps everything.
    const quote = all(post, '[role=link]').find((box) => box.querySelector(NAME_ROW))
    /** @param {string} selector */
    const own = (selector) => all(post, selector).filter((element) => !quote?.contains(element))
    /** @param {Element | null | undefined} link */
    const handleOf = (link) => link?.getAttribute('href')?.split('/')[1] ?? ''
    /** @param {Element} box */
    const byline = (box) => {
      // Serves both the post and its quote. It takes the first match in the box, so for the post
      // it relies on the author's header coming before the quote.
      const row = box.querySelector(NAME_ROW)
      // A link "Alice" to "/alice" gives "Alice@alice". Where the name row has no such link, the
      // row's whole text is the author.
      const link = row?.querySelector('a[href^="/"]')
      return {
        author: handleOf(link) ? `${textOf(link).trim()}@${handleOf(link)}` : textOf(row),
        avatar: attribute(box, '[data-testid*=UserAvatar] img', 'src'),
        publishedAt: attribute(box, 'time', 'datetime'),
      }
    }
    /** @param {string} selector */
    const label = (selector) => attribute(post, selector, 'aria-label')
    // Counts stay as the words of the page's labels, not numbers; whoever uses them has to parse
    // them. `quoted` is missing altogether, not empty, when nothing is quoted.
    return {
      platform: 'X',
      text: textOf(own('[data-testid=tweetText]')[0]),
      ...byline(post),
      verified: own(`${NAME_ROW} [data-testid=icon-verified]`).length > 0,
      affiliate: attribute(post.querySelector(NAME_ROW), `a[href^="/"] ${BADGE}`, 'src'),
      affiliateName: handleOf(all(post, `${NAME_ROW} a[href^="/"]`).find((link) => link.querySelector(BADGE))),
      images: sources(own(PICTURE)),
      ...(quote && {
        quoted: {
          ...byline(quote),
          verified: !!quote.querySelector('[data-testid=icon-verified]'),
          text: text(quote, '[data-testid=tweetText]'),
          images: sources(all(quote, PICTURE)),
        },
      }),
      poster:
        attribute(post, 'video', 'poster') ||
        attribute(post, '[data-testid=videoComponent] img, [data-testid=videoPlayer] img', 'src'),
      video: attribute(post, 'video', 'src'),
      stats: {
        likes: label('[data-testid=like], [data-testid=unlike]'),
        comments: label('[data-testid=reply]'),
        shares: label('[data-testid=retweet], [data-testid=unretweet]'),
        viewsText: label('a[href$="/analytics"]') || text(post, 'a[href$="/analytics"]'),
        summary: label('[role=group][aria-label]'),
      },
    }
  }

  function bilibiliVideo() {
    // The heading alone decides whether this is a video page. Once it is there, anything else that
    // can't be found is just an empty string.
    const heading = document.querySelector('#viewbox_report h1')
    if (!heading) return undefined
    return {
      platform: 'B站',
      title: textOf(heading),
      text: text(document, '#v_desc .basic-desc-info'),
      author: text(document, '.up-info-container .up-name'),
      avatar: attribute(document, '.up-avatar img', 'src'),
      publishedAt: text(document, '.pubdate-ip-text'),
      duration: text(document, '.bpx-player-ctrl-time-duration'),
      poster: meta('og:image'),
      images: [],
      stats: {
        likes: text(document, '.video-like'),
        shares: text(document, '.video-share'),
        coins: text(document, '.video-coin'),
        collects: text(document, '.video-fav'),
        viewsText: text(document, '.view-text'),
        danmakuText: text(document, '.dm-text'),
      },
    }
  }

  // Class names are matched by their endings, whatever comes before. An ending counts for the
  // whole class attribute, so an element with a further class after it doesn't match; the verified
  // mark and the pictures are therefore searched for anywhere in the attribute.
  function weiboPost() {
    const box = document.querySelector('[class$=__container]')
    // `box` may be null here: the helpers then give an empty string, and the check below covers
    // both a missing box and a post without words.
    const words = text(box, '[class$=__htmlText]')
    if (!words) return undefined
    return {
      platform: '微博',
      text: words,
      author: text(box, '[class$=__name]'),
      avatar: attribute(box, '[class$=__avatar]', 'src'),
      publishedAt: text(box, '[class$=__meta] span'),
      verified: all(box, '[class*=__verified]').length > 0,
      images: sources(all(box, 'img[class*=__picImg]')),
    }
  }

  // Another layout of the same site, tried after weiboPost has found nothing. It reads the first
  // panel that is an article, and gives up if that has no text.
  function weiboFeedPost() {
    const box = document.querySelector('article[class*=woo-panel-main]')
    const words = text(box, '.wbpro-feed-ogText [class*=_wbtext_]')
    if (!words) return undefined
    // The footer's label holds the three counts in this order: "12,3,45" is 12 shares, 3 comments
    // and 45 likes. Without a footer, splitting the empty string gives one empty part, and the
    // defaults fill in the other two.
    const [shares = '', comments = '', likes = ''] = attribute(box, 'footer[aria-label]', 'aria-label').split(',')
    return {
      platform: '微博',
      text: words,
      author: text(box, '[class*=_nick_] [class*=_name_]'),
      avatar: attribute(box, '.woo-avatar-main img', 'src'),
      publishedAt: text(box, '[class*=_time_]'),
      verified: all(box, '.woo-avatar-icon [class*=woo-icon--v]').length > 0,
      images: [...new Set(sources(all(box, 'img[class*=_focusImg_], .picture img')))],
      stats: { shares, comments, likes },
    }
  }

  // Only the container is required. A note without a title or description still counts, with those
  // fields empty.
  function xiaohongshuNote() {
    const box = document.querySelector('#noteContainer')
    if (!box) return undefined
    // Decides whether `poster` and `duration` are filled in; for a note of pictures both stay
    // empty.
    const isVideo = meta('og:type').startsWith('video')
    /** @type {(control: string, key: string) => string} */
    const count = (control, key) => text(box, `.interact-container .${control}-wrapper .count`) || meta(`og:xhs:${key}`)
    // A count comes from the visible control first and from the page's meta tags if that is empty:
    // likes from ".like-wrapper .count", then from "og:xhs:note_like". Duplicate slides are left
    // out because a looping carousel clones slides, which would repeat pictures.
    return {
      platform: '小红书',
      title: text(box, '#detail-title'),
      text: text(box, '#detail-desc'),
      author: text(box, '.author-wrapper .username'),
      avatar: attribute(box, '.author-wrapper img', 'src'),
      publishedAt: text(box, '.date'),
      images: sources(all(box, '.swiper-slide:not(.swiper-slide-duplicate) img:not(.live-img)')),
      poster: isVideo ? attribute(document, `meta[property="og:image"][content*="${hosts.xhsCdn}"]`, 'content') : '',
      duration: isVideo ? meta('og:videotime') : '',
      stats: {
        likes: count('like', 'note_like'),
        collects: count('collect', 'note_collect'),
        comments: count('chat', 'note_comment'),
      },
    }
  }

  function douyinVideo() {
    // Text and date are looked up inside this box, the author, duration and counts in the whole
    // document. The author's name is the avatar's alt text, so without the picture both are empty.
    const info = document.querySelector('[data-e2e=detail-video-info]')
    if (!info) return undefined
    return {
      platform: '抖音',
      text: text(info, 'h1'),
      author: attribute(document, '[data-e2e=live-avatar] img', 'alt'),
      avatar: attribute(document, '[data-e2e=live-avatar] img', 'src'),
      publishedAt: text(info, '.AxYDNgtW'),
      duration: text(document, '.time-duration'),
      poster: meta('og:image'),
      images: [],
      video: attribute(document, 'video source[src*="/aweme/v1/play/"]', 'src'),
      stats: {
        likes: text(document, '[data-e2e=video-player-digg]'),
        comments: text(document, '[data-e2e=feed-comment-icon]'),
        collects: text(document, '[data-e2e=video-player-collect]'),
        shares: text(document, '[data-e2e=video-player-share]'),
      },
    }
  }

  // The markup decides, not the site's address. The first reader that returns an object wins and
  // the later ones don't run, so a new reader with loose selectors belongs after the stricter
  // ones.
  const social = xPost() ?? bilibiliVideo() ?? weiboPost() ?? weiboFeedPost() ?? xiaohongshuNote() ?? douyinVideo()
  // 'og:video' is set after the spread so that it replaces the plain value and can fall back to
  // the two longer keys. JSON-LD is passed on as raw text, at most 10 scripts of 100,000
  // characters each; a longer one is cut and may no longer parse. `social` is left out when no
  // reader matched.
  return {
    url: document.URL,
    title: document.title,
    hasArticle: !!document.querySelector('article'),
    meta: {
      ...Object.fromEntries(META_KEYS.map((key) => [key, meta(key)])),
      'og:video': meta('og:video') || meta('og:video:url') || meta('og:video:secure_url'),
    },
    jsonLd: all(document, 'script[type="application/ld+json"]')
      .slice(0, 10)
      .map((script) => script.textContent.slice(0, 100_000)),
    ...(social && { social }),
    readAt,
  }
}
