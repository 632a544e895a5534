/*
 * Builds the Markdown for pictures, videos and links to files. The functions only return strings,
 * which the caller inserts; `imageLine` also reads the document around the anchor to choose its
 * line breaks.
 */
import type { EditorView } from '@codemirror/view'
import { formatAttachmentLinkSize } from '@/editor/media/uploads'
import { findTableEnd } from '../commands/tables'
import type { InsertAnchor } from './insertAnchors'

/**
 * The dot needs a character before it: `a.tar.gz` becomes `a.tar`, but `.env` stays whole.
 */
export const nameWithoutExtension = (name: string) => name.replace(/(?<=.)\.[^.]*$/, '')

/** An image on a line of its own, except in tables, whose rows can't contain line breaks. */
export function imageLine(
  { state }: Pick<EditorView, 'state'>,
  { from, to }: InsertAnchor,
  url: string,
  alt: string,
): string {
  // A bare `|` would split a table cell, and brackets could end the label early.
  const text = alt.replace(/[\\[\]|]/g, '\\$&')
  const image = `![${text}](${encodeUrl(url)})`
  if (findTableEnd(state.doc, from) !== null) return image
  const isLineStart = state.doc.lineAt(from).from === from
  // An empty line behind the image already separates it, except at the end of the document, where
  // a line break is still added.
  const isBeforeBlankLine = to < state.doc.length && state.doc.lineAt(to).text === ''
  return `${isLineStart ? '' : '\n'}${image}${isBeforeBlankLine ? '' : '\n'}`
}

/**
 * Whitespace or `)` would end the link target early.
 */
const encodeUrl = (url: string) => url.replace(/\s/g, '%20').replaceAll(')', '%29')

/** A video, which the preview shows as a player. */
export function videoBlock(url: string, name: string): string {
  return `\n\n@[video](${encodeUrl(url)} "${name.replace(/["\\]/g, '\\$&')}")\n\n`
}

export function fileLink(url: string, filename: string, size: unknown): string {
  const name = (filename || 'attachment').replace(/[\\[\]|]/g, '\\$&')
  const formatted = formatAttachmentLinkSize(size)
  // An empty size text leaves out the parentheses, too.
  return `[📎 ${name}${formatted && ` (${formatted})`}](${encodeUrl(url)})`
}
