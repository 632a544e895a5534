import type { Text } from '@codemirror/state'

export type EmittedTexts = ReturnType<typeof createEmittedTexts>

/**
 * The texts that an editor has handed over to be saved. They come back with the note, sometimes late and out of order.
 * That is no news: only a text that somebody else wrote may change what the editor shows.
 */
export function createEmittedTexts() {
  let entries: { doc: Text; confirmedAt?: number; sentOn: number }[] = []
  return {
    add(doc: Text, noteVersion: number): void {
      if (entries.at(-1)?.doc !== doc) entries.push({ doc, sentOn: noteVersion })
    },

    /** A text confirmed long ago that returns with a newer version was restored by somebody: then it is news. */
    isEcho(content: string, version: number): boolean {
      const index = entries.findLastIndex(({ doc }) => doc.length === content.length && doc.toString() === content)
      const entry = entries[index]
      if (!entry) return false
      if (entry.confirmedAt !== undefined) return version <= entry.confirmedAt
      if (version > entry.sentOn) {
        for (const older of entries.slice(0, index + 1)) older.confirmedAt ??= version
      }
      return true
    },

    /** None: nothing was handed over since the editor has taken in what somebody else wrote. */
    readLast: () => entries.slice(-1).map(({ doc }) => doc.toString()),

    forget(): void {
      entries = []
    },
  }
}
