/* Texts beyond these limits are no real notes, and would block the page or the server for minutes. */

/** Characters per code block. Longer code isn't highlighted, since each token becomes an element. */
export const maxHighlightedLength = 100_000

/** Formatting characters per paragraph; further ones are plain text. The parser may compare each with all others. */
export const maxFormattingCharacters = 5000
export const formattingCharacters: ReadonlySet<number> = new Set([...'*_~=[]'].map((mark) => mark.charCodeAt(0)))

/** More than 50 nested lists or quotes on one line; the rest of it is plain text. Doesn't match horizontal rules. */
export const excessiveNestingPattern =
  /^(?![ \t]*([-*])(?:[ \t]*\1)*[ \t]*$)(?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t]))){50}(?=[ \t]*(?:>|[-*+]|\d))/gm

/** Lists that are nested one level deeper with each line. Only for use outside of code. */
export const excessiveIndentPattern = /^[ \t]{120}(?=[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t])/gm
