import type { Note } from '@/api/records'
import { detectFormat } from '@/content/formats'
import { announce } from '@/lib/events'
import { writeLocalStorage } from '@/lib/localStorage'
import { isLargeRichTextSafeMode } from '@/notes/largeNotePolicy'

/*
 * Which editor a note gets, and the mode that other screens read. While the pane shows a note, its mode overrides the
 * user's own setting.
 */

/** "large-text": the plain text of a rich-text note that no editor can hold. */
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

/** Its formatting would not survive the rich-text editor. */
export function isHtmlNote(note: Note): boolean {
  const kind = getEditorKind(note)
  if (kind !== 'html-preview' && kind !== 'tiptap') return false
  // Looking closer means reading the whole text, with every edit.
  return beginsWithTag.test(note.content) && detectFormat(note.content) === 'html'
}

/** Another key, another pane. The first edit turns an HTML note into rich text, under the same caret. */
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

/** A mode that the page's address asks for holds until somebody chooses another one. */
export function dropEditorModeParam(): void {
  try {
    const url = new URL(location.href)
    if (!url.searchParams.has('md')) return
    url.searchParams.delete('md')
    history.replaceState(history.state, '', url.pathname + url.search + url.hash)
  } catch {
    // The address only looks untidy.
  }
}
