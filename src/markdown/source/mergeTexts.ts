import { ChangeSet } from '@codemirror/state'

/** The one stretch in which two texts differ. */
function changeBetween(before: string, after: string): ChangeSet {
  if (before === after) return ChangeSet.empty(before.length)
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before.charCodeAt(start) === after.charCodeAt(start)) start += 1
  let end = 0
  while (
    end < shorter - start &&
    before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)
  ) {
    end += 1
  }
  const insert = after.slice(start, after.length - end)
  return ChangeSet.of({ from: start, to: before.length - end, insert }, before.length)
}

/** What leads from the text on screen to the incoming one, with everything kept that was typed since `base`. */
export function mergeIncoming(base: string, shown: string, incoming: string): ChangeSet {
  if (shown === base || shown === incoming) return changeBetween(shown, incoming)
  return changeBetween(base, incoming).map(changeBetween(base, shown))
}
