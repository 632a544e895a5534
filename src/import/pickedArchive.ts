import { t } from '@/i18n'
import { type ArchivedFile, BrokenArchiveError, openZipArchive } from '@/lib/zipArchive'
import './texts'

export async function openPickedArchive(file: Blob): Promise<ArchivedFile[]> {
  const files = await openZipArchive(file).catch(throwTranslated)
  return files.map((archived) => ({
    ...archived,
    unpack: () => archived.unpack().catch(throwTranslated),
    read: () => archived.read().catch(throwTranslated),
  }))
}

function throwTranslated(error: unknown): never {
  throw error instanceof BrokenArchiveError ? new Error(t(`pickedArchive.${error.reason}`), { cause: error }) : error
}
