import type { Node } from '@tiptap/pm/model'
import { getMountedEditors, type MountedEditor } from '@/editor/focusedEditor'
import { getStoredText } from '@/editor/linkTitles/storedForm'
import { type AnchoredText, type AnchorMatch, anchoredText } from './relocate'

/**
 * The text of a mounted editor, to which anchors refer: the source of a Markdown note, or the text of all rich-text
 * blocks without separators. It is read from the document, not from the page, which also contains labels of buttons.
 */
export interface CommentEditorSurface extends FlattenedText {
  editor: MountedEditor
}

interface FlattenedText extends AnchoredText {
  /** Results of `locatePassage` in this text. */
  matches: Map<string, AnchorMatch | null>
  /** Rich text: maps offsets in the text to positions in the document. Empty for Markdown. */
  pieces: Piece[]
}

interface Piece {
  offset: number
  position: number
  length: number
  /** Length in the document: links show the current titles of their notes, which may differ from the stored text. */
  shownLength: number
}

/** By document. Documents are immutable. */
const flattenedTexts = new WeakMap<object, FlattenedText>()
/** Ranges in rich text, which browsers keep up to date while the text moves. */
const cachedRanges = new WeakMap<AnchorMatch, Range>()

export function readEditorSurface(editor: MountedEditor): CommentEditorSurface {
  const { doc } = editor.view.state
  let cached = flattenedTexts.get(doc)
  if (!cached) {
    const { text, pieces, blockStarts } =
      editor.kind === 'markdown'
        ? { text: doc.toString(), pieces: [], blockStarts: [] }
        : flatten(editor.view.state.doc)
    cached = { ...anchoredText(editor.kind, text, blockStarts), pieces, matches: new Map() }
    flattenedTexts.set(doc, cached)
  }
  return { ...cached, editor }
}

export function listEditorSurfaces(noteId: string): CommentEditorSurface[] {
  return getMountedEditors()
    .filter((editor) => editor.noteId === noteId)
    .map(readEditorSurface)
}

function flatten(document: Node): Pick<FlattenedText, 'text' | 'pieces' | 'blockStarts'> {
  const pieces: Piece[] = []
  const blockStarts: number[] = []
  let text = ''
  document.descendants((node, position) => {
    if (node.isTextblock) blockStarts.push(text.length)
    if (!node.text) return
    const storedText = getStoredText(node)
    pieces.push({ offset: text.length, position, length: storedText.length, shownLength: node.text.length })
    text += storedText
  })
  return { text, pieces, blockStarts }
}

export function textOffsetOf({ editor, pieces }: CommentEditorSurface, position: number): number {
  if (editor.kind === 'markdown') return position
  const piece = lastPiece(pieces, (piece) => piece.position <= position)
  if (!piece) return 0
  const within = position - piece.position
  return piece.offset + (within >= piece.shownLength ? piece.length : Math.min(within, piece.length))
}

/** Converts a passage to positions in the editor's document, within the blocks of its first and last character. */
export function positionsOf(
  { editor, pieces }: CommentEditorSurface,
  { start, end }: AnchorMatch,
): { from: number; to: number } {
  if (editor.kind === 'markdown') return { from: start, to: end }
  const first = lastPiece(pieces, (piece) => piece.offset <= start)
  const last = lastPiece(pieces, (piece) => piece.offset < end)
  return {
    from: first ? positionIn(first, start) : 0,
    to: last ? positionIn(last, end) : 0,
  }
}

function positionIn({ offset, position, length, shownLength: shown }: Piece, offsetInText: number): number {
  const within = offsetInText - offset
  return position + (within >= length ? shown + within - length : Math.min(within, shown))
}

/** Binary search. `predicate` must be true up to some piece, and false after it. */
function lastPiece(pieces: readonly Piece[], predicate: (piece: Piece) => boolean): Piece | undefined {
  let [low, high] = [0, pieces.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (predicate(pieces[middle] as Piece)) low = middle + 1
    else high = middle
  }
  return pieces[low - 1]
}

/** null: the passage isn't rendered, since the Markdown editor only renders the visible part of long texts. */
export function rangeFromTextOffsets(surface: CommentEditorSurface, match: AnchorMatch): Range | null {
  const { editor } = surface
  const cached = cachedRanges.get(match)
  if (cached && String(cached) === surface.text.slice(match.start, match.end)) return cached
  let { from, to } = positionsOf(surface, match)
  if (editor.kind === 'markdown') {
    from = Math.max(from, editor.view.viewport.from)
    to = Math.min(to, editor.view.viewport.to)
  }
  if (from >= to) return null
  try {
    const [start, end] = [editor.view.domAtPos(from, 1), editor.view.domAtPos(to, -1)]
    const range = document.createRange()
    range.setStart(start.node, start.offset)
    range.setEnd(end.node, end.offset)
    if (editor.kind === 'tiptap') cachedRanges.set(match, range)
    return range
  } catch {
    return null // the editor is updating the page; highlights are painted again afterwards
  }
}
