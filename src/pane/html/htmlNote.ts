import { sanitizeWithConfig } from '@/content/sanitize'
import { toWords } from '@/lib/splitAtSpaces'

/* Sanitizes untrusted HTML of saved web pages. Full pages are shown in a frame without scripts, clips in the pane. */

/** Characters that browsers ignore inside URLs. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these very characters
const ignoredChars = /[\u0000-\u0020]/g
const scriptUrl = /^(?:javascript|vbscript):/i

const fragmentProfile = {
  ALLOWED_TAGS: toWords(`
    h1 h2 h3 h4 h5 h6 p br hr strong b em i u s del ins mark sub sup small abbr time code kbd samp var div span section
    article aside header footer nav main figure figcaption details summary blockquote pre address ul ol li dl dt dd table
    thead tbody tfoot tr th td caption colgroup col img picture source video audio a style
  `),
  ALLOWED_ATTR: toWords(`
    href src alt title width height class id style target rel colspan rowspan scope headers controls autoplay loop muted
    poster preload datetime open loading decoding
  `),
  ALLOW_DATA_ATTR: true,
  // Otherwise styles at the very start are lost.
  FORCE_BODY: true,
}

const urlAttributes = toWords('href xlink:href src action formaction data poster background ping')

export function isFullHtmlDocument(content: string): boolean {
  const head = content
    .trimStart()
    .replace(/^(?:<!--[\s\S]*?-->\s*)+/, '')
    .slice(0, 30)
    .toLowerCase()
  return head.startsWith('<!doctype') || head.startsWith('<html')
}

export function rewriteHtmlImageSources(html: string, resolveUrl: (source: string) => string, isPage: boolean): string {
  if (!html) return ''
  // Without a body tag, styles at the start of a clip would be parsed into the head and lost.
  const page = parse(isPage ? html : `<body>${html}`)
  for (const image of page.querySelectorAll('img[src]')) {
    const source = image.getAttribute('src')
    if (source) image.setAttribute('src', resolveUrl(source))
  }
  return isPage ? serialize(page) : page.body.innerHTML
}

function serialize({ doctype, documentElement }: Document): string {
  return (doctype ? `<!DOCTYPE ${doctype.name}>` : '') + documentElement.outerHTML
}

const parse = (html: string) => new DOMParser().parseFromString(html, 'text/html')

export const sanitizeHtmlNoteFragment = (html: string) => sanitizeWithConfig(html, fragmentProfile)

/**
 * Prepares a full page for a frame without scripts. Links open in new windows, where the sandbox doesn't apply, so URLs
 * that would run scripts with the user's session are removed.
 */
export function prepareHtmlFrameDocument(html: string): string {
  const page = parse(html)
  removeUnsafeElements(page, page.querySelector('base')?.getAttribute('href') ?? '')
  return serialize(page)
}

function removeUnsafeElements(root: Document | DocumentFragment, base: string): void {
  for (const element of root.querySelectorAll('script, meta[http-equiv], animate, set')) {
    const changesNoLink = !/href/i.test(element.getAttribute('attributeName') ?? '')
    const isHarmless =
      element.localName === 'meta'
        ? /^(?:content-type|content-language)$/i.test(element.getAttribute('http-equiv') ?? '')
        : element.localName !== 'script' && changesNoLink
    if (!isHarmless) element.remove()
  }
  for (const element of root.querySelectorAll('*')) {
    for (const { name, value } of [...element.attributes]) {
      const isScript = urlAttributes.includes(name.toLowerCase()) && scriptUrl.test(value.replace(ignoredChars, ''))
      if (isScript || name.toLowerCase().startsWith('on')) element.removeAttribute(name)
    }
    if (element instanceof HTMLTemplateElement) removeUnsafeElements(element.content, base)
    else if (element.localName === 'base') element.removeAttribute('target')
    else if (element.localName === 'a' || element.localName === 'area') cleanLink(element, base)
    else if (/^(?:iframe|frame|object|embed)$/.test(element.localName)) cleanFrame(element, base)
  }
}

/** Links either scroll within the page or open a new window. */
function cleanLink(link: Element, base: string): void {
  const name = link.hasAttribute('href') ? 'href' : 'xlink:href'
  const url = link.getAttribute(name)?.trim()
  if (url === undefined) return
  if (url.startsWith('#')) {
    link.removeAttribute('target')
    link.setAttribute(name, `about:srcdoc${url}`)
    return
  }
  if (/^https?:/i.test(base) && URL.canParse(url, base)) link.setAttribute(name, new URL(url, base).href)
  link.setAttribute('target', '_blank')
  link.setAttribute('rel', 'noopener noreferrer')
}

/** Sanitizes an embedded page. Removes frames from our own server, which could load unsafe content again. */
function cleanFrame(frame: Element, base: string): void {
  const inner = frame.getAttribute('srcdoc')
  if (inner !== null) frame.setAttribute('srcdoc', prepareHtmlFrameDocument(inner))
  for (const name of ['src', 'data']) {
    const url = frame.getAttribute(name)
    if (url !== null && !isOtherOrigin(url, base)) frame.removeAttribute(name)
  }
}

function isOtherOrigin(url: string, base: string): boolean {
  try {
    const { protocol, origin } = new URL(url, new URL(base, location.href))
    return /^https?:$/.test(protocol) && origin !== location.origin
  } catch {
    return false
  }
}
