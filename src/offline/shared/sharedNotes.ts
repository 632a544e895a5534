import { dropUnplaced, keepOnDiskAlone, readUnplaced, setPlaced } from '../device/diskCopy'
import { isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { readJson, removeKey, storeText } from '../device/storageQuota'

/*
 * What the rest of this folder has to know of notes that are written together, without the code that does it. Their words
 * are in a local copy of the document; here stands whose copy may hold words that the server lacks.
 */

export const sharedMarkPrefix = 'sorna-shared-text:v1:'
/** Notes with words that this device has no room for. */
const unkept = new Set<string>()
const joined = new Set<string>()

export function onSharedNotesChange(listener: () => void): void {
  tellChange = listener
}

let tellChange = () => {}

interface SharedNoteMark {
  noteId: string
  page: string
  /** Words are known to wait. Otherwise the page has typed in the note, and was there to see them arrive. */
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

/** Only this page's memory has them: it must stay open. */
export const listMemoryOnlyNotes = (): readonly string[] => [...unkept]

export function setMemoryOnly(noteId: string, isUnkept: boolean): void {
  if (isUnkept === unkept.has(noteId)) return
  if (isUnkept) unkept.add(noteId)
  else unkept.delete(noteId)
  tellChange()
}

/** The server has all words of these marks. */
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

/** Notes whose words no other page is bringing to the server, each with the pages that left them. */
export function listOrphanedSharedNotes(): Map<string, string[]> {
  const left = new Map<string, string[]>()
  for (const { noteId, page } of readMarks()) {
    if (isOtherPageOpen(page)) continue
    left.set(noteId, [...(left.get(noteId) ?? []), page])
  }
  return left
}

/** Also of a page that died before it knew: its words may be in the copy alone. */
export function hasUnsentSharedText(noteId: string): boolean {
  return readMarks().some(
    (mark) => mark.noteId === noteId && (mark.isWaiting || (mark.page !== pageId && !isOtherPageOpen(mark.page))),
  )
}

// ---- notes that this page has open in their document ----

/** Their text goes by the document alone. */
export const isSharedHere = (noteId: string) => joined.has(noteId)

export function setSharedHere(noteId: string, isShared: boolean): void {
  if (isShared) joined.add(noteId)
  else joined.delete(noteId)
}
