import { getCurrentUserId } from '../store/db'
import { YjsNoteProvider } from './provider'
import { rememberOpened } from './unopened'

/*
 * The documents that this page has open. A note has one, whoever asks for it: the server knows pages, not panes.
 */

interface OpenNote {
  provider: YjsNoteProvider
  users: number
}

/** What was typed last still leaves after its pane has closed. */
const LAST_WORDS_PATIENCE = 10_000
const NAME_KEY = 'sorna-self-username'

const open = new Map<string, OpenNote>()

export const isSharedNoteOpen = (noteId: string) => open.has(noteId)

/** More than one have asked for it. */
export function isWrittenInBeside({ noteId }: YjsNoteProvider): boolean {
  return (open.get(noteId)?.users ?? 0) > 1
}

/** null: nobody is signed in. Each call ends with one of `closeSharedNote`. */
export function openSharedNote(noteId: string): YjsNoteProvider | null {
  const userId = getCurrentUserId()
  if (!userId) return null
  rememberOpened(noteId, userId)
  const known = open.get(noteId)
  if (known?.provider.user.userId === userId && !known.provider.getRefusal()) {
    known.users += 1
    known.provider.showPresence(true)
    return known.provider
  }
  const provider = new YjsNoteProvider(noteId, { userId, username: localStorage.getItem(NAME_KEY) ?? '' })
  open.set(noteId, { provider, users: 1 })
  return provider
}

export async function closeSharedNote(provider: YjsNoteProvider): Promise<void> {
  const note = open.get(provider.noteId)
  if (note?.provider === provider) {
    note.users -= 1
    if (note.users > 0) return
    const isOnItsWay =
      provider.getDurabilityState().dirty && provider.getStatus() === 'synced' && !provider.getRefusal()
    if (isOnItsWay) {
      provider.showPresence(false)
      await provider.whenStored(LAST_WORDS_PATIENCE)
    }
    if (note.users > 0) return
    if (open.get(provider.noteId) === note) open.delete(provider.noteId)
  }
  provider.destroy()
  provider.doc.destroy()
}
