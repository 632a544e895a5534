import { dateKeyFromToday } from '@/lib/dateKeys'
import { joinLeft } from '@/lib/joinLeft'
import { randomUuid } from '@/lib/randomUuid'
import { openShelf } from '@/offline'

export interface TypedNote {
  note: string
  /** The note that it was made of, and what tells it from what is typed later (`server/requests/lastSent.ts`). */
  base: string
  writer: string
}

/** What is typed for a day, until it is ticked. Notes of earlier versions have no base. */
const shelf = openShelf<Pick<TypedNote, 'note'> & Partial<TypedNote> & { day: string }>('habit-notes')

/**
 * A habit's note as it stands in a window. What closed windows have left is only shown: the list shows every habit, and
 * whoever wrote may look in another window. It goes once somebody has gone on with it, or ticked.
 */
export function openTypedNote(habitId: string) {
  const today = dateKeyFromToday()
  let left = shelf.listLeft(habitId)
  for (const record of left) if (record.words.day !== today) shelf.drop(habitId, record)
  left = left.filter(({ words }) => words.day === today)
  const own = shelf.read(habitId)
  if (own && own.day !== today) shelf.drop(habitId)
  const typed = [...left.map(({ words }) => words), ...(own?.day === today ? [own] : [])]
  const [first] = typed

  function dropLeft(): void {
    for (const record of left) shelf.drop(habitId, record)
    left = []
  }
  return {
    /** null: nothing was typed. */
    typed: first
      ? {
          note: typed.map(({ note }) => note).reduce((one, other) => joinLeft(one, other, ' ')),
          base: first.base ?? '',
          writer: first.writer ?? randomUuid(),
        }
      : null,
    keep(note: TypedNote) {
      if (shelf.keep(habitId, { ...note, day: dateKeyFromToday() })) dropLeft()
    },
    /** The server has `note`. Somebody may have typed on since. */
    drop(note = shelf.read(habitId)?.note) {
      if (shelf.read(habitId)?.note === note) shelf.drop(habitId)
      dropLeft()
    },
  }
}
