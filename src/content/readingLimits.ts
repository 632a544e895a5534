/* How far readers follow a Markdown text. What goes beyond nobody means, and it would keep a page or the server for minutes. */

/** Letters of code in one block. Longer code has no colours: they are an element for every word. */
export const maxHighlighted = 100_000

/** In one paragraph; the rest are text. Each may look for its partner among all others. */
export const maxMarks = 5000
export const inlineMarks: ReadonlySet<number> = new Set([...'*_~=[]'].map((mark) => mark.charCodeAt(0)))

/**
 * Lists and quotes within each other on one line, as deep as anybody reads them: what follows is text. A rule across the
 * page looks the same.
 */
export const excessiveNestingPattern =
  /^(?![ \t]*([-*])(?:[ \t]*\1)*[ \t]*$)(?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t]))){50}(?=[ \t]*(?:>|[-*+]|\d))/gm

/** The same for lists that go one level deeper with each line. Text in code may be as far to the right. */
export const excessiveIndentPattern = /^[ \t]{120}(?=[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t])/gm
