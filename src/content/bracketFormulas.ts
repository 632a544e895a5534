import { findCodeRanges, outsideCode } from './codeRanges'
import { inlineFormulas } from './inlineFormula'

/* AI models write formulas as \(…\) and \[…\], which Markdown parsers read as escaped brackets. */

const sameLineCharacter = String.raw`(?:\\\\|(?!\\[()[\]])[^\n])`
const anyCharacter = String.raw`(?:\\\\|(?!\\[()[\]])[\s\S])`
const inLine = String.raw`\\\([ \t]*(?<inline>${sameLineCharacter}{1,1000}?)[ \t]*\\\)(?<ending>[a-z]*)`
const onOwnLines = String.raw`^(?<indent>[ \t]*)\\\[(?<block>${anyCharacter}{1,5000}?)\\\][ \t]*$`
const withinText = String.raw`\\\[(?<inText>${anyCharacter}{1,5000}?)\\\]`
const formulas = new RegExp(String.raw`(?<!\\)(?:${inLine}|${onOwnLines}|${withinText})`, 'gim')
const dollarFormulas = new RegExp(String.raw`\$\$[^$]+\$\$|${inlineFormulas.source}`, 'g')
/** Escaped brackets may also contain ordinary text. */
const isFormula = /^\s*\n|\\\\|\\[a-z]{2}|[\^_]\{|\^\d/i

/** Converts the delimiters to dollar signs, which notes use. */
export function normalizeFormulaDelimiters(markdown: string): string {
  if (!/\\[([]/.test(markdown)) return markdown
  return replaceOutsideCode(markdown, formulas, ({ 0: markup, index, groups = {} }) => {
    const { inline, ending, indent = '', block, inText } = groups
    const latex = inline ?? block ?? inText ?? ''
    if (latex.includes('$') || (inline === undefined && !isFormula.test(latex))) return markup
    if (block !== undefined) return `${indent}$$\n${indent}${block.trim()}\n${indent}$$`
    // Dollar signs must not touch letters or digits: `2\(n\)` becomes `2 $n$`, and `\(n\)th` becomes `$n\text{th}$`.
    const [spaceBefore, spaceAfter] = [index - 1, index + markup.length].map((at) =>
      /\w/.test(markdown.charAt(at)) ? ' ' : '',
    )
    return `${spaceBefore}$${latex.trim().replace(/\s*\n\s*/g, ' ')}${ending ? `\\text{${ending}}` : ''}$${spaceAfter}`
  })
}

/** For parsers without formula support: escapes all punctuation, so that the source is displayed. */
export const withFormulasAsText = (markdown: string): string =>
  replaceOutsideCode(normalizeFormulaDelimiters(markdown), dollarFormulas, ([formula]) =>
    formula.replace(/[!-#%-/:-@[-`{-~]/g, '\\$&'),
  )

function replaceOutsideCode(markdown: string, pattern: RegExp, replace: (match: RegExpExecArray) => string): string {
  const matches = Array.from(markdown.matchAll(pattern), (match) => {
    return { from: match.index, to: match.index + match[0].length, match }
  })
  if (matches.length === 0) return markdown
  let text = ''
  let position = 0
  for (const { from, to, match } of outsideCode(matches, findCodeRanges(markdown))) {
    text += markdown.slice(position, from) + replace(match)
    position = to
  }
  return text + markdown.slice(position)
}
