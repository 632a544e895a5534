import type { Editor } from '@tiptap/core'
import { api } from '@/api'
import type { Attachment, Note } from '@/api/records'
import type { ImageRotation } from '@/content/schema/image'
import type { TextCounts } from '@/lib/countText'
import { createValue, type Value } from '@/lib/value'
import type { Picture } from '@/ui/PictureViewer'
import type { AskedWords } from './commands/answerOverLater'
import { createFormatPainter, type FormatPainter } from './formatPainter/formatPainter'
import { createInsertAnchors, type InsertAnchor, type InsertAnchors } from './insertAnchor'
import type { MediaSheetRequest } from './media/MediaSheet'
import { createEditorNotices, type EditorNotices } from './viewState/notice'

export type ListKind = 'bulletList' | 'orderedList' | 'taskList'

/** `triggerFrom` is the position of the "[[" that opened the picker. */
interface NoteLinkPickerState {
  open: boolean
  position: { top: number; left: number; lineTop: number }
  query: string
  triggerFrom: number
}

interface BlockNavigationTarget {
  targetNoteId: string
  blockId: string
  timestamp: number
}

/** A picture of the note in the picture editor. */
export interface PictureEdit {
  /** As it stands in the note. */
  src: string
  filename: string
  anchor: InsertAnchor
  rotation: ImageRotation
  flipX: boolean
  /** Of the picture as it is seen, if its writer gave it one. */
  width: number | null
}

/**
 * What one mounted editor shares with everything around it. Commands, plug-ins and the paste and drop handlers take it
 * as their first argument; components get it from `useRichTextEditor`.
 */
export interface EditorSession {
  /** null before the editor exists and after it has gone: late work checks it first. */
  readonly editor: Editor | null
  /** The note on screen by now, not the one that a late task began with. */
  getNote(): Note
  /** Somebody who got the note by a link, and may upload nothing. */
  isGuest(): boolean
  /** Emits the whole note at once, and says whether it was saved. */
  saveNow(): void
  /** Opens another note, where the host can. */
  openNote(noteId: string): void
  /** Uploads a file into the note on screen; fails with the upload's error. */
  uploadFile(file: File): Promise<Attachment>
  readonly anchors: InsertAnchors
  readonly notices: EditorNotices
  /** The innermost list around the caret. */
  readonly listKind: Value<ListKind | null>
  readonly noteLinkPicker: Value<NoteLinkPickerState>
  /** A block to bring into view as soon as it is there. */
  readonly blockTarget: Value<BlockNavigationTarget | null>
  /** The picture shown over the whole window. */
  readonly shownPicture: Value<Picture | null>
  readonly pictureEdit: Value<PictureEdit | null>
  /** A phone's way to bring pictures and videos in is open. */
  readonly mediaSheet: Value<MediaSheetRequest | null>
  /** The writing assistant is open. */
  readonly aiAssistance: Value<AiAssistance | null>
  /** The find-and-replace bar is open. */
  readonly isSearching: Value<boolean>
  readonly formatPainter: FormatPainter
  readonly stats: Value<TextCounts>
  /** The text is scrolled, and what stands above it casts a shadow. */
  readonly isScrolled: Value<boolean>
  /** A bar laid over the sheet's upper edge, which headings must clear. Whoever draws one sets it. */
  readonly topOverlay: Value<Element | null>
}

/** What the component lends to the session: always its latest inputs. */
interface EditorSessionHost {
  getEditor(): Editor | null
  getNote(): Note
  isGuest(): boolean
  saveNow(): void
  openNote(noteId: string): void
}

/** What the assistant was opened with. */
export interface AiAssistance {
  asked: AskedWords
  /** Follows the selected words through every change of the note. */
  anchor: InsertAnchor
  /** Code is text: its indentation counts, and marks in it mean nothing. */
  isCode: boolean
  position: { top: number; left: number }
}

export const closedNoteLinkPicker: NoteLinkPickerState = {
  open: false,
  position: { top: 0, left: 0, lineTop: 0 },
  query: '',
  triggerFrom: 0,
}

export function createEditorSession(host: EditorSessionHost): EditorSession {
  function liveEditor(): Editor | null {
    const editor = host.getEditor()
    return editor && !editor.isDestroyed ? editor : null
  }
  return {
    get editor() {
      return liveEditor()
    },
    getNote: host.getNote,
    isGuest: host.isGuest,
    saveNow: host.saveNow,
    openNote: host.openNote,
    uploadFile: (file) => api.attachments.upload(host.getNote().id, file),
    anchors: createInsertAnchors(
      () => liveEditor()?.view ?? null,
      () => host.getNote().id,
    ),
    notices: createEditorNotices(),
    listKind: createValue<ListKind | null>(null),
    noteLinkPicker: createValue(closedNoteLinkPicker),
    blockTarget: createValue<BlockNavigationTarget | null>(null),
    shownPicture: createValue<Picture | null>(null),
    pictureEdit: createValue<PictureEdit | null>(null),
    mediaSheet: createValue<MediaSheetRequest | null>(null),
    aiAssistance: createValue<AiAssistance | null>(null),
    isSearching: createValue(false),
    formatPainter: createFormatPainter(liveEditor),
    stats: createValue<TextCounts>({ chars: 0, charsNoSpace: 0, words: 0 }),
    isScrolled: createValue(false),
    topOverlay: createValue<Element | null>(null),
  }
}
