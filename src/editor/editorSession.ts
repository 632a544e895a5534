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

export interface PictureEdit {
  /** The address as stored in the note. */
  src: string
  filename: string
  anchor: InsertAnchor
  rotation: ImageRotation
  flipX: boolean
  /** Displayed width, if the user has set one. */
  width: number | null
}

/** State and functions of one mounted editor: the first argument of commands, plugins, paste and drop handlers. */
export interface EditorSession {
  /** null before the editor is created and after it is destroyed: check it after every `await`. */
  readonly editor: Editor | null
  /** The note shown now, which may differ from the one shown when an asynchronous task began. */
  getNote(): Note
  /** The user opened the note by a share link, and can't upload files. */
  isGuest(): boolean
  saveNow(): void
  /** Opens another note, if the host component supports it. */
  openNote(noteId: string): void
  uploadFile(file: File): Promise<Attachment>
  readonly anchors: InsertAnchors
  readonly notices: EditorNotices
  /** The innermost list around the caret. */
  readonly listKind: ObservableValue<ListKind | null>
  readonly noteLinkPicker: ObservableValue<NoteLinkPickerState>
  /** A block to scroll to as soon as it is rendered. */
  readonly blockTarget: ObservableValue<BlockNavigationTarget | null>
  readonly openPicture: ObservableValue<Picture | null>
  readonly pictureEdit: ObservableValue<PictureEdit | null>
  /** The sheet for adding images and videos on phones; null if closed. */
  readonly mediaSheet: ObservableValue<MediaSheetRequest | null>
  readonly aiAssistantState: ObservableValue<AiAssistantState | null>
  /** The find-and-replace bar is open. */
  readonly isSearching: ObservableValue<boolean>
  readonly formatPainter: FormatPainter
  readonly stats: ObservableValue<TextCounts>
  /** The text is scrolled, so the toolbar above it shows a shadow. */
  readonly isScrolled: ObservableValue<boolean>
  /** A bar that covers the top of the text; headings are scrolled to below it. Set by the component that renders it. */
  readonly topOverlay: ObservableValue<Element | null>
}

interface EditorSessionHost {
  getEditor(): Editor | null
  getNote(): Note
  isGuest(): boolean
  saveNow(): void
  openNote(noteId: string): void
}

/** The selection and position for which the assistant was opened. */
export interface AiAssistantState {
  promptRange: PromptRange
  /** Tracks the selected text through changes of the note. */
  anchor: InsertAnchor
  /** The selection is code: indentation is kept, and Markdown isn't parsed. */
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
  function getLiveEditor(): Editor | null {
    const editor = host.getEditor()
    return editor && !editor.isDestroyed ? editor : null
  }
  return {
    get editor() {
      return getLiveEditor()
    },
    getNote: host.getNote,
    isGuest: host.isGuest,
    saveNow: host.saveNow,
    openNote: host.openNote,
    uploadFile: (file) => api.attachments.upload(host.getNote().id, file),
    anchors: createInsertAnchors(
      () => getLiveEditor()?.view ?? null,
      () => host.getNote().id,
    ),
    notices: createEditorNotices(),
    listKind: createObservableValue<ListKind | null>(null),
    noteLinkPicker: createObservableValue(closedNoteLinkPicker),
    blockTarget: createObservableValue<BlockNavigationTarget | null>(null),
    openPicture: createObservableValue<Picture | null>(null),
    pictureEdit: createObservableValue<PictureEdit | null>(null),
    mediaSheet: createObservableValue<MediaSheetRequest | null>(null),
    aiAssistantState: createObservableValue<AiAssistantState | null>(null),
    isSearching: createObservableValue(false),
    formatPainter: createFormatPainter(getLiveEditor),
    stats: createObservableValue<TextCounts>({ chars: 0, charsNoSpace: 0, words: 0 }),
    isScrolled: createObservableValue(false),
    topOverlay: createObservableValue<Element | null>(null),
  }
}
