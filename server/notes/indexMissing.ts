import type { Services } from '../services'
import { indexNote } from './searchIndex'

const portion = 50
const atWork = new WeakSet<object>()

/**
 * Many notes at once arrive without their place in the search index, which costs more than the notes themselves. It
 * follows here, a few at a time, so that nobody else waits; after a restart it goes on.
 */
export function indexMissing({ db, transaction }: Pick<Services, 'db' | 'transaction'>) {
  if (atWork.has(db)) return
  atWork.add(db)
  const findMissing = db.prepare(
    `SELECT id, title, content, contentText, contentFormat FROM notes
     WHERE NOT EXISTS (SELECT 1 FROM note_search_ids WHERE noteId = notes.id) LIMIT ${portion}`,
  )
  const step = () => {
    if (!db.open) return
    try {
      const notes = findMissing.all() as Parameters<typeof indexNote>[1][]
      transaction(() => {
        for (const note of notes) indexNote(db, note)
      })
      if (notes.length === portion) {
        setTimeout(step, 5).unref()
        return
      }
    } catch (error) {
      console.error('The search index waits for the next start:', error)
    }
    atWork.delete(db)
  }
  setTimeout(step, 5).unref()
}
