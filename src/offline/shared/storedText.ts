import * as Y from 'yjs'

type Ranges = Map<number, { clock: number; len: number }[]>

/** Returns a shared text without the given changes, but with all later ones. */
export function textWithout(text: Y.Text, changes: Iterable<Uint8Array>): string {
  const added: Ranges = new Map()
  const removed: Ranges = new Map()
  for (const change of changes) {
    const { structs, ds } = Y.decodeUpdate(change)
    for (const { id, length } of structs) addRange(added, id.client, { clock: id.clock, len: length })
    for (const [client, ranges] of ds.clients) for (const range of ranges) addRange(removed, client, range)
  }
  let result = ''
  for (let item = text._start; item; item = item.right) {
    // Removed text is still available, because the editor's undo history keeps it.
    if (!(item.content instanceof Y.ContentString)) continue
    const { id, content, deleted } = item
    const isTouched = deleted ? removed.has(id.client) : added.has(id.client)
    if (!isTouched) result += deleted ? '' : content.str
    else {
      for (let offset = 0; offset < content.str.length; offset += 1) {
        const clock = id.clock + offset
        const wasPresent = !deleted || isIn(removed, id.client, clock)
        if (wasPresent && !isIn(added, id.client, clock)) result += content.str[offset]
      }
    }
  }
  return result
}

/** Adds a range, joined with the previous one if it follows directly. */
function addRange(ranges: Ranges, client: number, { clock, len }: { clock: number; len: number }): void {
  const clientRanges = ranges.get(client) ?? []
  const last = clientRanges.at(-1)
  if (last && last.clock + last.len === clock) last.len += len
  else clientRanges.push({ clock, len })
  ranges.set(client, clientRanges)
}

function isIn(ranges: Ranges, client: number, position: number): boolean {
  return ranges.get(client)?.some(({ clock, len }) => position >= clock && position < clock + len) ?? false
}
