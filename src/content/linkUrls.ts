/** Whether a link may be stored and opened: web, mail, phone and note URLs, and paths of this site. */
export function isAllowedLinkHref(href: unknown): href is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters hide schemes from readers
  if (typeof href !== 'string' || href.length > 2048 || /[\x00-\x1f\x7f]/.test(href)) return false
  return /^(?:(?:https?|mailto|tel|sms|note):|#|\/|\.\.?\/)/i.test(href.trim())
}

/** Chinese text has no blank after a URL. Browsers encode these characters if they are a part of it. */
const chinesePunctuation = '。，、；：！？…（）「」『』《》【】“”'
const firstPunctuation = new RegExp(`[${chinesePunctuation}]`)
const urlPattern = new RegExp(`((?:https?://|www\\.)[^${chinesePunctuation}]+)`, 'i')

/** Returns the end of a URL that is followed by Chinese punctuation. */
export function findUrlEnd(text: string): number {
  const end = text.search(firstPunctuation)
  return end === -1 ? text.length : end
}

/** Some Markdown parsers don't link hosts without a dot, international domain names and URLs with a password. */
export const isPortableUrl = (text: string) =>
  /^(?:https?:\/\/|www\.)(?:[\w-]+\.)*[A-Za-z\d-]+\.[A-Za-z\d-]+(?::\d+)?(?:[/?#]|$)/.test(text)

/** Returns trailing `_` and `*` that belong to a URL, or '' if they may close an emphasis. */
export function trailingUrlCharacters(before: string, textAfter: string): string {
  const trailing = /^[_*]+(?=\s|$)/.exec(textAfter)?.[0] ?? ''
  return [...trailing].some((character) => before.includes(character)) ? '' : trailing
}

/** Splits text at its URLs. Every second part is a URL. */
export const splitAtUrls = (text: string): string[] => text.split(urlPattern)

/**
 * The `rel` of a link with a target. Without `noopener`, the opened page could replace this one, for example with a
 * false sign-in page. Note links stay inside the program.
 */
export function safeLinkRel(href: unknown, rel: unknown): string {
  const relValues = String(rel ?? '')
    .split(/\s+/)
    .filter((name) => name && name.toLowerCase() !== 'opener')
  if (/^note:/i.test(String(href))) return relValues.join(' ')
  return [...new Set([...relValues, 'noopener', 'noreferrer'])].join(' ')
}
