const frontMatter = /^---([ \t]*\r?\n(?:[^\n]*\n)+?)---(?=[ \t]*(?:\r?\n|$))/
const comment = /^[ \t]*#/
const plainKey = /^[\w-]+[ \t]*:/
/** Keys in any language, with several words or in quotation marks. Ordinary text may match, too. */
const anyKey = /^(?:[^\s#:>*+`|[{-][^:]{0,60}:(?:[ \t]|$)|[\p{L}\p{N}_][\p{L}\p{N}_ ()/-]{0,20}：)/u
const otherLine = /^(?:[ \t]+\S|[ \t]*#|-[ \t]|[\]}])/
/** Keys that exports of notes contain. */
const ownKey = /^(?:title|(?:source)?contentFormat|created|updated)[ \t]*:/i

/** Turns front matter into a code block of the same length. Markdown would read it as a heading. */
export const frontMatterAsCode = (markdown: string) =>
  markdown.replace(frontMatter, (match, content: string) =>
    isFrontMatterContent(content) ? `\`\`\`${content}\`\`\`` : match,
  )

/** Language of that code block in rich text, so that it can be converted back. Unknown to other programs. */
export const frontMatterLanguage = 'frontmatter'

/** Returns undefined if the code isn't valid front matter. */
export function codeToFrontMatter(code: string): string | undefined {
  const frontMatterText = `---\n${code}\n---`
  return frontMatterAsCode(frontMatterText) === frontMatterText ? undefined : frontMatterText
}

function isFrontMatterContent(content: string): boolean {
  const lines = content.split(/\r?\n/).slice(1, -1)
  const first = lines.find((line) => !comment.test(line)) ?? ''
  if (plainKey.test(lines[0] ?? '')) return true
  return anyKey.test(first) && lines.every((line) => anyKey.test(line) || otherLine.test(line))
}

export const isFrontMatterKeyLine = (line: string): boolean => plainKey.test(line) || anyKey.test(line)

export const isFrontMatterLine = (line: string): boolean =>
  !line.trim() || isFrontMatterKeyLine(line) || otherLine.test(line)

/** Removes the keys that exports add. Others, such as tags added by another program, stay above the text. */
export function stripOwnFrontMatterKeys(content: string, body: string): string {
  const others = content.split(/\r?\n/).filter((line) => line.trim() && !ownKey.test(line))
  return others.length > 0 ? `---\n${others.join('\n')}\n---\n${body}` : body
}
