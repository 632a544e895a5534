import { randomUUID } from 'node:crypto'
import type { Readable } from 'node:stream'
import { codeOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import type { ReceivedFile } from '../files/attachments'
import { createPendingFiles } from '../files/pendingFiles'
import type { ImportContext } from './notes'

export interface ImportedFile {
  bytes: Uint8Array | Readable
  filename: string
  mimeType: string
}

export interface ImportedFiles {
  /** Pass these to `storeImportedNotes`, which stores their records. */
  files: ReceivedFile[]
  urls: Map<string, string>
  failed: string[]
  /** Deletes the files. Call if the notes can't be stored. */
  discard(): Promise<void>
}

/** Files that can't be read are listed in `failed`. Only errors of this server's disk or database throw. */
export async function importFiles(
  { services, attachments }: Pick<ImportContext, 'services' | 'attachments'>,
  sources: Iterable<string>,
  open: (source: string) => Promise<ImportedFile>,
  onProgress: (done: number, total: number, source: string) => void = () => {},
): Promise<ImportedFiles> {
  const pendingFiles = createPendingFiles(services)
  const ids = new Map([...new Set(sources)].map((source) => [source, randomUUID() as string]))
  pendingFiles.register(ids.values())
  const result: ImportedFiles = {
    files: [],
    urls: new Map(),
    failed: [],
    discard: () => pendingFiles.discard(ids.values()),
  }
  let done = 0
  let failure: unknown
  try {
    await forEachConcurrent([...ids], async ([source, id]) => {
      if (failure) return
      onProgress(done, ids.size, source)
      try {
        const { bytes, filename, mimeType } = await open(source)
        result.files.push(await attachments.receiveContent(bytes, { id, filename, mimeType }))
        result.urls.set(source, `/api/attachments/${id}`)
      } catch (error) {
        if (isServerFault(error)) {
          // Thrown after the other downloads have ended, so that their files are deleted as well.
          failure = error
          return
        }
        await pendingFiles.discard([id])
        result.failed.push(source)
      }
      done += 1
    })
    if (failure) throw failure
    return result
  } catch (error) {
    await result.discard()
    throw error
  }
}

/** Errors of this server's disk or database, not of the source. */
const isServerFault = (error: unknown) => /^(?:ENOSPC|EDQUOT|EIO|SQLITE)/.test(codeOf(error) ?? '')
