/*
 * Connects user commands on library files (delete, copy a link, download) to dialogs, the
 * clipboard and messages. The deletion dialog builds its text from the uses of a file, while the
 * other two report their outcome as toasts. Nothing is deleted here: the caller gets the user's
 * answer and has to act on it.
 */
import { resolveAttachmentUrl } from '@/api'
import type { FileDetails, LibraryFile } from '@/api/routes/files'
import { resolvedLanguage, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { downloadAttachment } from './download'
import {
  buildFileLinkText,
  buildImageLinkText,
  directLinkOf,
  getImageLinkFormatLabel,
  type ImageLinkFormat,
  isDisplayableImage,
} from './links'
import './texts'

const maxNamedUses = 10
const maxUseTitle = 40

/** Asks before deleting a file, and lists where it is used. `file` is undefined if its details can't be loaded. */
export function confirmFileDeletion(file?: FileDetails): Promise<boolean> {
  // Without details, or if no use is known, the first part is empty and gets filtered out, so the
  // dialog shows just the general text without blank lines above it.
  return showConfirmDialog({
    title: t('files.deleteTitle'),
    description: [file && describeUses(file), t('files.deleteText')].filter(Boolean).join('\n\n'),
    confirmText: t('common.delete'),
    danger: true,
  })
}

function describeUses({ references = [], otherUses = [], hasHiddenUses }: FileDetails): string {
  // A title of 40 characters stays whole; one of 41 is cut to 40 plus an ellipsis.
  const shorten = (text: string) => (text.length > maxUseTitle ? `${text.slice(0, maxUseTitle)}…` : text)
  const uses = [
    ...references.map(({ title }) => t('files.useOfNote', { title: shorten(title || t('files.untitled')) })),
    ...otherUses.map((use) =>
      t(use.kind === 'task' ? 'files.useOfTask' : 'files.useOfMoment', { title: shorten(titleOfUse(use)) }),
    ),
  ]
  // `slice` returns a new array, so the entries pushed below don't change `uses`. With 13 uses,
  // ten are named and the next line adds a count of 3.
  const listed = uses.slice(0, maxNamedUses)
  if (uses.length > listed.length) listed.push(t('files.moreUses', { count: uses.length - listed.length }))
  // This is added even if nothing else is listed, so a use that the user may not see still leads
  // to a warning.
  if (hasHiddenUses) listed.push(t('files.hiddenUses'))
  return listed.length > 0 ? t('files.usedBy', { uses: new Intl.ListFormat(resolvedLanguage()).format(listed) }) : ''
}

export function titleOfUse({ kind, text }: NonNullable<FileDetails['otherUses']>[number]): string {
  return text || t(kind === 'task' ? 'files.untitled' : 'files.momentWithoutText')
}

/** Copies the public link of a file. Returns whether that succeeded. */
export async function copyDirectLink(file: LibraryFile, format: ImageLinkFormat): Promise<boolean> {
  const link = directLinkOf(file)
  if (!link) {
    toast.error(t('files.noDirectLink'))
    return false
  }
  const buildLink = isDisplayableImage(file.mimeType) ? buildImageLinkText : buildFileLinkText
  const isCopied = await copyTextToClipboard(buildLink(format, link, file.filename))
  if (isCopied) toast.success(t('files.copied', { format: getImageLinkFormatLabel(format) }))
  else toast.error(t('files.copyFailed'))
  return isCopied
}

/** Downloads a file. Reports errors to the user and never rejects. */
export async function saveFile(file: LibraryFile): Promise<void> {
  try {
    // The `await` is needed so that a rejected download ends up in the `catch` below.
    await downloadAttachment(resolveAttachmentUrl(file.url), file.filename || `file-${file.id}`)
  } catch (error) {
    console.error('[FileManager] download failed:', error)
    toast.error(t('files.downloadFailed', { message: messageOf(error, t('files.unknownError')) }))
  }
}
