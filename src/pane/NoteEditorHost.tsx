import { useEffect, useLayoutEffect, useState } from 'react'
import { forgetNewNote } from '@/notes/newNoteTyping'
import { useAppValue } from '@/shell/store'
import { EditorPane } from './EditorPane'
import { type EditorMode, getEditorKind, getEditorModeForKind, paneKeyOf, setEditorModeOverride } from './editorMode'
import { HeadingSplitHost } from './headingSplit/HeadingSplitHost'

/** The editor column. A pane serves one note in one editor kind; another note, or another format, gets a new one. */
export function NoteEditorHost() {
  const { key, mode } = useAppValue(({ activeNote }) => {
    if (!activeNote) return { key: 'empty', mode: null }
    return { key: paneKeyOf(activeNote), mode: getEditorModeForKind(getEditorKind(activeNote)) }
  })
  const noteId = useAppValue(({ activeNote }) => activeNote?.id)
  useEffect(() => (noteId ? () => forgetNewNote(noteId) : undefined), [noteId])
  return (
    <>
      <PaneInMode key={key} mode={mode} />
      <HeadingSplitHost />
    </>
  )
}

function PaneInMode({ mode }: { mode: EditorMode | null }) {
  // Before anything below is drawn, and once more after the pane before has cleared its own.
  useState(() => setEditorModeOverride(mode))
  useLayoutEffect(() => {
    setEditorModeOverride(mode)
    return () => setEditorModeOverride(null)
  }, [mode])
  return <EditorPane />
}
