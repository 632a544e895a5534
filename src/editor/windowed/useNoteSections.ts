import { useState } from 'react'
import type { Note } from '@/api/records'
import { getEditorRuntimeState } from '@/content/runtime'
import { readLocalStorage } from '@/lib/localStorage'
import { type Section, splitIntoSections } from './windowedNote'

const switchTime = 'sorna:tiptap-subdocuments'

export interface CutNote {
  sections: Section[]
  content: string
}

/** Splits a long note into sections, if enabled on this device. The returned function switches to a single editor. */
export function useNoteSections(note: Note): [CutNote | null, () => void] {
  const [cut, setCut] = useState(() => {
    const { noteId, decision } = getEditorRuntimeState()
    const isWanted = readLocalStorage(switchTime) === '1' && noteId === note.id && decision.mode !== 'normal'
    const sections = isWanted ? splitIntoSections(note) : null
    return sections && { sections, content: note.content }
  })
  return [cut, () => setCut(null)]
}
