import { dateKeyFromToday } from '@/lib/dateKeys'
import { joinLeft } from '@/lib/joinLeft'
import { openShelf } from '@/offline'

/** What is typed for a day, until it is ticked. */
const shelf = openShelf<{ note: string; day: string }>('habit-notes')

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
  const notes = [...left.map(({ words }) => words), ...(own?.day === today ? [own] : [])].map(({ note }) => note)

  function dropLeft(): void {
    for (const record of left) shelf.drop(habitId, record)
    left = []
  }
  return {
    /** undefined: nothing was typed. */
    text: notes.length === 0 ? undefined : notes.reduce((one, other) => joinLeft(one, other, ' ')),
    keep(note: string) {
      if (shelf.keep(habitId, { note, day: dateKeyFromToday() })) dropLeft()
    },
    /** The server has `note`. Somebody may have typed on since. */
    drop(note = shelf.read(habitId)?.note) {
      if (shelf.read(habitId)?.note === note) shelf.drop(habitId)
      dropLeft()
    },
  }
}
