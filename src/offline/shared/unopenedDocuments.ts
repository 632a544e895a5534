import { areOtherPagesOpen } from '../device/page'
import { getServerScope } from '../device/scope'
import { notesWithUnsentChanges } from '../drafts/unsentText'
import { documentDbPrefix } from '../store/db'
import { getMeta, setMeta } from '../store/lists'
import { hasUnsentSharedText } from './sharedNotes'

/* Deletes the local documents of notes that weren't opened for a month and have no unsent text. */

const maxUnopenedTime = 30 * 86_400_000
/** Delay (ms) after a note was opened, so as not to slow it down. */
const quietDelay = 60_000
let isPlanned = false

export function rememberOpened(noteId: string, userId: string): void {
  void setMeta({ [openedKey(noteId)]: Date.now() })
  if (isPlanned) return
  isPlanned = true
  setTimeout(
    () => forgetUnopenedNotes(userId).catch((error) => console.warn('[offline] old copies stay:', error)),
    quietDelay,
  )
}

const openedKey = (noteId: string) => `noteCopyOpened:${noteId}`

export async function forgetUnopenedNotes(userId: string): Promise<void> {
  // Another window may be using any of them.
  if (areOtherPagesOpen()) return
  const prefix = documentDbPrefix({ server: getServerScope(), userId })
  const names = ((await indexedDB.databases?.()) ?? []).flatMap(({ name }) => name ?? [])
  const unsent = notesWithUnsentChanges()
  const unopened: string[] = []
  for (const noteId of names.flatMap((name) => (name.startsWith(prefix) ? name.slice(prefix.length) : []))) {
    const opened = await getMeta(openedKey(noteId))
    // Databases of earlier versions have no date: their month begins today.
    if (typeof opened !== 'number') await setMeta({ [openedKey(noteId)]: Date.now() })
    else if (Date.now() - opened > maxUnopenedTime && !unsent.has(noteId) && !hasUnsentSharedText(noteId)) {
      unopened.push(noteId)
    }
  }
  const { forgetNotes } = await import('../device/forgetAccounts')
  await forgetNotes(userId, unopened)
}
