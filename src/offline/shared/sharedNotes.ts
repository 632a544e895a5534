import { dropUnplaced, keepOnDiskAlone, readUnplaced, setPlaced } from '../device/diskCopy'
import { isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { readJson, removeKey, storeText } from '../device/storageQuota'

/*
 * Tracks which collaboratively edited notes may have unsent text in their local documents. Kept separate from the sync
 * code, which is only loaded on demand.
 */

export const sharedMarkPrefix = 'sorna-shared-text:v1:'
/** Notes with unsent text that couldn't be stored on this device. */
const unkept = new Set<string>()
const joined = new Set<string>()

export function onSharedNotesChange(listener: () => void): void {
  tellChange = listener
}

let tellChange = () => {}

interface SharedNoteMark {
  noteId: string
  page: string
  /** There is unsent text. Otherwise the page has edited the note and is still waiting for the confirmation. */
  isWaiting: boolean
}

export function markSharedNote(noteId: string, isWaiting: boolean): void {
  const mark: SharedNoteMark = { noteId, page: pageId, isWaiting }
  try {
    storeText(keyOf(mark), JSON.stringify(mark))
    setPlaced(keyOf(mark))
  } catch {
    keepOnDiskAlone(keyOf(mark), JSON.stringify(mark))
  }
  tellChange()
}

const keyOf = ({ noteId, page }: Pick<SharedNoteMark, 'noteId' | 'page'>) => `${prefix()}${noteId}:${page}`

const prefix = () => `${sharedMarkPrefix}${getOfflineScope()}:`

/** Notes whose unsent text is only in this page's memory: the page must stay open. */
export const listMemoryOnlyNotes = (): readonly string[] => [...unkept]

export function setMemoryOnly(noteId: string, isUnkept: boolean): void {
  if (isUnkept === unkept.has(noteId)) return
  if (isUnkept) unkept.add(noteId)
  else unkept.delete(noteId)
  tellChange()
}

/** Removes the markers of these pages once the server has their text. */
export function unmarkSharedNote(noteId: string, pages: readonly string[] = [pageId]): void {
  for (const page of pages) {
    removeKey(keyOf({ noteId, page }))
    dropUnplaced(keyOf({ noteId, page }))
  }
  tellChange()
}

export function listWaitingSharedNotes(): Set<string> {
  return new Set([...unkept, ...readMarks().flatMap(({ noteId, isWaiting }) => (isWaiting ? noteId : []))])
}

function readMarks(): SharedNoteMark[] {
  try {
    const own = prefix()
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(own))
    const unplaced = readUnplaced(own).map((text) => JSON.parse(text) as SharedNoteMark)
    return [...keys.map((key) => readJson<SharedNoteMark>(key)).filter((mark) => mark !== null), ...unplaced]
  } catch {
    return []
  }
}

export const countWaitingSharedNotes = () => listWaitingSharedNotes().size

/** Notes with unsent text that no other open page sends, with the pages that wrote it. */
export function listOrphanedSharedNotes(): Map<string, string[]> {
  const left = new Map<string, string[]>()
  for (const { noteId, page } of readMarks()) {
    if (isOtherPageOpen(page)) continue
    left.set(noteId, [...(left.get(noteId) ?? []), page])
  }
  return left
}

/** Whether the local document may have unsent text, including that of a page that was closed before a confirmation. */
export function hasUnsentSharedText(noteId: string): boolean {
  return readMarks().some(
    (mark) => mark.noteId === noteId && (mark.isWaiting || (mark.page !== pageId && !isOtherPageOpen(mark.page))),
  )
}

// ---- notes that this page edits in their shared document ----

/** Whether the note's text is saved only through its shared document. */
export const isSharedHere = (noteId: string) => joined.has(noteId)

export function setSharedHere(noteId: string, isShared: boolean): void {
  if (isShared) joined.add(noteId)
  else joined.delete(noteId)
}
