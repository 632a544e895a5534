import type { RichTextDocument } from '@/content/formats'
import { saveBlob } from '../download'
import { withDocxEnding } from './docxFile'
import { richTextToWordIr } from './richTextToWordIr'
import { irToDocx } from './writeDocx'

/** A note's stored text as a Word file. Markdown and clipped pages go out as their source. */
export async function exportNoteAsDocx(content: string, title?: string, author?: string): Promise<Blob> {
  const document = await richTextToWordIr(documentOf(content), { title, author })
  return irToDocx(document, { title, author })
}

function documentOf(content: string): RichTextDocument {
  try {
    const parsed = JSON.parse(content)
    if (parsed?.type === 'doc') return parsed
  } catch {
    // It is no rich text.
  }
  return { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text: content }] }] }
}

export const downloadDocxBlob = (blob: Blob, name: string): Promise<boolean> => saveBlob(blob, withDocxEnding(name))
