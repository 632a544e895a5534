import { findCodeRanges, outsideCode } from './codeRanges'
import { inlineFormulas } from './inlineFormula'

/*
 * AI models write formulas as \(…\) and \[…\]. Markdown parsers read these as escaped brackets, and the content as
 * formatting.
 */

const character = String.raw`(?:\\\\|(?!\\[()[\]])[^\n])`
const line = String.raw`(?:\\\\|(?!\\[()[\]])[\s\S])`
const inLine = String.raw`\\\([ \t]*(?<inline>${character}{1,1000}?)[ \t]*\\\)(?<ending>[a-z]*)`
const onOwnLines = String.raw`^(?<indent>[ \t]*)\\\[(?<block>${line}{1,5000}?)\\\][ \t]*$`
const withinText = String.raw`\\\[(?<inText>${line}{1,5000}?)\\\]`
const formulas = new RegExp(String.raw`(?<!\\)(?:${inLine}|${onOwnLines}|${withinText})`, 'gim')
const dollarFormulas = new RegExp(String.raw`\$\$[^$]+\$\$|${inlineFormulas.source}`, 'g')
/** Escaped brackets may also contain ordinary text. */
const isFormula = /^\s*\n|\\\\|\\[a-z]{2}|[\^_]\{|\^\d/i

/** Converts the delimiters to dollar signs, which notes use. */
export function normalizeFormulaDelimiters(markdown: string): string {
  if (!/\\[([]/.test(markdown)) return markdown
  return replaceOutsideCode(markdown, formulas, ({ 0: written, index, groups = {} }) => {
    const { inline, ending, indent = '', block, inText } = groups
    const inside = inline ?? block ?? inText ?? ''
    if (inside.includes('$') || (inline === undefined && !isFormula.test(inside))) return written
    if (block !== undefined) return `${indent}$$\n${indent}${block.trim()}\n${indent}$$`
    // A dollar sign next to a letter or digit doesn't start a formula.
    const [lead, trail] = [index - 1, index + written.length].map((at) => (/\w/.test(markdown.charAt(at)) ? ' ' : ''))
    return `${lead}$${inside.trim().replace(/\s*\n\s*/g, ' ')}${ending ? `\\text{${ending}}` : ''}$${trail}`
  })
}

/** For parsers without formula support: escapes all punctuation, so that the source is displayed. */
export const withFormulasAsText = (markdown: string): string =>
  replaceOutsideCode(normalizeFormulaDelimiters(markdown), dollarFormulas, ([formula]) =>
    formula.replace(/[!-#%-/:-@[-`{-~]/g, '\\$&'),
  )

function replaceOutsideCode(markdown: string, pattern: RegExp, write: (match: RegExpExecArray) => string): string {
  const found = Array.from(markdown.matchAll(pattern), (match) => {
    return { from: match.index, to: match.index + match[0].length, match }
  })
  if (found.length === 0) return markdown
  let text = ''
  let position = 0
  for (const { from, to, match } of outsideCode(found, findCodeRanges(markdown))) {
    text += markdown.slice(position, from) + write(match)
    position = to
  }
  return text + markdown.slice(position)
}
