import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { convertDocx } from './convertDocx'
import { replaceDocxImageSources, restoreNoteFormatting } from './importedHtml'

/** Converts a Word file to HTML with embedded images, for imports that contain Word files. */
export async function docxToHtml(file: Blob): Promise<string> {
  const { html, images } = await convertDocx(new Uint8Array(await file.arrayBuffer()))
  const dataUrls = images.map(
    async ({ id, contentType, buffer }) =>
      [id, await readAsDataUrl(new Blob([buffer], { type: contentType }))] as const,
  )
  return replaceDocxImageSources(restoreNoteFormatting(html), new Map(await Promise.all(dataUrls)))
}
