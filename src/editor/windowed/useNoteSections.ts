import { useState } from 'react'
import type { Note } from '@/api/records'
import { getEditorRuntimeState } from '@/content/runtime'
import { readLocalStorage } from '@/lib/localStorage'
import { type Section, splitIntoSections } from './windowedNote'

const settingKey = 'sorna:tiptap-subdocuments'

export interface SplitNote {
  sections: Section[]
  content: string
}

/** Splits a long note into sections, if enabled on this device. The returned function switches to a single editor. */
export function useNoteSections(note: Note): [SplitNote | null, () => void] {
  const [splitNote, setSplitNote] = useState(() => {
    const { noteId, decision } = getEditorRuntimeState()
    const isEnabled = readLocalStorage(settingKey) === '1' && noteId === note.id && decision.mode !== 'normal'
    const sections = isEnabled ? splitIntoSections(note) : null
    return sections && { sections, content: note.content }
  })
  return [splitNote, () => setSplitNote(null)]
}
