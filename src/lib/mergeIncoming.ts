import { ChangeSet } from '@codemirror/state'
import { type TextChange, textChanges } from './textChanges'
import { mergeTextPieces } from './threeWayMerge'

/** Turns `shown` into `incoming`, keeping text typed since `base`. `sent`: earlier texts `incoming` may contain. */
export function mergeIncoming(base: string, shown: string, incoming: string, sent: readonly string[] = []): ChangeSet {
  if (shown === base || shown === incoming) return ChangeSet.of(textChanges(shown, incoming), shown.length)
  // A saved word may be the beginning of one that the user has typed on since.
  const { pieces } = mergeTextPieces(base, shown, incoming, { sent, isTyped: (word, own) => own.startsWith(word) })
  const changes: TextChange[] = []
  let position = 0
  let insert = ''
  for (const { text, own } of [...pieces, { text: '', own: shown.length }]) {
    if (own === undefined) {
      insert += text
      continue
    }
    if (own > position || insert) changes.push({ from: position, to: own, insert })
    position = own + text.length
    insert = ''
  }
  return ChangeSet.of(changes, shown.length)
}
