import { randomBytes } from 'node:crypto'
import type { FileStore, IncomingFile } from './fileStore'

interface StagedDownload {
  filename: string
  file: Pick<IncomingFile, 'place' | 'drop'>
  /** Where `place` begins; without it, the folder of the files. */
  folder?: string
}

const keptFor = 60 * 60_000
const staged = new WeakMap<FileStore, Map<string, StagedDownload>>()

/** Lends a finished export to whoever knows its token, for an hour. Browsers save files from an address best. */
export function stageDownload(files: FileStore, download: StagedDownload): string {
  const token = randomBytes(32).toString('base64url')
  const downloads = downloadsOf(files)
  downloads.set(token, download)
  setTimeout(() => {
    downloads.delete(token)
    // What is left after all goes at a later start.
    download.file.drop().catch((error) => console.error('An export is still on the disk:', error))
  }, keptFor).unref()
  return token
}

function downloadsOf(files: FileStore): Map<string, StagedDownload> {
  const known = staged.get(files) ?? new Map<string, StagedDownload>()
  staged.set(files, known)
  return known
}

export const findStagedDownload = (files: FileStore, token: string) => downloadsOf(files).get(token)
