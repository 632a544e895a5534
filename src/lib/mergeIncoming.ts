import { ChangeSet } from '@codemirror/state'
import { type TextChange, textChanges } from './textChanges'
import { mergeTextPieces } from './threeWayMerge'

/**
 * What leads from the text on screen to the incoming one, with everything kept that was typed since `base`. `sent` was on
 * screen meanwhile, and may be in the incoming one.
 */
export function mergeIncoming(base: string, shown: string, incoming: string, sent: readonly string[] = []): ChangeSet {
  if (shown === base || shown === incoming) return ChangeSet.of(textChanges(shown, incoming), shown.length)
  // What was typed here has been saved up to some letter, and went on since.
  const { pieces } = mergeTextPieces(base, shown, incoming, { sent, isTyped: (word, own) => own.startsWith(word) })
  const changes: TextChange[] = []
  let at = 0
  let insert = ''
  for (const { text, own } of [...pieces, { text: '', own: shown.length }]) {
    if (own === undefined) {
      insert += text
      continue
    }
    if (own > at || insert) changes.push({ from: at, to: own, insert })
    at = own + text.length
    insert = ''
  }
  return ChangeSet.of(changes, shown.length)
}
