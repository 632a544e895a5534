import { randomBytes } from 'node:crypto'
import { createResponseRetention } from '../scheduling/storedResponses'
import type { FileStore, IncomingFile } from './fileStore'

interface StagedDownload {
  filename: string
  file: Pick<IncomingFile, 'place' | 'drop'>
  /** Where `place` begins; without it, the folder of the files. */
  folder?: string
}

/** Of one account: each lies on the disk. */
const maxStaged = 20
const keep = createResponseRetention(maxStaged)
const staged = new WeakMap<FileStore, Map<string, StagedDownload>>()

/** Lends a finished export to whoever knows its token, for a while. Browsers save files from an address best. */
export function stageDownload(files: FileStore, download: StagedDownload, userId: string): string {
  const token = randomBytes(32).toString('base64url')
  const downloads = downloadsOf(files)
  downloads.set(token, download)
  keep(userId, () => {
    downloads.delete(token)
    // What is left after all goes at a later start.
    download.file.drop().catch((error) => console.error('An export is still on the disk:', error))
  })
  return token
}

function downloadsOf(files: FileStore): Map<string, StagedDownload> {
  const known = staged.get(files) ?? new Map<string, StagedDownload>()
  staged.set(files, known)
  return known
}

export const findStagedDownload = (files: FileStore, token: string) => downloadsOf(files).get(token)
