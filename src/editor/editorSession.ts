import type { Editor } from '@tiptap/core'
import { api } from '@/api'
import type { Attachment, Note } from '@/api/records'
import type { ImageRotation } from '@/content/schema/image'
import type { TextCounts } from '@/lib/countText'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import type { Picture } from '@/ui/PictureViewer'
import type { PromptRange } from './commands/rebaseAnswer'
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
  readonly listKind: ObservableValue<ListKind | null>
  readonly noteLinkPicker: ObservableValue<NoteLinkPickerState>
  /** A block to bring into view as soon as it is there. */
  readonly blockTarget: ObservableValue<BlockNavigationTarget | null>
  /** The picture shown over the whole window. */
  readonly shownPicture: ObservableValue<Picture | null>
  readonly pictureEdit: ObservableValue<PictureEdit | null>
  /** A phone's way to bring pictures and videos in is open. */
  readonly mediaSheet: ObservableValue<MediaSheetRequest | null>
  /** The writing assistant is open. */
  readonly aiAssistance: ObservableValue<AiAssistance | null>
  /** The find-and-replace bar is open. */
  readonly isSearching: ObservableValue<boolean>
  readonly formatPainter: FormatPainter
  readonly stats: ObservableValue<TextCounts>
  /** The text is scrolled, and what stands above it casts a shadow. */
  readonly isScrolled: ObservableValue<boolean>
  /** A bar laid over the sheet's upper edge, which headings must clear. Whoever draws one sets it. */
  readonly topOverlay: ObservableValue<Element | null>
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
  asked: PromptRange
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
    listKind: createObservableValue<ListKind | null>(null),
    noteLinkPicker: createObservableValue(closedNoteLinkPicker),
    blockTarget: createObservableValue<BlockNavigationTarget | null>(null),
    shownPicture: createObservableValue<Picture | null>(null),
    pictureEdit: createObservableValue<PictureEdit | null>(null),
    mediaSheet: createObservableValue<MediaSheetRequest | null>(null),
    aiAssistance: createObservableValue<AiAssistance | null>(null),
    isSearching: createObservableValue(false),
    formatPainter: createFormatPainter(liveEditor),
    stats: createObservableValue<TextCounts>({ chars: 0, charsNoSpace: 0, words: 0 }),
    isScrolled: createObservableValue(false),
    topOverlay: createObservableValue<Element | null>(null),
  }
}
