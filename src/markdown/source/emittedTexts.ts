import type { Text } from '@codemirror/state'

/**
 * The texts that an editor has handed over to be saved. They come back with the note, sometimes late and out of order.
 * That is no news: only a text that somebody else wrote may change what the editor shows.
 */
export class EmittedTexts {
  private entries: { doc: Text; confirmedAt?: number; sentOn: number }[] = []

  add(doc: Text, noteVersion: number): void {
    if (this.entries.at(-1)?.doc !== doc) this.entries.push({ doc, sentOn: noteVersion })
  }

  /** A text confirmed long ago that returns with a newer version was restored by somebody: then it is news. */
  isEcho(content: string, version: number): boolean {
    const index = this.entries.findLastIndex(({ doc }) => doc.length === content.length && doc.toString() === content)
    const entry = this.entries[index]
    if (!entry) return false
    if (entry.confirmedAt !== undefined) return version <= entry.confirmedAt
    if (version > entry.sentOn) {
      for (const older of this.entries.slice(0, index + 1)) older.confirmedAt ??= version
    }
    return true
  }

  forget(): void {
    this.entries = []
  }
}
