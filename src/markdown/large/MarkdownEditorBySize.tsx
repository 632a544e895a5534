/*
 * Chooses the normal or the large editor from a cached decision about the note, and can swap them
 * while the note is open. The mode is set at the first render and checked again some time after
 * each new `note` object. A swap needs `tryCapture` to accept, so that the state is in
 * `stateTransfer` before the next editor mounts.
 */
import { useEffect, useState } from 'react'
import type { Note } from '@/api/records'
import { type EditorRuntimeMode, isFarBeyondMode } from '@/content/runtime'
import { getCachedRuntimeDecision } from '@/notes/largeNotePolicy'
import type { SourceEditorInputs } from '../editorInputs'
import { MarkdownSourceEditor } from '../source/MarkdownSourceEditor'
import { noteText } from '../source/sourceSession'
import { createSourceStateTransfer, type SourceStateTransfer } from '../source/sourceStateTransfer'
import { LargeMarkdownSafeEditor } from './LargeMarkdownSafeEditor'

const checkDelay = 2500

export function MarkdownEditorBySize(inputs: SourceEditorInputs) {
  const [stateTransfer] = useState(createSourceStateTransfer)
  const mode = useStableMode(inputs.note, stateTransfer)
  if (mode === 'normal') return <MarkdownSourceEditor {...inputs} stateTransfer={stateTransfer} />
  return <LargeMarkdownSafeEditor key={mode} {...inputs} mode={mode} stateTransfer={stateTransfer} />
}

/** An open note keeps its editor until it is far too long for it, and changes it in a pause after all text is saved. */
function useStableMode(note: Note, stateTransfer: SourceStateTransfer): EditorRuntimeMode {
  const [mode, setMode] = useState(() => decideMode(note).mode)
  useEffect(() => {
    const check = () => {
      const needed = decideMode(note)
      if (!isFarBeyondMode(mode, needed.profile)) return
      // The capture is refused, for example, while the editor has text that the note lacks. The
      // check then repeats until it succeeds or is no longer needed.
      if (stateTransfer.tryCapture(noteText(note))) setMode(needed.mode)
      else timer = setTimeout(check, checkDelay)
    }
    let timer = setTimeout(check, checkDelay)
    return () => clearTimeout(timer)
  }, [note, mode, stateTransfer])

  return mode
}

const decideMode = (note: Note) => getCachedRuntimeDecision(note, 'markdown')
