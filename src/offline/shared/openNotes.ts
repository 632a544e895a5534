import { getCurrentUserId } from '../store/db'
import { YjsNoteProvider } from './provider'
import { setMemoryOnly } from './sharedNotes'
import { rememberOpened } from './unopened'

/*
 * The documents that this page has open. A note has one, whoever asks for it: the server knows pages, not panes.
 */

interface OpenNote {
  provider: YjsNoteProvider
  users: number
}

/** What was typed last still leaves after its pane has closed. */
const lastWordsTimeout = 10_000
const lookAgainDelay = 5000
const nameKey = 'sorna-self-username'
const open = new Map<string, OpenNote>()

export const isSharedNoteOpen = (noteId: string) => open.has(noteId)

/** Notes that are open here take in what closed windows have left of them. */
export async function takeUnreadOfOpenNotes(): Promise<void> {
  await Promise.all([...open.values()].map(({ provider }) => provider.takeUnread()))
}

/** More than one have asked for it. */
export const isWrittenInBeside = ({ noteId }: YjsNoteProvider) => (open.get(noteId)?.users ?? 0) > 1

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
  const provider = new YjsNoteProvider(noteId, { userId, username: localStorage.getItem(nameKey) ?? '' })
  open.set(noteId, { provider, users: 1 })
  // Whoever comes back to what is written here may do so without the server: by then the browser has this.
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

/** Words that found no room on this device are nowhere else: their document stays until the server or the device has them. */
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
