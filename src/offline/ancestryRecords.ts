/*
 * Where an edit comes from. Queue and editor write the same note, and answers get lost, so the server's version may have
 * moved through this very writer. Whether somebody else changed the text is told by the text itself: every edit carries
 * fingerprints of the texts it grew from.
 */
import type { ContentFormat } from '@/api/records'

export interface NotePayload {
  title?: string
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  version?: number
}

export interface TextMark {
  title?: string
  content?: string
}

export interface BaseMark extends TextMark {
  titleText?: string
}

export interface Ancestry {
  /** What the server held when the edit began. Text equal to it holds no change of its own. */
  base?: BaseMark
  /** Texts the edit passed through since; any of them may have reached the server. */
  passed: TextMark[]
}
