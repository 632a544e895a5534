const frontMatter = /^---([ \t]*\r?\n(?:[^\n]*\n)+?)---(?=[ \t]*(?:\r?\n|$))/
const comment = /^[ \t]*#/
const plainKey = /^[\w-]+[ \t]*:/
/**
 * Keys in any language, of several words or in quotation marks, with the colon of any language. Words like these may begin a
 * text, too.
 */
const anyKey = /^(?:[^\s#:>*+`|[{-][^:]{0,60}:(?:[ \t]|$)|[\p{L}\p{N}_][\p{L}\p{N}_ ()/-]{0,20}：)/u
const otherLine = /^(?:[ \t]+\S|[ \t]*#|-[ \t]|[\]}])/
/** What notes leave with. */
const ownKey = /^(?:title|(?:source)?contentFormat|created|updated)[ \t]*:/i

/** What other programs write above a text shows as code: Markdown alone takes it for a heading. The length stays. */
export const frontMatterAsCode = (markdown: string) =>
  markdown.replace(frontMatter, (whole, settings: string) => (isHead(settings) ? `\`\`\`${settings}\`\`\`` : whole))

/** Names that code in rich text, so that it comes back as what it was. Other readers take it for a language they don't know. */
export const frontMatterLanguage = 'frontmatter'

/** undefined: nobody would read these lines as settings. */
export function codeToFrontMatter(code: string): string | undefined {
  const written = `---\n${code}\n---`
  return frontMatterAsCode(written) === written ? undefined : written
}

function isHead(settings: string): boolean {
  const lines = settings.split(/\r?\n/).slice(1, -1)
  const first = lines.find((line) => !comment.test(line)) ?? ''
  if (plainKey.test(lines[0] ?? '')) return true
  return anyKey.test(first) && lines.every((line) => anyKey.test(line) || otherLine.test(line))
}

export const isFrontMatterKeyLine = (line: string): boolean => plainKey.test(line) || anyKey.test(line)

export const isFrontMatterLine = (line: string): boolean =>
  !line.trim() || isFrontMatterKeyLine(line) || otherLine.test(line)

/**
 * A text without the settings that it left with. Those that other programs have added since, such as tags, are its reader's, and
 * stay above it.
 */
export function stripOwnFrontMatterKeys(settings: string, body: string): string {
  const others = settings.split(/\r?\n/).filter((line) => line.trim() && !ownKey.test(line))
  return others.length > 0 ? `---\n${others.join('\n')}\n---\n${body}` : body
}
