import { areOthersOpen } from '../device/page'
import { getServerScope } from '../device/scope'
import { notesWithUnsentChanges } from '../drafts/unsent'
import { documentDbPrefix } from '../store/db'
import { getMeta, setMeta } from '../store/lists'
import { hasUnsentSharedText } from './sharedNotes'

/*
 * Every note that is written together leaves a small database behind. After a month in which nobody opened it, it is only
 * in the way: the server has its words.
 */

const maxUnopenedTime = 30 * 86_400_000
/** Whoever has just opened a note wants to read it. */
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
  // Another window may have any of them open.
  if (areOthersOpen()) return
  const prefix = documentDbPrefix({ server: getServerScope(), userId })
  const names = ((await indexedDB.databases?.()) ?? []).flatMap(({ name }) => name ?? [])
  const unsent = notesWithUnsentChanges()
  const unopened: string[] = []
  for (const noteId of names.flatMap((name) => (name.startsWith(prefix) ? name.slice(prefix.length) : []))) {
    const opened = await getMeta(openedKey(noteId))
    // Of earlier versions nobody knows: their month begins today.
    if (typeof opened !== 'number') await setMeta({ [openedKey(noteId)]: Date.now() })
    else if (Date.now() - opened > maxUnopenedTime && !unsent.has(noteId) && !hasUnsentSharedText(noteId)) {
      unopened.push(noteId)
    }
  }
  const { forgetNotes } = await import('../device/forgetAccounts')
  await forgetNotes(userId, unopened)
}
