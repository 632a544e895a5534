import type { ContentFormat, Note } from '@/api/records'

/* What every edit carries of the texts it grew from: see `ancestry.ts`. */

export interface NotePayload {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  version?: number
}

/** Fingerprints of a text. */
export interface TextFingerprints {
  title?: string
  content?: string
}

export interface MergeBaseFingerprints extends TextFingerprints {
  /** The server's, of this text: for whoever reads the trace. */
  version?: number
  titleText?: string
  /** Where other windows have yet to bring some of it: the content that the server held under their words. */
  under?: string
}

export interface Ancestry {
  /** What the server held when the edit began. Text equal to it holds no change of its own. */
  base?: MergeBaseFingerprints
  /** Texts the edit passed through since; any of them may have reached the server. */
  passed: MergeBaseFingerprints[]
  /** What the title has taken in from names that other windows bring to the server themselves. */
  takenIn?: string[]
}

export interface MergedText {
  content: string
  contentText: string
  /** The server has all of it already. */
  isDelivered: boolean
}

/**
 * null: both wrote in one block, or nobody knows what they began with. `isRestEnough`: the whole text is safe in a copy, and
 * what doesn't clash goes into the note.
 */
export type MergeFunction = (mine: NotePayload, server: Note, isRestEnough?: boolean) => MergedText | null

export interface MergeBaseTexts {
  /** What the server held when the edit began. */
  base?: string
  /** Earlier states of the edit that may have reached the server. */
  sent: string[]
  /** What the server held before the base, as far as this page knows it, the newest at the end. */
  earlier?: string[]
  /** What all windows of this device have sent of late. */
  written?: WrittenText[]
  /** Lines that the edit has left as they were are others' to bring, even if it has once begun without them. */
  isChangeAlone?: boolean
}

export interface WrittenText {
  content: string
  /** What others had made of the note by then: the rest was typed on this device. */
  under: string
}
