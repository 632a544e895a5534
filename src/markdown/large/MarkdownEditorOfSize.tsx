import { useEffect, useState } from 'react'
import type { Note } from '@/api/records'
import type { EditorRuntimeMode } from '@/content/runtime'
import { getCachedRuntimeDecision } from '@/notes/largeNotePolicy'
import type { SourceEditorInputs } from '../editorInputs'
import { createHandover, type Handover } from '../source/handover'
import { MarkdownSourceEditor } from '../source/MarkdownSourceEditor'
import { noteText } from '../source/sourceSession'
import { LargeMarkdownSafeEditor } from './LargeMarkdownSafeEditor'

const checkDelay = 2500

/** The editor that a Markdown note of this size needs. */
export function MarkdownEditorOfSize(inputs: SourceEditorInputs) {
  const [handover] = useState(createHandover)
  const mode = useSettledMode(inputs.note, handover)
  if (mode === 'normal') return <MarkdownSourceEditor {...inputs} handover={handover} />
  return <LargeMarkdownSafeEditor key={mode} {...inputs} mode={mode} handover={handover} />
}

/** A note that outgrows its editor gets the other one in a pause, once it holds every word: nobody loses the line. */
function useSettledMode(note: Note, handover: Handover): EditorRuntimeMode {
  const [mode, setMode] = useState(() => modeOf(note))
  useEffect(() => {
    const check = () => {
      const next = modeOf(note)
      if (next !== mode && handover.leave(noteText(note))) setMode(next)
    }
    const timer = setTimeout(check, checkDelay)
    return () => clearTimeout(timer)
  }, [note, mode, handover])

  return mode
}

const modeOf = (note: Note) => getCachedRuntimeDecision(note, 'markdown').mode
