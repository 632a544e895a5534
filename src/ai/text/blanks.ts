/** Scripts without spaces between words and sentences. */
const withoutBlanks = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u
const wordEnd = /[\p{L}\p{M}\p{N}.,;:!?…)\]}"'”’»%*_`~$]$/u
const wordStart = /^[*_`~$[("“‘«]*[\p{L}\p{N}]/u

/** Returns the space that is missing between text and an answer inserted after it: "It rained.|Then it stopped." */
export function spaceBetween(before: string, after: string): '' | ' ' {
  const [last = '', first = ''] = [[...before.slice(-2)].at(-1), [...after.slice(0, 2)][0]]
  if (withoutBlanks.test(last + first)) return ''
  return wordEnd.test(last) && wordStart.test(after) ? ' ' : ''
}

const item = /^\s*(?:[-*+]|\d{1,9}[.)])\s+/
const blockStart = /^(?:#{1,6}\s|>|```|~~~|\||\$\$)/
const blockEnd = /^\s*(?:#{1,6}\s|>|`{3,}|~{3,}|\|.*\|$|\$\$|[-*+]\s|\d{1,9}[.)]\s)/
const laterBlock = /\n\s*(?:#{1,6}\s|>|```|~~~|\||\$\$|[-*+]\s|\d{1,9}[.)]\s)/
/** Quote marks and list markers at the start of a line. */
const containers = /^(?:\s*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s)))+\s*/
const lastItem = /(?:[-*+]|\d{1,9}[.)])\s*$/
const taskBox = /^\[[ xX]\]\s+/

/** Whether the line is a table row. `|x|` may also be ordinary text. */
const isRow = (before: string, after: string) => /^\s*(?:>\s*)*\|/.test(before) && /\|\s*$/.test(before + after)

const isList = (answer: string) => item.test(answer) && answer.includes('\n')

/** Whether an answer fits into a table row, which can only contain one line. */
export function hasPlaceInRow(before: string, answer: string, after: string): boolean {
  const isBlock = blockStart.test(answer) || isList(answer) || laterBlock.test(answer)
  return !isRow(before, after) || (after.includes('|') && !isBlock)
}

/**
 * Formats an answer for a position within a line of Markdown. It continues the text before it. Lists, headings and other
 * blocks are placed on separate lines, as well as answers before the first word of a line.
 */
export function formatForInsertion(before: string, answer: string, after = ''): string {
  const lead = blockStart.test(answer) || item.test(answer) ? '\n\n' : spaceBetween(before, answer)
  const isInFront = !textOf(before) && after.trim() !== '' && !isRow(before, after)
  return inLine(before, answer, after, lead, isInFront ? '\n\n' : beforeMarkdown(answer, after))
}

/** The text of a line without quote marks, list marker and checkbox. */
const textOf = (line: string) => line.replace(containers, '').replace(taskBox, '').trim()

/** Formats an answer that replaces text within a line. */
export function formatForReplacement(before: string, asked: string, answer: string, after: string): string {
  const space = beforeMarkdown(answer, after)
  const trail = space === ' ' ? '' : space
  // Text of several lines contains the marks of its quote, list or table, and so does the answer.
  if (asked.includes('\n')) return (blockStart.test(answer) && before.trim() ? '\n\n' : '') + answer + trail
  return inLine(before, answer, after, blockStart.test(answer) || isList(answer) ? '\n\n' : '', trail)
}

/** The separator between an answer and the following text, which must not be on the same line as a closing fence. */
function beforeMarkdown(answer: string, after: string): string {
  const lines = answer.trimEnd().split('\n')
  const isBlock = (lines.length > 1 || blockStart.test(answer)) && blockEnd.test(lines.at(-1) ?? '')
  return isBlock && after.trim() ? '\n\n' : spaceBetween(answer, after)
}

/** Keeps all lines of an answer in the same cell, quote or list item. */
function inLine(before: string, answer: string, after: string, lead: string, trail: string): string {
  if (isRow(before, after)) {
    const line = answer.trim().replace(/\s*\n\s*/g, ' ')
    return lead.replaceAll('\n', '') + line.replace(/(?<!\\)\|/g, '\\|') + trail
  }
  const [opening = ''] = containers.exec(before) ?? []
  const goesOn = opening.replace(/[^>\s]/g, ' ')
  const text = before.slice(opening.length)
  const isBegun = text.replace(taskBox, '').trim() !== ''
  const ownItem = item.test(answer) ? lastItem.exec(opening) : null
  if (ownItem && !(isBegun && after.trim())) {
    const first = answer.replace(item, '')
    const next = isBegun ? `\n${answer}` : taskBox.test(text) ? first.replace(taskBox, '') : first
    return continued(next, goesOn.slice(0, ownItem.index)) + continued(trail, goesOn)
  }
  return continued((isBegun ? lead : '') + answer + trail, goesOn)
}

function continued(text: string, lead: string): string {
  const [first = '', ...rest] = text.split('\n')
  const lines = rest.map((line, index) => (line || index === rest.length - 1 ? lead + line : lead.trimEnd()))
  return [first, ...lines].join('\n')
}
