/** Returns the address of a link if it is safe to open. Other links are shown as text. */
export function openableLink(link: string | undefined): string | null {
  const url = completeLink(link ?? '')
  if (!URL.canParse(url)) return null
  return ['http:', 'https:', 'mailto:'].includes(new URL(url).protocol) ? url : null
}

/** Adds "https://" to addresses such as "example.com/plans" and "localhost:3000", but not to other text. */
export function completeLink(link: string): string {
  const text = link.trim()
  const isHost = /^(?:localhost|[^\s/:@]+\.[^\s/:@.]{2,})(?::\d+)?(?:[/?#]\S*)?$/i.test(text)
  return isHost ? `https://${text}` : text
}

/** Whether more than the prefilled "https://" was typed. */
export const isLinkTyped = (link: string) => !/^\s*(https?:\/\/)?\s*$/i.test(link)
