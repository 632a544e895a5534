/** Whether a link may be stored and opened: web, mail, phone and note addresses, and places of this site. */
export function isAllowedLinkHref(href: unknown): href is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters hide schemes from readers
  if (typeof href !== 'string' || href.length > 2048 || /[\x00-\x1f\x7f]/.test(href)) return false
  return /^(?:(?:https?|mailto|tel|sms|note):|#|\/|\.\.?\/)/i.test(href.trim())
}
