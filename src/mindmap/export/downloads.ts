/*
 * Turns a map into a file in one of four formats and passes it on for saving. `downloadMindMap`
 * reads the document, picks the exporter by format and names the file after the title. A failure
 * at any of these steps ends in the same error toast.
 */
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import type { MindMapDocument } from '../document'
import { mindMapToMarkdown } from './markdown'
import { renderPng } from './png'
import { buildMindMapSvg } from './svg'
import { buildXmind } from './xmind'
import '../texts'

export type MindMapFormat = 'png' | 'svg' | 'xmind' | 'md'

const exporters: Record<MindMapFormat, (document: MindMapDocument, title: string) => Promise<Blob | null>> = {
  png: (document) => renderPng(buildMindMapSvg(document)),
  svg: async (document) => new Blob([buildMindMapSvg(document).svgContent], { type: 'image/svg+xml;charset=utf-8' }),
  xmind: async (document, title) => new Blob([buildXmind(document, title)], { type: 'application/octet-stream' }),
  md: async (document) => new Blob([mindMapToMarkdown(document)], { type: 'text/markdown;charset=utf-8' }),
}

export async function downloadMindMap(
  format: MindMapFormat,
  title: string,
  readDocument: () => Promise<MindMapDocument | null>,
): Promise<void> {
  try {
    const document = await readDocument()
    const blob = document && (await exporters[format](document, title))
    // A missing document and a picture that fits no canvas size both arrive as `null`. Throwing
    // takes them to the toast below.
    if (!blob) throw new Error()
    await saveBlob(blob, `${title || 'mindmap'}.${format}`)
  } catch (error) {
    toast.error(messageOf(error, t('mindMap.exportFailed')))
  }
}
