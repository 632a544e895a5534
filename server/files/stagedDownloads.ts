import { randomBytes } from 'node:crypto'
import { createResponseRetention } from '../scheduling/storedResponses'
import type { FileStore, IncomingFile } from './fileStore'

interface StagedDownload {
  filename: string
  file: Pick<IncomingFile, 'relativePath' | 'discard'>
  /** The folder that `relativePath` is relative to. Default: the file store's. */
  folder?: string
}

/** Per user, since each download uses disk space. */
const maxStaged = 20
const retainDownload = createResponseRetention(maxStaged)
const downloadsByStore = new WeakMap<FileStore, Map<string, StagedDownload>>()

/** Makes an export available for a while to anyone with the returned token, so that browsers can download it by URL. */
export function stageDownload(files: FileStore, download: StagedDownload, userId: string): string {
  const token = randomBytes(32).toString('base64url')
  const downloads = downloadsOf(files)
  downloads.set(token, download)
  retainDownload(userId, () => {
    downloads.delete(token)
    // A later start of the server deletes the file if this fails.
    download.file.discard().catch((error) => console.error('An export could not be deleted:', error))
  })
  return token
}

function downloadsOf(files: FileStore): Map<string, StagedDownload> {
  const storeDownloads = downloadsByStore.get(files) ?? new Map<string, StagedDownload>()
  downloadsByStore.set(files, storeDownloads)
  return storeDownloads
}

export const findStagedDownload = (files: FileStore, token: string) => downloadsOf(files).get(token)
