import { useState } from 'react'
import type { Note } from '@/api/records'
import { getEditorRuntimeState } from '@/content/runtime'
import { readLocalStorage } from '@/lib/localStorage'
import { type Section, splitIntoSections } from './windowedNote'

const switchTime = 'sorna:tiptap-subdocuments'

export interface CutNote {
  sections: Section[]
  /** What they were cut from. */
  content: string
}

/** Only long notes are edited in sections, and only where this device asks for it. The function ends it. */
export function useNoteSections(note: Note): [CutNote | null, () => void] {
  const [cut, setCut] = useState(() => {
    const { noteId, decision } = getEditorRuntimeState()
    const isWanted = readLocalStorage(switchTime) === '1' && noteId === note.id && decision.mode !== 'normal'
    const sections = isWanted ? splitIntoSections(note) : null
    return sections && { sections, content: note.content }
  })
  return [cut, () => setCut(null)]
}
