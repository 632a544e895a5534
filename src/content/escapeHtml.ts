const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Text as HTML text, or as a quoted attribute's value. */
export const escapeHtmlText = (text: string) => text.replace(/[&<>"']/g, (character) => entities[character] as string)

/** As stored notes have it: with apostrophes left alone. */
export function escapeHtmlAttribute(value: unknown): string {
  return String(value)
    .replaceAll('&', '&amp;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
}
