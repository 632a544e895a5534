/*
 * Renders one of two editors, depending on a mode that is kept in state and not derived anew on
 * each render. After a delay, the hook compares that mode with the current decision, and changes
 * it only if the note is far beyond it and `leave` agrees. If `leave` declines, the check is
 * scheduled again.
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

export function MarkdownEditorOfSize(inputs: SourceEditorInputs) {
  const [handover] = useState(createSourceStateTransfer)
  const mode = useSettledMode(inputs.note, handover)
  if (mode === 'normal') return <MarkdownSourceEditor {...inputs} handover={handover} />
  return <LargeMarkdownSafeEditor key={mode} {...inputs} mode={mode} handover={handover} />
}

/**
 * An open note keeps its editor until it is far too long for it. The editor is then replaced during a pause in typing,
 * after all text is saved.
 */
function useSettledMode(note: Note, handover: SourceStateTransfer): EditorRuntimeMode {
  const [mode, setMode] = useState(() => decide(note).mode)
  useEffect(() => {
    const check = () => {
      const needed = decide(note)
      if (!isFarBeyondMode(mode, needed.profile)) return
      if (handover.leave(noteText(note))) setMode(needed.mode)
      else timer = setTimeout(check, checkDelay)
    }
    // `check` uses `timer` above its declaration, which works because it first runs after this
    // assignment. The cleanup clears whichever timer was set last, including a repeated one.
    let timer = setTimeout(check, checkDelay)
    return () => clearTimeout(timer)
  }, [note, mode, handover])

  return mode
}

const decide = (note: Note) => getCachedRuntimeDecision(note, 'markdown')
