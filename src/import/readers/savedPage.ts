import { restoreMathInPlainText } from '@/content/copiedText'
import { copyAsTag } from '@/content/foreignHtml'
import { parseInertHtml } from '@/content/richTextHtml'

export const SAVED_PAGE_SOURCES = ['html', 'xiaomi', 'oppo', 'vivo', 'oneplus'] as const

const sourceKeywords: readonly (readonly [source: string, words: readonly string[]])[] = [
  ['xiaomi', ['mi note', '小米笔记', 'miui', 'xiaomi']],
  ['oppo', ['coloros', 'oppo', 'oplus']],
  ['vivo', ['vivo', 'funtouch', 'originos']],
  ['oneplus', ['oneplus', '一加', 'h2os', 'oxygenos']],
]

const articleSelectors = ['#js_content', '.rich_media_content']
const mainSelectors = ['main', '[role=main]']

/** In characters, with the heading. */
const maxSummaryLength = 250

const removedSelector =
  'script,style,noscript,iframe,frame,button,input:not([type=checkbox]),textarea,select,option,canvas,template,meta,link'

const lazySourceAttributes = ['data-src', 'data-original', 'data-lazy-src', 'data-actualsrc']
const visibleContent = 'img,video,audio,table,pre,blockquote'

/** Detects the service from which a page was saved, by its text. "html" if unknown. */
export function detectSavedPageSource(page: string): string {
  const text = page.toLowerCase()
  return sourceKeywords.find(([, words]) => words.some((word) => text.includes(word)))?.[0] ?? 'html'
}

export function titleFromHtml(page: string, fallback: string): string {
  const titles = [/<title\b[^>]*>([\s\S]*?)<\/title>/i, /<h[12]\b[^>]*>([\s\S]*?)<\/h[12]>/i]
  const textOf = (markup: string) => restoreMathInPlainText(parseInertHtml(markup).textContent ?? '', markup).trim()
  return titles.map((pattern) => textOf(pattern.exec(page)?.[1] ?? '')).find(Boolean) ?? fallback
}

/** Returns the note's content without the page around it or small forms. Parsed inertly, so scripts don't run. */
export function savedPageContent(page: string): string {
  const body = parseInertHtml(page)
  const findFirst = (selectors: readonly string[]) =>
    selectors.map((selector) => body.querySelector<HTMLElement>(selector)).find(Boolean)
  const content = findFirst(articleSelectors) ?? findArticles(body) ?? findFirst(mainSelectors)
  const container = content && (content.textContent?.trim() || content.querySelector(visibleContent)) ? content : body
  for (const element of container.querySelectorAll(removedSelector)) element.remove()
  for (const form of container.querySelectorAll('form'))
    if (form.textContent.length * 2 < container.textContent.length) form.remove()
  for (const image of container.querySelectorAll('img[src^="data:image/" i]')) {
    const url = lazySourceAttributes
      .map((name) => image.getAttribute(name)?.trim() ?? '')
      .find((value) => /^(?:https?:)?\/\//i.test(value))
    if (url) image.setAttribute('src', url.startsWith('//') ? `https:${url}` : url)
  }
  // Some pages use a `div` for each line: these become paragraphs.
  for (const block of container.querySelectorAll('div')) {
    if (!block.querySelector('div,p,ul,ol,table,pre,blockquote,h1,h2,h3,h4,h5,h6'))
      block.replaceWith(copyAsTag(block, 'p'))
  }
  // Pages show no line after the last line break of code.
  return container.innerHTML.trim().replace(/\n((?:<\/[a-z]+>)*<\/pre>)/gi, '$1')
}

/** The first article, or the element that contains it and similar ones beside it, such as the posts of a thread. */
function findArticles(body: HTMLElement): HTMLElement | null {
  const first = body.querySelector('article')
  if (!first) return null
  let item: HTMLElement = first
  // Each article may have an element around it.
  while (item !== body && item.parentElement && othersWithArticles(item).length === 0) item = item.parentElement
  const articles = othersWithArticles(item).map((other) => articleOf(other, item))
  return articles.some((article) => article && !isTeaser(article, first)) ? item.parentElement : first
}

const othersWithArticles = (item: Element) =>
  [...(item.parentElement?.children ?? [])].filter(
    (other) => other !== item && (other.matches('article') || other.querySelector('article')),
  )

/** The only article of `other`, an element beside `item`. null if it has several, or is another kind of element. */
function articleOf(other: Element, item: Element): Element | null {
  if (other.tagName !== item.tagName) return null
  if (other.matches('article')) return other
  const [article, ...rest] = other.querySelectorAll('article')
  return article && rest.every((inner) => article.contains(inner)) ? article : null
}

/** Whether the article only leads to another page. In lists of them, the first is one, too, and all belong together. */
function isTeaser(article: Element, first: Element): boolean {
  if (!article.textContent.trim()) return true
  const linkedHeading = linkedHeadingOf(article)
  // The heading of an answer in a thread may be a link, too: to its author.
  const isSummary = article.textContent.trim().length < maxSummaryLength
  return (
    (isSummary && linkedHeading !== undefined && linkedHeading !== linkedHeadingOf(first)) ||
    (consistsOfLinks(article) && !consistsOfLinks(first))
  )
}

/** The kind of the first heading, if it is a link. */
function linkedHeadingOf(article: Element): string | undefined {
  const heading = article.querySelector('h1,h2,h3,h4,h5,h6')
  return heading && (heading.closest('a') || consistsOfLinks(heading)) ? heading.tagName : undefined
}

function consistsOfLinks(element: Element): boolean {
  const length = (text: string) => text.replace(/\s+/g, '').length
  const links = [...element.querySelectorAll('a')].reduce((sum, link) => sum + length(link.textContent), 0)
  return links * 3 > length(element.textContent) * 2
}
