import type { EditorView } from '@codemirror/view'
import { formatAttachmentLinkSize } from '@/editor/media/uploads'
import type { InsertPlace } from './insertPlaces'

export const nameWithoutExtension = (name: string) => name.replace(/(?<=.)\.[^.]*$/, '')

export function imageLine(
  { state }: Pick<EditorView, 'state'>,
  { from, to }: InsertPlace,
  url: string,
  alt: string,
): string {
  const isLineStart = state.doc.lineAt(from).from === from
  const isApart = to < state.doc.length && state.doc.lineAt(to).text === ''
  const text = alt.replace(/[\\[\]]/g, '\\$&')
  return `${isLineStart ? '' : '\n'}![${text}](${encodeAddress(url)})${isApart ? '' : '\n'}`
}

const encodeAddress = (url: string) => url.replace(/\s/g, '%20').replaceAll(')', '%29')

/** A video, which the preview shows as a player. */
export function videoBlock(url: string, name: string): string {
  return `\n\n@[video](${encodeAddress(url)} "${name.replace(/["\\]/g, '\\$&')}")\n\n`
}

export function fileLink(url: string, filename: string, size: unknown): string {
  const name = (filename || 'attachment').replace(/[\\[\]|]/g, '\\$&')
  const formatted = formatAttachmentLinkSize(size)
  return `[📎 ${name}${formatted && ` (${formatted})`}](${encodeAddress(url)})`
}
