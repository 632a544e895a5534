import { dropDiskOnly, keepOnlyOnDisk, readDiskOnly, unmarkDiskOnly } from '../device/diskCopy'
import { isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { readJson, removeKey, storeText } from '../device/storageQuota'

/* Notes that may have unsent text in their local documents. Separate from the sync code, which is loaded on demand. */

export const sharedMarkerPrefix = 'sorna-shared-text:v1:'
/** Notes with unsent text that couldn't be stored on this device. */
const memoryOnlyNotes = new Set<string>()
const notesEditedInDocument = new Set<string>()

export function onSharedNotesChange(listener: () => void): void {
  notifyChange = listener
}

let notifyChange = () => {}

interface SharedNoteMarker {
  noteId: string
  page: string
  /** There is unsent text. Otherwise the page has edited the note and is still waiting for the confirmation. */
  isWaiting: boolean
}

export function markSharedNote(noteId: string, isWaiting: boolean): void {
  const mark: SharedNoteMarker = { noteId, page: pageId, isWaiting }
  try {
    storeText(keyOf(mark), JSON.stringify(mark))
    unmarkDiskOnly(keyOf(mark))
  } catch {
    keepOnlyOnDisk(keyOf(mark), JSON.stringify(mark))
  }
  notifyChange()
}

const keyOf = ({ noteId, page }: Pick<SharedNoteMarker, 'noteId' | 'page'>) => `${prefix()}${noteId}:${page}`

const prefix = () => `${sharedMarkerPrefix}${getOfflineScope()}:`

/** Notes whose unsent text is only in this page's memory: the page must stay open. */
export const listMemoryOnlyNotes = (): readonly string[] => [...memoryOnlyNotes]

export function setMemoryOnly(noteId: string, isMemoryOnly: boolean): void {
  if (isMemoryOnly === memoryOnlyNotes.has(noteId)) return
  if (isMemoryOnly) memoryOnlyNotes.add(noteId)
  else memoryOnlyNotes.delete(noteId)
  notifyChange()
}

/** Removes the markers of these pages once the server has their text. */
export function unmarkSharedNote(noteId: string, pages: readonly string[] = [pageId]): void {
  for (const page of pages) {
    removeKey(keyOf({ noteId, page }))
    dropDiskOnly(keyOf({ noteId, page }))
  }
  notifyChange()
}

export function listWaitingSharedNotes(): Set<string> {
  return new Set([...memoryOnlyNotes, ...readMarkers().flatMap(({ noteId, isWaiting }) => (isWaiting ? noteId : []))])
}

function readMarkers(): SharedNoteMarker[] {
  try {
    const userPrefix = prefix()
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(userPrefix))
    const diskOnly = readDiskOnly(userPrefix).map((text) => JSON.parse(text) as SharedNoteMarker)
    return [...keys.map((key) => readJson<SharedNoteMarker>(key)).filter((mark) => mark !== null), ...diskOnly]
  } catch {
    return []
  }
}

export const countWaitingSharedNotes = () => listWaitingSharedNotes().size

/** Notes with unsent text that no other open page sends, with the pages that wrote it. */
export function listOrphanedSharedNotes(): Map<string, string[]> {
  const orphaned = new Map<string, string[]>()
  for (const { noteId, page } of readMarkers()) {
    if (isOtherPageOpen(page)) continue
    orphaned.set(noteId, [...(orphaned.get(noteId) ?? []), page])
  }
  return orphaned
}

/** Whether the local document may have unsent text, including that of a page that was closed before a confirmation. */
export function hasUnsentSharedText(noteId: string): boolean {
  return readMarkers().some(
    (mark) => mark.noteId === noteId && (mark.isWaiting || (mark.page !== pageId && !isOtherPageOpen(mark.page))),
  )
}

// ---- notes that this page edits in their shared document ----

/** Whether the note's text is saved only through its shared document. */
export const isEditedInDocument = (noteId: string) => notesEditedInDocument.has(noteId)

export function setEditedInDocument(noteId: string, isEdited: boolean): void {
  if (isEdited) notesEditedInDocument.add(noteId)
  else notesEditedInDocument.delete(noteId)
}
