import type { Note } from '@/api/records'
import { getMountedEditors, type MountedEditor } from '@/editor/focusedEditor'
import { clamp } from '@/lib/clamp'
import { buildCommentAnchor, type CommentAnchor, canCommentOnNote } from './anchor'
import { readEditorSurface, textOffsetOf } from './surface'

/** A selected passage, and the position of the comment button beside it, in pixels of the window. */
export interface PendingSelectionComment {
  note: Note
  anchor: CommentAnchor
  top: number
  left: number
}

const buttonSize = 48

/** Returns null if nothing but white space is selected. */
export function anchorOfSelection(editor: MountedEditor): CommentAnchor | null {
  const surface = readEditorSurface(editor)
  const { from, to } = editor.kind === 'markdown' ? editor.view.state.selection.main : editor.view.state.selection
  return buildCommentAnchor({
    editor: editor.kind,
    documentText: surface.text,
    start: textOffsetOf(surface, from),
    end: textOffsetOf(surface, to),
  })
}

/** The selection, if it is in an editor without a selection toolbar, in a note that the user may comment on. */
export function captureSelectionAnchor(findNote: (id: string) => Note | null): PendingSelectionComment | null {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return null
  const range = selection.getRangeAt(0)
  const editor = getMountedEditors().find(({ root }) => root.contains(range.commonAncestorContainer))
  const note = editor && !hasSelectionToolbar(editor) ? findNote(editor.noteId) : null
  if (!editor || !note || !canCommentOnNote(note)) return null
  const anchor = anchorOfSelection(editor)
  const { width, height, right, top } = range.getBoundingClientRect()
  if (!anchor || (!width && !height)) return null
  return { note, anchor, ...getButtonPosition(right, top) }
}

/** Editable editors have a selection toolbar, which contains the comment button. */
function hasSelectionToolbar(editor: MountedEditor): boolean {
  return editor.kind === 'markdown' ? !editor.view.state.readOnly : editor.view.editable
}

function getButtonPosition(right: number, top: number): { left: number; top: number } {
  return {
    left: clamp(right + 8, 8, window.innerWidth - buttonSize),
    top: clamp(top - 42, 8, window.innerHeight - buttonSize),
  }
}
