const unspacedScripts = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u
const wordEnd = /[\p{L}\p{M}\p{N}.,;:!?…)\]}"'”’»%*_`~$]$/u
const wordStart = /^[*_`~$[("“‘«]*[\p{L}\p{N}]/u

/** Returns the space that is missing between text and an answer inserted after it: "It rained.|Then it stopped." */
export function getSpaceBetween(before: string, after: string): '' | ' ' {
  const [last = '', first = ''] = [[...before.slice(-2)].at(-1), [...after.slice(0, 2)][0]]
  if (unspacedScripts.test(last + first)) return ''
  return wordEnd.test(last) && wordStart.test(after) ? ' ' : ''
}

const listItem = /^\s*(?:[-*+]|\d{1,9}[.)])\s+/
const blockStart = /^(?:#{1,6}\s|>|```|~~~|\||\$\$)/
const blockEnd = /^\s*(?:#{1,6}\s|>|`{3,}|~{3,}|\|.*\|$|\$\$|[-*+]\s|\d{1,9}[.)]\s)/
const laterBlock = /\n\s*(?:#{1,6}\s|>|```|~~~|\||\$\$|[-*+]\s|\d{1,9}[.)]\s)/
/** Quote marks and list markers at the start of a line. */
const containerMarkers = /^(?:\s*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s)))+\s*/
const lastListMarker = /(?:[-*+]|\d{1,9}[.)])\s*$/
const taskBox = /^\[[ xX]\]\s+/

/** Whether the line is a table row. `|x|` may also be ordinary text. */
const isTableRow = (before: string, after: string) => /^\s*(?:>\s*)*\|/.test(before) && /\|\s*$/.test(before + after)

const isList = (answer: string) => listItem.test(answer) && answer.includes('\n')

/** Whether the answer can be inserted here. False for blocks in a table row, and behind its last cell. */
export function fitsIntoTableRow(before: string, answer: string, after: string): boolean {
  const isBlock = blockStart.test(answer) || isList(answer) || laterBlock.test(answer)
  return !isTableRow(before, after) || (after.includes('|') && !isBlock)
}

/**
 * Formats an answer for a position within a line of Markdown. It continues the text before it. Lists, headings and other
 * blocks are placed on separate lines, as well as answers before the first word of a line.
 */
export function formatForInsertion(before: string, answer: string, after = ''): string {
  const prefix = blockStart.test(answer) || listItem.test(answer) ? '\n\n' : getSpaceBetween(before, answer)
  const isAtStart = !getLineText(before) && after.trim() !== '' && !isTableRow(before, after)
  return embed(before, answer, after, prefix, isAtStart ? '\n\n' : getSeparatorAfter(answer, after))
}

/** The text of a line without quote marks, list marker and checkbox. */
const getLineText = (line: string) => line.replace(containerMarkers, '').replace(taskBox, '').trim()

export function formatForReplacement(before: string, original: string, answer: string, after: string): string {
  const space = getSeparatorAfter(answer, after)
  const suffix = space === ' ' ? '' : space
  // Text of several lines contains the marks of its quote, list or table, and so does the answer.
  if (original.includes('\n')) return (blockStart.test(answer) && before.trim() ? '\n\n' : '') + answer + suffix
  return embed(before, answer, after, blockStart.test(answer) || isList(answer) ? '\n\n' : '', suffix)
}

/** The separator between an answer and the following text, which must not be on the same line as a closing fence. */
function getSeparatorAfter(answer: string, after: string): string {
  const lines = answer.trimEnd().split('\n')
  const isBlock = (lines.length > 1 || blockStart.test(answer)) && blockEnd.test(lines.at(-1) ?? '')
  return isBlock && after.trim() ? '\n\n' : getSpaceBetween(answer, after)
}

/** Keeps all lines of an answer in the same cell, quote or list item. */
function embed(before: string, answer: string, after: string, prefix: string, suffix: string): string {
  if (isTableRow(before, after)) {
    const line = answer.trim().replace(/\s*\n\s*/g, ' ')
    return prefix.replaceAll('\n', '') + line.replace(/(?<!\\)\|/g, '\\|') + suffix
  }
  const [markers = ''] = containerMarkers.exec(before) ?? []
  const hangIndent = markers.replace(/[^>\s]/g, ' ')
  const text = before.slice(markers.length)
  const hasTextBefore = text.replace(taskBox, '').trim() !== ''
  const itemMarker = listItem.test(answer) ? lastListMarker.exec(markers) : null
  if (itemMarker && !(hasTextBefore && after.trim())) {
    const first = answer.replace(listItem, '')
    const next = hasTextBefore ? `\n${answer}` : taskBox.test(text) ? first.replace(taskBox, '') : first
    return indent(next, hangIndent.slice(0, itemMarker.index)) + indent(suffix, hangIndent)
  }
  return indent((hasTextBefore ? prefix : '') + answer + suffix, hangIndent)
}

function indent(text: string, prefix: string): string {
  const [first = '', ...rest] = text.split('\n')
  const lines = rest.map((line, index) => (line || index === rest.length - 1 ? prefix + line : prefix.trimEnd()))
  return [first, ...lines].join('\n')
}
