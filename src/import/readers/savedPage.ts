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

const contentSelectors = ['#js_content', '.rich_media_content', 'article', 'main', '[role=main]']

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
  const content = contentSelectors.map((selector) => body.querySelector<HTMLElement>(selector)).find(Boolean)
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
  return container.innerHTML.trim()
}
