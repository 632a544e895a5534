import { render } from '@testing-library/react'
import type { Editor } from '@tiptap/core'
import { useLayoutEffect } from 'react'
import { vi } from 'vitest'
import type { Note } from '@/api/records'
import { RichTextNoteEditor } from '@/editor/RichTextNoteEditor'
import { useNoteController } from '@/pane/controller'
import { AppProvider, useAppActions, useAppValue } from '@/shell/store'
import { NetworkTracker } from './networkStatus'

/* A test window with a rich-text note and everything that saves it. Import it after `openPage`, to use that page. */

/** `stop` ends the window's background work. */
export async function openWindow(note: Note): Promise<{ editor: Editor; stop(): void }> {
  const { container } = render(<Window initialNote={note} />, { wrapper: AppProvider })
  const { editor } = await vi.waitUntil(() => container.querySelector<HTMLElement & { editor: Editor }>('.ProseMirror'))
  return { editor, stop: new NetworkTracker(() => {}).start() }
}

function Window({ initialNote }: { initialNote: Note }) {
  const { setActiveNote } = useAppActions()
  useLayoutEffect(() => setActiveNote(initialNote), [setActiveNote, initialNote])
  return <Pane key={useAppValue((state) => state.activeNote?.id)} />
}

function Pane() {
  const { note, editorRef, isEditable, handleUpdate } = useNoteController()
  return note && <RichTextNoteEditor ref={editorRef} note={note} editable={isEditable} onUpdate={handleUpdate} />
}
