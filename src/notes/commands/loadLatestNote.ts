import { api } from '@/api'
import type { Note } from '@/api/records'
import { statusOf } from '@/lib/errors'
import { findUnsentText } from '@/offline'
import { openNotes } from '@/shell/openNotes'

/** For exports and conversions: saves text of an open editor first, and includes text that can't reach the server. */
export async function loadLatestNote(noteId: string): Promise<Note> {
  const editorState = await openNotes.flushEdits(noteId)
  if (editorState && !editorState.isSaved) return editorState.note
  try {
    const note = await api.getNote(noteId)
    return { ...note, ...findUnsentText(noteId) }
  } catch (error) {
    const isRefused = (statusOf(error) ?? 0) >= 400
    if (!editorState || isRefused) throw error
    return editorState.note
  }
}
