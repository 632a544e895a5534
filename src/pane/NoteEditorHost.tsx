import { useEffect, useLayoutEffect, useState } from 'react'
import { forgetNewNote } from '@/notes/newNote'
import { useAppValue } from '@/shell/store'
import { EditorPane } from './EditorPane'
import { type EditorMode, getEditorKind, getEditorModeForKind, paneKeyOf, setEditorModeOverride } from './editorMode'
import { HeadingSplitHost } from './headingSplit/HeadingSplitHost'

/** The editor column. Mounts a new pane whenever the note or its editor kind changes. */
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
  // Set before the children render, and again after the previous pane's cleanup has cleared it.
  useState(() => setEditorModeOverride(mode))
  useLayoutEffect(() => {
    setEditorModeOverride(mode)
    return () => setEditorModeOverride(null)
  }, [mode])
  return <EditorPane />
}
