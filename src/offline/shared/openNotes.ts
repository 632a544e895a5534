import { getCurrentUserId } from '../store/db'
import { YjsNoteProvider } from './provider'
import { setMemoryOnly } from './sharedNotes'
import { rememberOpened } from './unopened'

/* The open documents of this page. All panes that show a note share one, since the server distinguishes only pages. */

interface OpenNote {
  provider: YjsNoteProvider
  users: number
}

/** After its pane is closed, a document stays open for up to this time (ms) to send the last changes. */
const lastWordsTimeout = 10_000
const lookAgainDelay = 5000
const nameKey = 'sorna-self-username'
const open = new Map<string, OpenNote>()

export const isSharedNoteOpen = (noteId: string) => open.has(noteId)

/** Loads text that closed windows have left into the open documents. */
export async function takeUnreadOfOpenNotes(): Promise<void> {
  await Promise.all([...open.values()].map(({ provider }) => provider.takeUnread()))
}

/** Whether the document has another user, such as an open pane. */
export const isWrittenInBeside = ({ noteId }: YjsNoteProvider) => (open.get(noteId)?.users ?? 0) > 1

/** Returns null if no user is signed in. Call `closeSharedNote` once for each call. */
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
  const provider = new YjsNoteProvider(noteId, { userId, username: localStorage.getItem(nameKey) ?? '' })
  open.set(noteId, { provider, users: 1 })
  // Preload this module: the note may be opened again while the server can't be reached.
  import('./unsentSharedText').catch(() => {})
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
      await provider.whenStored(lastWordsTimeout)
    }
    await holdUntilSafe(note)
    if (note.users > 0) return
    if (open.get(provider.noteId) === note) open.delete(provider.noteId)
  }
  provider.destroy()
  provider.doc.destroy()
}

/** Keeps a document open whose text couldn't be stored on this device, until the server or the device has it. */
async function holdUntilSafe(note: OpenNote): Promise<void> {
  const { provider } = note
  const isAlone = () => note.users === 0 && !provider.isKept && !provider.getRefusal()
  if (!isAlone()) return
  provider.showPresence(false)
  setMemoryOnly(provider.noteId, true)
  while (isAlone()) {
    await provider.whenStored(lookAgainDelay)
    if (!provider.isKept) await provider.copy.tryAgain()
  }
  setMemoryOnly(provider.noteId, false)
}
