/*
 * Opens a picked archive and passes on its entries, with translated messages for broken archives
 * both on opening and later, when an entry is unpacked or read; other errors pass unchanged.
 */
import { t } from '@/i18n'
import { type ArchivedFile, BrokenArchiveError, openZipArchive } from '@/lib/zipArchive'
import './texts'

export async function openPickedArchive(file: Blob): Promise<ArchivedFile[]> {
  const files = await openZipArchive(file).catch(throwTranslated)
  return files.map((archivedFile) => ({
    ...archivedFile,
    unpack: () => archivedFile.unpack().catch(throwTranslated),
    read: () => archivedFile.read().catch(throwTranslated),
  }))
}

function throwTranslated(error: unknown): never {
  throw error instanceof BrokenArchiveError ? new Error(t(`pickedArchive.${error.reason}`), { cause: error }) : error
}
