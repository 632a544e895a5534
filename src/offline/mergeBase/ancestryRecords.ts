import type { ContentFormat, Note } from '@/api/records'

/* The records of an edit's earlier texts: see `ancestry.ts`. */

export interface NotePayload {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  version?: number
}

export interface TextFingerprints {
  title?: string
  content?: string
}

export interface MergeBaseFingerprints extends TextFingerprints {
  /** The server's version of this text. Only used in traces. */
  version?: number
  titleText?: string
  /** If the text includes unsent changes of other windows: fingerprint of the server's content without them. */
  under?: string
}

export interface Ancestry {
  /** The server's text when the edit began. A text equal to it has no changes. */
  base?: MergeBaseFingerprints
  /** Earlier versions of the edit; the server may have received any of them. */
  passed: MergeBaseFingerprints[]
  /** Parts of the title that come from other windows, which send them themselves. */
  takenIn?: string[]
}

export interface MergedText {
  content: string
  contentText: string
  /** The server already has the complete text. */
  isDelivered: boolean
}

/**
 * Returns null if both changed the same block or the merge base is unknown. `canOmitConflicts`: the whole text is already
 * saved in a copy, so only changes that don't conflict are merged.
 */
export type MergeFunction = (mine: NotePayload, server: Note, canOmitConflicts?: boolean) => MergedText | null

export interface MergeBaseTexts {
  /** The server's text when the edit began. */
  base?: string
  /** Earlier versions of the edit that the server may have received. */
  sent: string[]
  /** The server's texts before the base, as far as this page knows them, newest last. */
  earlier?: string[]
  /** Texts that all windows of this device have sent recently. */
  typedTexts?: TypedText[]
  /** Only lines that the edit has changed are merged; unchanged ones are left to other windows. */
  isLimitedToChanges?: boolean
}

export interface TypedText {
  content: string
  /** The latest text by others that it is based on: all differences were typed on this device. */
  base: string
}
