import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { charactersLeft } from '../../commands/insertMedia'
import type { EditorSession } from '../../editorSession'
import { fillEmptyImageSources } from '../pastedImages'
import type { RtfPicture } from './rtfPictures'
import '@/editor/texts'

interface PlacedPictures {
  /** In the pictures' order; empty for those that found no place. */
  sources: string[]
  failed: number
}

const maxUploadsAtOnce = 3

/**
 * Uploads the pictures before they stand anywhere: inside the text, each would travel with every save. What the server
 * doesn't take stays in the text after all, as long as the note can still be opened for writing.
 */
export async function placePictures(session: EditorSession, pictures: readonly RtfPicture[]): Promise<PlacedPictures> {
  const total = pictures.length
  const sources = pictures.map(() => '')
  const refused: { index: number; file: File }[] = []
  let done = 0
  const tell = () => session.notices.show('converting', t('tiptap.rtfRescueUploading', { done, total }))
  tell()
  await forEachConcurrent(
    [...pictures.entries()],
    async ([index, { type, bytes }]) => {
      const name = `pasted-${Date.now()}-${index}.${type === 'image/png' ? 'png' : 'jpg'}`
      const file = new File([bytes], name, { type })
      try {
        sources[index] = (await session.uploadFile(file)).url
      } catch (error) {
        console.warn('[rtfImageUploader] upload failed for pasted image:', error)
        refused.push({ index, file })
      }
      done += 1
      tell()
    },
    maxUploadsAtOnce,
  )
  let room = charactersLeft(session)
  for (const { index, file } of refused) {
    const embedded = await readAsDataUrl(file).catch(() => '')
    if (!embedded || embedded.length > room) continue
    room -= embedded.length
    sources[index] = embedded
  }
  return { sources, failed: sources.filter((source) => !source).length }
}

/** The pictures in the places that the HTML keeps for them; behind the text where it keeps none. */
export function joinTextAndPictures(html: string, text: string, sources: readonly string[]): string {
  if (/<img\b/i.test(html)) return fillEmptyImageSources(html, sources)
  const lines = text.split(/\r\n?|\n/).filter((line) => line.trim())
  const words = html.trim() ? html : lines.map((line) => `<p>${escapeHtmlText(line.trim())}</p>`).join('')
  const pictures = sources.filter(Boolean).map((source) => `<p><img src="${source}"></p>`)
  return words.replace(/<\/body>[\s\S]*$/i, '') + pictures.join('')
}
