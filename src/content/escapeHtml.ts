const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** For text and quoted attribute values. */
export const escapeHtmlText = (text: string) => text.replace(/[&<>"']/g, (character) => entities[character] as string)

/** The variant that stored notes contain: apostrophes stay. */
export function escapeHtmlAttribute(value: unknown): string {
  return String(value)
    .replaceAll('&', '&amp;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
}
