import type { ContentFormat, Note } from '@/api/records'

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

/** null: both changed one block, or the merge base is unknown. `canOmitConflicts`: all text is already in a copy. */
export type MergeFunction = (mine: NotePayload, server: Note, canOmitConflicts?: boolean) => MergedText | null

export interface MergeBaseTexts {
  base?: string
  /** Earlier versions of the edit that the server may have received. */
  sent: string[]
  /** The server's texts before the base, as far as this page knows them, newest last. */
  earlier?: string[]
  /** Texts that all windows of this device have sent recently. */
  typedTexts?: TypedText[]
  /** Only lines that the edit has changed are merged; unchanged ones are left to other windows. */
  skipsUnchanged?: boolean
}

export interface TypedText {
  content: string
  /** The latest text by others that it is based on: all differences were typed on this device. */
  base: string
}
