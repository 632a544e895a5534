/** Their writers part words by no blanks, and sentences neither. */
const withoutBlanks = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]/u
const wordEnd = /[\p{L}\p{M}\p{N}.,;:!?…)\]}"'”’»%*_`~$]$/u
const wordStart = /^[*_`~$[("“‘«]*[\p{L}\p{N}]/u

/** What a model leaves out where its answer goes on in somebody's line: "It rained.|Then it stopped." */
export function blankBetween(before: string, after: string): '' | ' ' {
  const [last = '', first = ''] = [[...before.slice(-2)].at(-1), [...after.slice(0, 2)][0]]
  if (withoutBlanks.test(last + first)) return ''
  return wordEnd.test(last) && wordStart.test(after) ? ' ' : ''
}

const item = /^\s*(?:[-*+]|\d{1,9}[.)])\s+/
const blockStart = /^(?:#{1,6}\s|>|```|~~~|\||\$\$)/
const blockEnd = /^\s*(?:#{1,6}\s|>|`{3,}|~{3,}|\|.*\|$|\$\$|[-*+]\s|\d{1,9}[.)]\s)/

/** An answer as it goes on behind what stands in a line of Markdown: what is a block of its own gets a line of its own. */
export function behindMarkdown(before: string, answer: string): string {
  const isItem = item.test(answer)
  if (!before.trim() || !(isItem || blockStart.test(answer))) return blankBetween(before, answer) + answer
  if (!isItem || !item.test(before)) return `\n\n${answer}`
  // Somebody has begun the item already.
  if (!before.replace(item, '')) return answer.replace(item, '')
  const indent = /^\s*/.exec(before)?.[0] ?? ''
  return `\n${answer}`.replaceAll('\n', `\n${indent}`)
}

/** What parts an answer from the words that follow it in its line: behind a fence, they would all be code. */
export function beforeMarkdown(answer: string, after: string): string {
  const lines = answer.trimEnd().split('\n')
  const isBlock = (lines.length > 1 || blockStart.test(answer)) && blockEnd.test(lines.at(-1) ?? '')
  return isBlock && after.trim() ? '\n\n' : blankBetween(answer, after)
}

/** An answer in place of words in the middle of a line. */
export function withinMarkdown(before: string, answer: string, after: string): string {
  const lead = blockStart.test(answer) && before.trim() ? '\n\n' : ''
  const trail = beforeMarkdown(answer, after)
  return lead + answer + (trail === ' ' ? '' : trail)
}
