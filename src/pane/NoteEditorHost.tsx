import { useLayoutEffect, useState } from 'react'
import { RichTextNoteEditor } from '@/editor/RichTextNoteEditor'
import { MarkdownEditorInitializationRuntime } from '@/markdown/MarkdownEditor'
import { useAppValue } from '@/shell/store'
import { useNoteController } from './controller'
import { getEditorKind, getEditorModeForKind, setEditorModeOverride } from './editorMode'

/** The editor column. A pane serves one note in one editor kind; another note, or another format, gets a new one. */
export function NoteEditorHost() {
  const key = useAppValue(({ activeNote }) => (activeNote ? `${activeNote.id}:${getEditorKind(activeNote)}` : 'empty'))
  return <PaneOfNote key={key} />
}

function PaneOfNote() {
  const { note, editorRef, isEditable, handleUpdate, onTagsChange, openNote } = useNoteController()
  const mode = note && getEditorModeForKind(getEditorKind(note))
  // Before anything below is drawn, and once more after the pane before has cleared its own.
  useState(() => setEditorModeOverride(mode))
  useLayoutEffect(() => {
    setEditorModeOverride(mode)
    return () => setEditorModeOverride(null)
  }, [mode])

  if (!note) return null
  const inputs = { ref: editorRef, note, editable: isEditable, onUpdate: handleUpdate, onTagsChange }
  if (note.contentFormat === 'markdown') return <MarkdownEditorInitializationRuntime {...inputs} />
  return <RichTextNoteEditor {...inputs} onOpenNote={openNote} />
}
