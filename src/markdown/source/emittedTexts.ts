import type { Text } from '@codemirror/state'

/**
 * Remembers the texts that the editor has saved. They are received again with the note, sometimes late and in another
 * order, and must be ignored: only changes by others may change the text in the editor.
 */
export function createEmittedTexts() {
  let entries: { doc: Text; confirmedVersion?: number; baseVersion: number }[] = []
  return {
    add(doc: Text, noteVersion: number): void {
      if (entries.at(-1)?.doc !== doc) entries.push({ doc, baseVersion: noteVersion })
    },

    /** Whether a received text was saved here. An old text with a newer version was restored by a user: no echo. */
    isEcho(content: string, version: number): boolean {
      const index = entries.findLastIndex(({ doc }) => doc.length === content.length && doc.toString() === content)
      const entry = entries[index]
      if (!entry) return false
      if (entry.confirmedVersion !== undefined) return version <= entry.confirmedVersion
      if (version > entry.baseVersion) {
        for (const older of entries.slice(0, index + 1)) older.confirmedVersion ??= version
      }
      return true
    },

    /** The last saved text, or an empty list if a change by others was applied since. */
    getLast: () => entries.slice(-1).map(({ doc }) => doc.toString()),

    clear(): void {
      entries = []
    },
  }
}
