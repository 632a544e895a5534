import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { getRemainingCharacters } from '../../commands/insertMedia'
import type { EditorSession } from '../../editorSession'
import { fillEmptyImageSources } from '../pastedImages'
import type { RtfPicture } from './rtfPictures'
import '@/editor/texts'

interface StoredPictures {
  /** Image addresses, in order; empty for images that couldn't be stored. */
  sources: string[]
  failed: number
}

const maxUploadsAtOnce = 3

/**
 * Uploads the images before they are inserted: embedded ones would be sent with every save. Images that the server
 * refuses are embedded anyway, as long as the note stays below the size limit for editing.
 */
export async function storePictures(session: EditorSession, pictures: readonly RtfPicture[]): Promise<StoredPictures> {
  const total = pictures.length
  const sources = pictures.map(() => '')
  const failedUploads: { index: number; file: File }[] = []
  let done = 0
  const showProgress = () => session.notices.show('converting', t('tiptap.rtfRescueUploading', { done, total }))
  showProgress()
  await forEachConcurrent(
    [...pictures.entries()],
    async ([index, { type, bytes }]) => {
      const name = `pasted-${Date.now()}-${index}.${type === 'image/png' ? 'png' : 'jpg'}`
      const file = new File([bytes], name, { type })
      try {
        sources[index] = (await session.uploadFile(file)).url
      } catch (error) {
        console.warn('[rtfImageUploader] upload failed for pasted image:', error)
        failedUploads.push({ index, file })
      }
      done += 1
      showProgress()
    },
    maxUploadsAtOnce,
  )
  let remainingCharacters = getRemainingCharacters(session)
  for (const { index, file } of failedUploads) {
    const embedded = await readAsDataUrl(file).catch(() => '')
    if (!embedded || embedded.length > remainingCharacters) continue
    remainingCharacters -= embedded.length
    sources[index] = embedded
  }
  return { sources, failed: sources.filter((source) => !source).length }
}

/** Inserts the images into the empty `<img>` elements of the HTML, or after the text if there are none. */
export function joinTextAndPictures(html: string, text: string, sources: readonly string[]): string {
  if (/<img\b/i.test(html)) return fillEmptyImageSources(html, sources)
  const lines = text.split(/\r\n?|\n/).filter((line) => line.trim())
  const content = html.trim() ? html : lines.map((line) => `<p>${escapeHtmlText(line.trim())}</p>`).join('')
  const pictures = sources.filter(Boolean).map((source) => `<p><img src="${source}"></p>`)
  return content.replace(/<\/body>[\s\S]*$/i, '') + pictures.join('')
}
