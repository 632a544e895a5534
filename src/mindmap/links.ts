/** Links are free text that others open: only these lead anywhere, the rest is shown as text. */
export function openableLink(link: string | undefined): string | null {
  if (!link || !URL.canParse(link)) return null
  return ['http:', 'https:', 'mailto:'].includes(new URL(link).protocol) ? link : null
}

/** The question begins with "https://": nothing more was typed. */
export function isLinkTyped(link: string): boolean {
  return !/^\s*(https?:\/\/)?\s*$/i.test(link)
}
