const frontMatter = /^---([ \t]*\r?\n[\w-]+[ \t]*:(?:[^\r\n]*\r?\n)+?)---(?=[ \t]*(?:\r?\n|$))/

/** What other programs write above a text shows as code: Markdown alone takes it for a heading. The length stays. */
export const frontMatterAsCode = (markdown: string) => markdown.replace(frontMatter, '```$1```')
