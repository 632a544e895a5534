/** Whether a link may be stored and opened: web, mail, phone and note addresses, and places of this site. */
export function isAllowedLinkHref(href: unknown): href is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters hide schemes from readers
  if (typeof href !== 'string' || href.length > 2048 || /[\x00-\x1f\x7f]/.test(href)) return false
  return /^(?:(?:https?|mailto|tel|sms|note):|#|\/|\.\.?\/)/i.test(href.trim())
}

/** Chinese has no blank behind an address. Browsers hand these signs over encoded when they belong to one. */
const sentenceSigns = '。，、；：！？…（）「」『』《》【】“”'
const firstSign = new RegExp(`[${sentenceSigns}]`)
const withinSentence = new RegExp(`((?:https?://|www\\.)[^${sentenceSigns}]+)`, 'i')

/** Where an address within a sentence ends. */
export function endOfAddress(text: string): number {
  const end = text.search(firstSign)
  return end === -1 ? text.length : end
}

/**
 * Whether every reader of Markdown makes a link of this bare text. None does so for a server without a dot in its name, such
 * as `localhost`, for names in other scripts, and for names with a password before them.
 */
export const isPlainAddress = (text: string) =>
  /^(?:https?:\/\/|www\.)(?:[\w-]+\.)*[A-Za-z\d-]+\.[A-Za-z\d-]+(?::\d+)?(?:[/?#]|$)/.test(text)

/** The signs behind an address that are its own: no other before them makes them the end of an emphasis. */
export function lastSignsOfAddress(before: string, behind: string): string {
  const signs = /^[_*]+(?=\s|$)/.exec(behind)?.[0] ?? ''
  return [...signs].some((sign) => before.includes(sign)) ? '' : signs
}

/** A sentence without blanks: every other part is an address. */
export const splitAtAddresses = (text: string): string[] => text.split(withinSentence)

/**
 * The `rel` of a link with a target: what it opens could otherwise exchange this page for another, such as a false sign-in.
 * Links to notes stay within.
 */
export function safeLinkRel(href: unknown, rel: unknown): string {
  const kept = String(rel ?? '')
    .split(/\s+/)
    .filter((name) => name && name.toLowerCase() !== 'opener')
  if (/^note:/i.test(String(href))) return kept.join(' ')
  return [...new Set([...kept, 'noopener', 'noreferrer'])].join(' ')
}
