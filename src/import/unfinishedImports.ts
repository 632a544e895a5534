import { api } from '@/api'
import { randomUuid } from '@/lib/randomUuid'
import { isOtherPageOpen, openUnsentStore, recheckOtherPages } from '@/offline'

/*
 * Ids of the notes of unfinished imports. They are also kept on this device: if the window was closed during an import,
 * a repeated one sends the same ids, and the server skips the notes that it has already stored.
 */

/** Older versions don't store `isFinished`. */
type StoredId = [file: string, id: string, isFinished?: boolean]

interface UnfinishedImport {
  /** Note ids by file, see `reserveIds`. */
  ids: ReadonlyMap<string, string>
  /** Files that are stored. An import of these alone is a new one, with new ids. */
  finishedFiles: ReadonlySet<string>
  forget(): void
}

const store = openUnsentStore<null>('import-ids')
const fileName = 'ids'
/** Milliseconds. An import that is repeated later creates new notes. */
const maxAge = 7 * 86_400_000
const importsOfThisWindow = new Set<UnfinishedImport>()

/**
 * Returns an id for each file. `files`: strings that identify a file and its target. An import that includes unfinished
 * files of an earlier one continues it with the same ids, unless another open window is running that import. Call
 * `release` at the end of the import, with the files that are stored.
 */
export async function reserveIds(files: readonly string[], workspaceId: string) {
  const unfinished = [...(await listInterrupted()), ...importsOfThisWindow]
  const earlier = unfinished.filter(({ ids, finishedFiles }) =>
    files.some((file) => ids.has(file) && !finishedFiles.has(file)),
  )
  const ids = new Map(earlier.flatMap((one) => [...one.ids]))
  if (ids.size > 0) await dropTrashed(ids, workspaceId)
  const finishedFiles = new Set(earlier.flatMap((one) => [...one.finishedFiles]).filter((file) => ids.has(file)))
  for (const file of files) if (!ids.has(file)) ids.set(file, randomUuid())

  const recordId = randomUuid()
  const current: UnfinishedImport = {
    ids,
    finishedFiles,
    forget() {
      importsOfThisWindow.delete(current)
      store.delete(recordId)
      forgetEarlier()
    },
  }
  function forgetEarlier(): void {
    for (const one of earlier) one.forget()
  }
  async function save(): Promise<void> {
    const entries: StoredId[] = [...ids].map(([file, id]) => [file, id, finishedFiles.has(file)])
    // A file, since there may be thousands of ids.
    const isFileSaved = await store.saveFile(recordId, fileName, new Blob([JSON.stringify(entries)]))
    // If storage is full, the earlier records stay until the end of this import.
    if (isFileSaved && store.save(recordId, null)) forgetEarlier()
  }
  async function release(storedFiles: readonly string[]): Promise<void> {
    for (const file of storedFiles) finishedFiles.add(file)
    if ([...ids.keys()].every((file) => finishedFiles.has(file))) current.forget()
    else await save()
  }
  importsOfThisWindow.add(current)
  await save()
  return { ids: ids as ReadonlyMap<string, string>, release }
}

/** Imports of windows that were closed. */
async function listInterrupted(): Promise<UnfinishedImport[]> {
  if (store.list().some(({ page }) => isOtherPageOpen(page))) await recheckOtherPages()
  const interrupted: UnfinishedImport[] = []
  for (const record of store.listOrphaned()) {
    const forget = () => store.delete(record.id, record)
    if (record.savedAt < Date.now() - maxAge) {
      forget()
      continue
    }
    const entries = await readIds(record.id)
    if (!entries) continue
    const ids = new Map(entries.map(([file, id]) => [file, id]))
    const finishedFiles = new Set(entries.flatMap(([file, , isFinished]) => (isFinished ? file : [])))
    interrupted.push({ ids, finishedFiles, forget })
  }
  return interrupted
}

async function readIds(recordId: string): Promise<StoredId[] | null> {
  try {
    const file = await store.readFile(recordId, fileName)
    return file && JSON.parse(await file.text())
  } catch (error) {
    console.warn('[import] an interrupted import can’t be continued:', error)
    return null
  }
}

/** Notes that the user has deleted in the meantime are imported again, with new ids: links would lead to the trash. */
async function dropTrashed(ids: Map<string, string>, workspaceId: string): Promise<void> {
  const trashed = await api.getNotes({ isTrashed: '1', workspaceId }).catch(() => []) // The import reports the failure.
  const trashedIds = new Set(trashed.map(({ id }) => id))
  for (const [file, id] of ids) if (trashedIds.has(id)) ids.delete(file)
}
