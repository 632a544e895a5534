import { useCallback, useEffect, useState } from 'react'
import type { Note } from '@/api/records'
import { findShownNote, useAppValue } from '@/shell/store'

type CommentedNote = Pick<Note, 'id' | 'title' | 'permission' | 'contentFormat'>

/** The note whose comments the panel shows: the active one, or one chosen since, for example in the split pane. */
export function useCommentedNote(): { note: CommentedNote | null; chooseNote(note: CommentedNote): void } {
  const active = useAppValue((state) => pickFields(state.activeNote))
  const [chosen, setChosen] = useState<CommentedNote | null>(null)
  const activeId = active?.id
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note was opened
  useEffect(() => setChosen(null), [activeId])
  // Title and permission may change.
  const shown = useAppValue((state) => pickFields(chosen && findShownNote(state, chosen.id)))
  const chooseNote = useCallback((note: CommentedNote) => setChosen(pickFields(note)), [])
  return { note: shown ?? chosen ?? active, chooseNote }
}

function pickFields(note: CommentedNote | null): CommentedNote | null {
  if (!note) return null
  const { id, title, permission, contentFormat } = note
  return { id, title, permission, contentFormat }
}
