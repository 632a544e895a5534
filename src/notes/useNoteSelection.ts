import { useCallback, useEffect, useMemo, useState } from 'react'
import type { NoteListItem } from '@/api/records'
import { useLatest } from '@/lib/useLatest'
import { useLayer } from '@/ui/layers'

type SelectingClick = Pick<MouseEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>

interface NoteSelection {
  ids: ReadonlySet<string>
  /** Updates the selection for a click. Returns `false` when the click opens the note instead. */
  click(noteId: string, event: SelectingClick): boolean
  clear(): void
}

interface Selected {
  ids: ReadonlySet<string>
  /** The note at which a range selection starts. */
  anchor: string | null
}

const emptySelection: Selected = { ids: new Set(), anchor: null }

/** Escape, the phone's back button and a new `resetKey` clear the selection. */
export function useNoteSelection(rows: readonly NoteListItem[], resetKey: string): NoteSelection {
  const [selected, setSelected] = useState(emptySelection)
  const latest = useLatest({ rows, selected })
  const clear = useCallback(() => setSelected(emptySelection), [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key clears the selection
  useEffect(clear, [resetKey, clear])

  useLayer(selected.ids.size > 0, clear, 'page')

  const click = useCallback((noteId: string, event: SelectingClick) => {
    const next = selectByClick(latest.current.rows, latest.current.selected, noteId, event)
    setSelected(next ?? { ids: emptySelection.ids, anchor: noteId })
    return next !== null
  }, [])

  return useMemo(() => ({ ids: selected.ids, click, clear }), [selected.ids, click, clear])
}

/** The selection after a click, or `null` for a click that opens the note. */
export function selectByClick(
  rows: readonly NoteListItem[],
  { ids, anchor }: Selected,
  noteId: string,
  { ctrlKey, metaKey, shiftKey }: SelectingClick,
): Selected | null {
  const next = new Set(ids)
  if (ctrlKey || metaKey) {
    if (!next.delete(noteId)) next.add(noteId)
    return { ids: next, anchor: noteId }
  }
  if (!shiftKey || !anchor || anchor === noteId) return null
  const ends = [anchor, noteId].map((id) => rows.findIndex((row) => row.id === id)).sort((a, b) => a - b)
  const [from = -1, to = -1] = ends
  if (from < 0) return null
  for (const row of rows.slice(from, to + 1)) next.add(row.id)
  return { ids: next, anchor: noteId }
}
