/** Links are free text that others open: only these lead anywhere, the rest is shown as text. */
export function openableLink(link: string | undefined): string | null {
  const whole = completeLink(link ?? '')
  if (!URL.canParse(whole)) return null
  return ['http:', 'https:', 'mailto:'].includes(new URL(whole).protocol) ? whole : null
}

/** "example.com/plans" is an address of the web; "see page 5" is none, and "localhost:3000" has no scheme but a port. */
export function completeLink(link: string): string {
  const text = link.trim()
  const isHost = /^(?:localhost|[^\s/:@]+\.[^\s/:@.]{2,})(?::\d+)?(?:[/?#]\S*)?$/i.test(text)
  return isHost ? `https://${text}` : text
}

/** The question begins with "https://": nothing more was typed. */
export const isLinkTyped = (link: string) => !/^\s*(https?:\/\/)?\s*$/i.test(link)
