/**
 * Turns a code block's language name, in any case, into its display label. Unknown names come back
 * in lower case.
 */
const languageLabels: Record<string, string> = {
  plaintext: 'text',
  text: 'text',
  maxscript: 'MAXScript',
  ms: 'MAXScript',
  mcr: 'MAXScript',
}

export function normalizeCodeLanguage(language: string | null | undefined): string {
  const name = (language ?? '').toLowerCase()
  if (!name) return 'auto'
  // Only own properties count, so a language called 'constructor' doesn't return an inherited
  // function.
  return Object.hasOwn(languageLabels, name) ? (languageLabels[name] as string) : name
}
