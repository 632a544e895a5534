/* Guesses whether pasted plain text is code, Markdown or prose. */

const cjk = /[\u4e00-\u9fff\u3400-\u4dbf\uf900-\ufaff]/g
/** `==highlight==` in Markdown, which must not count as a comparison in code. */
const highlight = /(?<!\S)==(?=\S)[^=]*[^\s=]==/g

const codePatterns = [
  // Indented, but no list item: mails indent these, too.
  /^(?:\s\s|\t)(?!\s*(?:[•·◦▪*–-]|\(?\w{1,2}[.)])\s).*\S/,
  // "b) the seller delivers;" is a clause, no code.
  /^(?!\s*(?:[•·◦▪*–-]|\(?\w{1,3}[.)])\s[^=({<;]*;\s*$).*[;{}]\s*$/,
  /[=!<>]=|[=-]>/,
  // A function call or signature. Prose has a space before brackets.
  /\w\([^()]*\)\s*[;{]?\s*$/,
]

/** The length is limited to avoid quadratic run time in texts with many opening brackets. */
const linkOrImage = /(?:!\[[^[\]]*\]|(?<!!)\[[^[\]]+\])\(\S{1,2000}?(?:\s+"[^"]{0,2000}")?\)/

const markdownPatterns: [pattern: RegExp, points: number][] = [
  [/^#{1,6}\s+\S|^(?:`{3,}|~{3,})|^\|.*\|$/, 2],
  [/^\|[\s:]*-{2,}[\s:]*\||^\[\^[^\]\s]+\]:\s/, 3],
  [/^(?!(?:-{3,}|\*{3,}|_{3,})$)[-*+]\s+(?!\[[ xX]\])|^\d+\.\s|^>\s|\*\*.+?\*\*/, 1],
  [/`[^`]+`/, 0.5],
  [/\[[^[\]]+\]\([^)]{1,2000}\)/, 1],
  [/^[-*]\s+\[[ xX]\]\s/, 2],
  [/^(?:-{3}|\*{3}|_{3})$/, 1],
]

export function looksLikeCode(text: string): boolean {
  const characters = text.replace(/\s/g, '').length
  if (characters === 0 || (text.match(cjk)?.length ?? 0) / characters > 0.2) return false
  const lines = text.replace(highlight, '').split('\n')
  const points = lines.map((line) => codePatterns.filter((pattern) => pattern.test(line)).length)
  return points.reduce((sum, count) => sum + count, 0) >= 0.3 * lines.length
}

/** true if the text has sentences and no lines that look like code. */
export function looksLikeProse(text: string): boolean {
  const hasCode = text.split('\n').some((line) => codePatterns.some((pattern) => pattern.test(line)))
  return !hasCode && /(?:\p{L}+[ ,]+){3}\p{L}|[\u4e00-\u9fff]{4}/u.test(text)
}

export function looksLikeMarkdown(text: string): boolean {
  if (linkOrImage.test(text)) return true
  let points = 0
  for (const line of text.split('\n')) {
    const trimmed = line.trim()
    points += markdownPatterns.find(([pattern]) => pattern.test(trimmed))?.[1] ?? 0
  }
  return points >= 3
}
