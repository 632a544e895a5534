import { t } from '@/i18n'
import { type ArchivedFile, BrokenArchiveError, openZipArchive } from '@/lib/zipArchive'
import './texts'

/** Opens an archive that the user has picked. Errors have messages in the user's language. */
export async function openPickedArchive(file: Blob): Promise<ArchivedFile[]> {
  const files = await openZipArchive(file).catch(say)
  return files.map((archived) => ({
    ...archived,
    unpack: () => archived.unpack().catch(say),
    read: () => archived.read().catch(say),
  }))
}

function say(error: unknown): never {
  throw error instanceof BrokenArchiveError ? new Error(t(`pickedArchive.${error.reason}`), { cause: error }) : error
}
