import { getCurrentUserId } from '../store/db'
import { YjsNoteProvider } from './provider'
import { setMemoryOnly } from './sharedNotes'
import { rememberOpened } from './unopenedDocuments'

/* The open documents of this page. All panes that show a note share one, since the server distinguishes only pages. */

interface OpenNote {
  provider: YjsNoteProvider
  useCount: number
}

/** After its pane is closed, a document stays open for up to this time (ms) to send the last changes. */
const lastChangesTimeout = 10_000
const retryDelay = 5000
const usernameKey = 'sorna-self-username'
const openNotes = new Map<string, OpenNote>()

export const isSharedNoteOpen = (noteId: string) => openNotes.has(noteId)

/** Loads text that closed windows have left into the open documents. */
export async function loadUnreadTexts(): Promise<void> {
  await Promise.all([...openNotes.values()].map(({ provider }) => provider.loadUnreadText()))
}

/** Whether the document has another user, such as an open pane. */
export const isUsedElsewhere = ({ noteId }: YjsNoteProvider) => (openNotes.get(noteId)?.useCount ?? 0) > 1

/** Returns null if no user is signed in. Call `closeSharedNote` once for each call. */
export function openSharedNote(noteId: string): YjsNoteProvider | null {
  const userId = getCurrentUserId()
  if (!userId) return null
  rememberOpened(noteId, userId)
  const existing = openNotes.get(noteId)
  if (existing?.provider.user.userId === userId && !existing.provider.getRefusal()) {
    existing.useCount += 1
    existing.provider.showPresence(true)
    return existing.provider
  }
  const provider = new YjsNoteProvider(noteId, { userId, username: localStorage.getItem(usernameKey) ?? '' })
  openNotes.set(noteId, { provider, useCount: 1 })
  // Preload this module: the note may be opened again while the server can't be reached.
  import('./unsentSharedText').catch(() => {})
  return provider
}

export async function closeSharedNote(provider: YjsNoteProvider): Promise<void> {
  const note = openNotes.get(provider.noteId)
  if (note?.provider === provider) {
    note.useCount -= 1
    if (note.useCount > 0) return
    const isSending = provider.getDurabilityState().dirty && provider.getStatus() === 'synced' && !provider.getRefusal()
    if (isSending) {
      provider.showPresence(false)
      await provider.whenStored(lastChangesTimeout)
    }
    await keepOpenUntilStored(note)
    if (note.useCount > 0) return
    if (openNotes.get(provider.noteId) === note) openNotes.delete(provider.noteId)
  }
  provider.destroy()
  provider.doc.destroy()
}

/** Keeps a document open whose text couldn't be stored on this device, until the server or the device has it. */
async function keepOpenUntilStored(note: OpenNote): Promise<void> {
  const { provider } = note
  const mustStayOpen = () => note.useCount === 0 && !provider.isSafeToClose && !provider.getRefusal()
  if (!mustStayOpen()) return
  provider.showPresence(false)
  setMemoryOnly(provider.noteId, true)
  while (mustStayOpen()) {
    await provider.whenStored(retryDelay)
    if (!provider.isSafeToClose) await provider.copy.storeIfIncomplete()
  }
  setMemoryOnly(provider.noteId, false)
}
