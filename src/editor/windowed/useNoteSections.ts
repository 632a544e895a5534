import { useEffect, useRef, useState } from 'react'
import type { Note } from '@/api/records'
import { getEditorRuntimeState } from '@/content/runtime'
import { buildSubdocumentSections, type NoteSection } from '@/content/sections'
import { readChoice } from '@/lib/choices'
import { loadDraft } from '@/offline'
import { useAppActions } from '@/shell/store'
import type { NoteSaver } from '../blockSaver'
import type { SectionRoad } from './windowedNote'

interface CutText {
  /** The text that was cut. Another one needs an editor of its own. */
  content: string
  sections: NoteSection[]
}

interface NoteSections {
  /** null: the note is edited as a whole. */
  text: CutText | null
  road: SectionRoad
  /** For as long as the note stays open. */
  giveUp(): void
}

/** Whether a note is edited in sections, and how its saver follows what they send. */
export function useNoteSections(note: Note, saver: NoteSaver): NoteSections {
  const { setSyncStatus } = useAppActions()
  const [text, setText] = useState(() => cut(note))
  const known = useRef(note.content)
  const [road] = useState<SectionRoad>(() => ({
    kept: (update) => saver.watch(update),
    arrived(commit, written) {
      if (commit.content === written) known.current = commit.content
      saver.arrived({ ...commit, updatedAt: new Date().toISOString() }, written)
    },
    delayed: () => setSyncStatus('error'),
    saveWhole: (update) => saver.saveWholeNote(update),
  }))

  // Somebody else's words: the sections begin anew with them.
  useEffect(() => {
    if (note.content === known.current) return
    known.current = note.content
    setText((before) => before && cut(note))
  }, [note])

  return { text, road, giveUp: () => setText(null) }
}

const SWITCH = 'sorna:tiptap-subdocuments'

/** Only long notes, only where this device asks for it, and only a text that the server has already. */
function cut({ id, content }: Note): CutText | null {
  const { noteId, decision } = getEditorRuntimeState()
  if (readChoice(SWITCH) !== '1' || noteId !== id || decision.mode === 'normal' || loadDraft(id)) return null
  const sections = buildSubdocumentSections(id, content) ?? []
  return sections.length > 1 ? { content, sections } : null
}
