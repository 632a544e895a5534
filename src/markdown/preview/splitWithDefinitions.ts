/*
 * Cuts a prepared text into short pieces and gives each Markdown piece a `text` with the
 * definitions found for it in the whole text, while `markdown` stays as cut.
 */
import { collectReferences, definitionsFor } from '../live/references'
import type { PreparedMarkdown } from './prepareMarkdown'
import { type MarkdownSegment, splitIntoShortPieces } from './segments'

export function splitWithDefinitions({ text }: PreparedMarkdown): (MarkdownSegment & { text: string })[] {
  const references = collectReferences(text)
  return splitIntoShortPieces(text).map((piece) => {
    const definitions = piece.isPlainText ? '' : definitionsFor(piece.markdown, references)
    return { ...piece, text: definitions ? `${piece.markdown}\n\n${definitions}` : piece.markdown }
  })
}
