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
