import { inlineText } from '@/i18n/inlineTexts'
import { type ArchivedFile, ArchiveFault, openZipArchive } from '@/lib/zipArchive'

const reasons = {
  noArchive: ['这个文件不是 ZIP 压缩包', 'This file is no ZIP archive.'],
  damaged: [
    '压缩包已损坏或不完整，请重新下载或打包',
    'The archive is damaged or incomplete. Download or pack it again.',
  ],
  locked: [
    '压缩包有密码，请解压后重新打包再导入',
    'The archive has a password. Unpack it, and pack it again without one.',
  ],
} as const

/** An archive that somebody has picked. What is wrong with it is said in their words. */
export async function openPickedArchive(file: Blob): Promise<ArchivedFile[]> {
  const files = await openZipArchive(file).catch(say)
  return files.map((archived) => ({ ...archived, unpack: (type) => archived.unpack(type).catch(say) }))
}

function say(error: unknown): never {
  throw error instanceof ArchiveFault ? new Error(inlineText(reasons[error.reason]), { cause: error }) : error
}
