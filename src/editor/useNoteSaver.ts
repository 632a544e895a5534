/*
 * Opens the saver of a note once per mounted component and attaches a host to it, through which it
 * reaches the application's state and the component's callbacks.
 */
import { useEffect, useState } from 'react'
import { useAppActions, useAppSnapshot } from '@/shell/store'
import { type BlockFormat, type NoteSaver, openNoteSaver, type SaverHost } from './noteSaver'
import type { NoteEditorInputs } from './saveContract'

type Host = Pick<SaverHost, 'onUpdate' | 'savesBlocks' | 'acknowledge'>

/** Returns the saver of the note. The component must be remounted for another note. */
export function useNoteSaver(note: NoteEditorInputs['note'], blocks: BlockFormat, latest: Host): NoteSaver {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const [saver] = useState(() => openNoteSaver(note.id))
  const [host] = useState<SaverHost>(() => ({
    ...latest,
    getActiveNote: () => getState().activeNote,
    actions,
    blocks,
  }))
  // Updated in place: the host stays the same object, so new callbacks don't make the effect below
  // attach it again.
  Object.assign(host, latest)

  useEffect(() => saver.attach(host), [saver, host])
  useEffect(() => saver.onNoteShown(note), [saver, note])
  return saver
}
