import { randomUUID } from 'node:crypto'
import type { Readable } from 'node:stream'
import { codeOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { createArrivals } from '../files/arrivingFiles'
import type { ArrivedFile } from '../files/attachments'
import type { ImportContext } from './notes'

export interface BroughtFile {
  bytes: Uint8Array | Readable
  filename: string
  mimeType: string
}

export interface BroughtFiles {
  /** Pass these to `storeImportedNotes`, which stores their records. */
  files: ArrivedFile[]
  /** The new URL of each file, by source. */
  places: Map<string, string>
  failed: string[]
  /** Deletes the files. Call if the notes can't be stored. */
  giveUp(): Promise<void>
}

/**
 * Copies the files of an import to the disk, before its notes are stored. Files that can't be read are listed in `failed`.
 * Only errors of this server's disk or database throw.
 */
export async function bringFiles(
  { services, attachments }: Pick<ImportContext, 'services' | 'attachments'>,
  sources: Iterable<string>,
  open: (source: string) => Promise<BroughtFile>,
  onNext: (done: number, total: number, source: string) => void = () => {},
): Promise<BroughtFiles> {
  const arrivals = createArrivals(services)
  const ids = new Map([...new Set(sources)].map((source) => [source, randomUUID() as string]))
  arrivals.expect(ids.values())
  const result: BroughtFiles = {
    files: [],
    places: new Map(),
    failed: [],
    giveUp: () => arrivals.giveUp(ids.values()),
  }
  let done = 0
  let failure: unknown
  try {
    await forEachConcurrent([...ids], async ([source, id]) => {
      if (failure) return
      onNext(done, ids.size, source)
      try {
        const { bytes, filename, mimeType } = await open(source)
        result.files.push(await attachments.arrive(bytes, { id, filename, mimeType }))
        result.places.set(source, `/api/attachments/${id}`)
      } catch (error) {
        if (isOwnFault(error)) {
          // Thrown after the other downloads have ended, so that their files are deleted as well.
          failure = error
          return
        }
        await arrivals.giveUp([id])
        result.failed.push(source)
      }
      done += 1
    })
    if (failure) throw failure
    return result
  } catch (error) {
    await result.giveUp()
    throw error
  }
}

/** Errors of this server's disk or database, not of the source. */
const isOwnFault = (error: unknown) => /^(?:ENOSPC|EDQUOT|EIO|SQLITE)/.test(codeOf(error) ?? '')
