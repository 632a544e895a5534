import { findCodeRanges, outsideCode } from './codeRanges'
import { inlineFormulas } from './inlineFormula'

/* Models write formulas as papers do, in \(…\) and \[…\]. For Markdown these are brackets, and the signs within are marks. */

const sign = String.raw`(?:\\\\|(?!\\[()[\]])[^\n])`
const line = String.raw`(?:\\\\|(?!\\[()[\]])[\s\S])`
const inLine = String.raw`\\\([ \t]*(?<inline>${sign}{1,1000}?)[ \t]*\\\)(?<ending>[a-z]*)`
const ofLines = String.raw`^(?<indent>[ \t]*)\\\[(?<block>${line}{1,5000}?)\\\][ \t]*$`
const amongWords = String.raw`\\\[(?<among>${line}{1,5000}?)\\\]`
const formulas = new RegExp(String.raw`(?<!\\)(?:${inLine}|${ofLines}|${amongWords})`, 'gim')
const dollarFormulas = new RegExp(String.raw`\$\$[^$]+\$\$|${inlineFormulas.source}`, 'g')
/** Words in square brackets have the same signs around them. */
const isFormula = /^\s*\n|\\\\|\\[a-z]{2}|[\^_]\{|\^\d/i

/** The same Markdown with its formulas between dollar signs, where notes look for them. */
export function normalizeFormulaDelimiters(markdown: string): string {
  if (!/\\[([]/.test(markdown)) return markdown
  return rewritten(markdown, formulas, ({ 0: written, index, groups = {} }) => {
    const { inline, ending, indent = '', block, among } = groups
    const inside = inline ?? block ?? among ?? ''
    if (inside.includes('$') || (inline === undefined && !isFormula.test(inside))) return written
    if (block !== undefined) return `${indent}$$\n${indent}${block.trim()}\n${indent}$$`
    // Beside letters and digits a dollar sign is only a dollar sign.
    const [lead, trail] = [index - 1, index + written.length].map((at) => (/\w/.test(markdown.charAt(at)) ? ' ' : ''))
    return `${lead}$${inside.trim().replace(/\s*\n\s*/g, ' ')}${ending ? `\\text{${ending}}` : ''}$${trail}`
  })
}

/** For readers who draw no formulas: there they stand as they are written, with all of their signs. */
export const withFormulasAsText = (markdown: string): string =>
  rewritten(normalizeFormulaDelimiters(markdown), dollarFormulas, ([formula]) =>
    formula.replace(/[!-#%-/:-@[-`{-~]/g, '\\$&'),
  )

function rewritten(markdown: string, pattern: RegExp, write: (match: RegExpExecArray) => string): string {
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
