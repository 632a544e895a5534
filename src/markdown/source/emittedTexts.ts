import type { Text } from '@codemirror/state'

/**
 * Remembers the texts that the editor has saved. They are received again with the note, sometimes late and in another
 * order, and must be ignored: only changes by others may change the text in the editor.
 */
export function createEmittedTexts() {
  let entries: { doc: Text; confirmedAt?: number; sentOn: number }[] = []
  return {
    add(doc: Text, noteVersion: number): void {
      if (entries.at(-1)?.doc !== doc) entries.push({ doc, sentOn: noteVersion })
    },

    /** Whether a received text was saved here. An old text with a newer version was restored by a user: no echo. */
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

    /** The last saved text, or an empty list if a change by others was applied since. */
    readLast: () => entries.slice(-1).map(({ doc }) => doc.toString()),

    forget(): void {
      entries = []
    },
  }
}
