import type { Note } from '@/api/records'
import { detectFormat } from '@/content/formats'
import { announce } from '@/lib/events'
import { writeLocalStorage } from '@/lib/localStorage'
import { isLargeRichTextSafeMode } from '@/notes/largeNotePolicy'

/* Selects the editor of each note and the application's editor mode. An open note overrides the user's setting. */

/** "large-text": a rich-text note that is too large for the editor, shown as plain text. */
type EditorKind = 'markdown' | 'html-preview' | 'tiptap' | 'large-text'
export type EditorMode = 'md' | 'tiptap'

const storageKey = 'sorna.editor_mode'
const beginsWithTag = /^[\s\uFEFF\u200B\u200C\u200D]*</
let override: EditorMode | null = null

export function getEditorKind(note: Note): EditorKind {
  if (isLargeRichTextSafeMode(note)) return 'large-text'
  if (note.contentFormat === 'markdown') return 'markdown'
  return note.contentFormat === 'html' ? 'html-preview' : 'tiptap'
}

export const getEditorModeForKind = (kind: EditorKind): EditorMode => (kind === 'markdown' ? 'md' : 'tiptap')

/** An HTML note, which would lose formatting in the rich-text editor. */
export function isHtmlNote(note: Note): boolean {
  const kind = getEditorKind(note)
  if (kind !== 'html-preview' && kind !== 'tiptap') return false
  // A cheap check first, since `detectFormat` reads the whole text and this runs after every edit.
  return beginsWithTag.test(note.content) && detectFormat(note.content) === 'html'
}

/** React key of the pane. HTML and rich text share one, since the first edit turns HTML into rich text. */
export function paneKeyOf(note: Note): string {
  const kind = getEditorKind(note)
  return `${note.id}:${kind === 'html-preview' ? 'tiptap' : kind}`
}

export function setEditorModeOverride(mode: EditorMode | null): void {
  override = mode
}

export function writeEditorMode(mode: EditorMode): void {
  if (override) {
    override = mode
    return
  }
  writeLocalStorage(storageKey, mode)
  announce('sorna:editor-mode-change', mode)
}

/** Removes the mode from the page's URL once the user selects another one. */
export function dropEditorModeParam(): void {
  try {
    const url = new URL(location.href)
    if (!url.searchParams.has('md')) return
    url.searchParams.delete('md')
    history.replaceState(history.state, '', url.pathname + url.search + url.hash)
  } catch {
    // Harmless: the parameter stays in the URL.
  }
}
