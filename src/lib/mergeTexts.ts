import { ChangeSet } from '@codemirror/state'
import { type TextChange, textChanges, wordChanges } from './textChanges'

/** What leads from the text on screen to the incoming one, with everything kept that was typed since `base`. */
export function mergeIncoming(base: string, shown: string, incoming: string): ChangeSet {
  if (shown === base || shown === incoming) return ChangeSet.of(textChanges(shown, incoming), shown.length)
  const own = wordChanges(base, shown)
  const { before, after } = beyond(own, wordChanges(base, incoming))
  const typed = ChangeSet.of(own, base.length)
  const first = ChangeSet.of(before, base.length)
  const rest = ChangeSet.of(after, base.length).map(first)
  return first.map(typed, true).compose(rest.map(typed.map(first)))
}

/**
 * The incoming changes that the screen lacks. Words that were typed here may come back as part of the text, with more
 * before or behind them: they must not stand there twice.
 */
function beyond(own: readonly TextChange[], incoming: readonly TextChange[]) {
  const before: TextChange[] = []
  const after: TextChange[] = []
  for (const change of incoming) {
    const { from, to, insert } = change
    const twin = own.find((one) => one.from === from && one.to === to)
    const around = twin && aroundWords(insert, twin.insert)
    if (around) {
      if (around[0]) before.push({ from, to: from, insert: around[0] })
      if (around[1]) after.push({ from: to, to, insert: around[1] })
      // What was typed here has been saved up to some letter, and went on since.
    } else if (!twin?.insert.startsWith(insert) && !(twin && aroundWords(twin.insert, insert))) after.push(change)
  }
  return { before, after }
}

/** Not where a word would be cut: that it begins like another one says nothing. */
function aroundWords(text: string, words: string): [string, string] | undefined {
  const at = text.indexOf(words)
  if (at === -1 || !words) return undefined
  const isWithinWord = (place: number) => /^[\p{Script=Latin}\p{N}]{2}$/u.test(text.slice(place - 1, place + 1))
  const end = at + words.length
  return (at > 0 && isWithinWord(at)) || isWithinWord(end) ? undefined : [text.slice(0, at), text.slice(end)]
}
