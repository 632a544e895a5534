const frontMatter = /^---([ \t]*\r?\n(?:[^\n]*\n)+?)---(?=[ \t]*(?:\r?\n|$))/
const comment = /^[ \t]*#/
const plainKey = /^[\w-]+[ \t]*:/
/** Keys in any language, of several words or in quotation marks. Words like these may begin a text, too. */
const anyKey = /^[^\s#:>*+`|[{-][^:]{0,60}:(?:[ \t]|$)/
const otherLine = /^(?:[ \t]+\S|[ \t]*#|-[ \t]|[\]}])/

/** What other programs write above a text shows as code: Markdown alone takes it for a heading. The length stays. */
export const frontMatterAsCode = (markdown: string) =>
  markdown.replace(frontMatter, (whole, settings: string) => (isHead(settings) ? `\`\`\`${settings}\`\`\`` : whole))

function isHead(settings: string): boolean {
  const lines = settings.split(/\r?\n/).slice(1, -1)
  const first = lines.find((line) => !comment.test(line)) ?? ''
  if (plainKey.test(lines[0] ?? '')) return true
  return anyKey.test(first) && lines.every((line) => anyKey.test(line) || otherLine.test(line))
}
