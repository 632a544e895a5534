import type { EditorView } from '@codemirror/view'
import { formatAttachmentLinkSize } from '@/editor/media/uploads'
import type { InsertAnchor } from './insertAnchors'

export const nameWithoutExtension = (name: string) => name.replace(/(?<=.)\.[^.]*$/, '')

export function imageLine(
  { state }: Pick<EditorView, 'state'>,
  { from, to }: InsertAnchor,
  url: string,
  alt: string,
): string {
  const isLineStart = state.doc.lineAt(from).from === from
  const isBeforeBlankLine = to < state.doc.length && state.doc.lineAt(to).text === ''
  const text = alt.replace(/[\\[\]]/g, '\\$&')
  return `${isLineStart ? '' : '\n'}![${text}](${encodeUrl(url)})${isBeforeBlankLine ? '' : '\n'}`
}

const encodeUrl = (url: string) => url.replace(/\s/g, '%20').replaceAll(')', '%29')

/** A video, which the preview shows as a player. */
export function videoBlock(url: string, name: string): string {
  return `\n\n@[video](${encodeUrl(url)} "${name.replace(/["\\]/g, '\\$&')}")\n\n`
}

export function fileLink(url: string, filename: string, size: unknown): string {
  const name = (filename || 'attachment').replace(/[\\[\]|]/g, '\\$&')
  const formatted = formatAttachmentLinkSize(size)
  return `[📎 ${name}${formatted && ` (${formatted})`}](${encodeUrl(url)})`
}
