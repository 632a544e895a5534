import type { Node } from '@tiptap/pm/model'
import { type MountedEditor, mountedEditors } from '@/editor/focusedEditor'
import { storedWords } from '@/editor/linkTitles/storedForm'
import { type AnchoredText, type AnchorMatch, anchoredText } from './relocate'

/**
 * The text of a mounted editor, as anchors count it. Of a Markdown note it is the source. Of a rich-text note it is the
 * text of all blocks with nothing in between, read from the document: what the editor draws beside it, such as the
 * buttons of a code block, differs by language and comes late.
 */
export interface CommentEditorSurface extends Flattened {
  editor: MountedEditor
}

interface Flattened extends AnchoredText {
  /** What was searched in this text. */
  matches: Map<string, AnchorMatch | null>
  /** Of a rich-text note: where each piece of text begins, here and in the document. */
  pieces: Piece[]
}

interface Piece {
  offset: number
  position: number
  length: number
  /** Links show their titles of now, which may be longer. */
  shown: number
}

/** Documents never change: a new text is a new one. */
const flattened = new WeakMap<object, Flattened>()
/** In rich text a range moves along with its letters; it is made anew only where they were. */
const drawn = new WeakMap<AnchorMatch, Range>()

export function readEditorSurface(editor: MountedEditor): CommentEditorSurface {
  const { doc } = editor.view.state
  let known = flattened.get(doc)
  if (!known) {
    const { text, pieces } =
      editor.kind === 'markdown' ? { text: doc.toString(), pieces: [] } : flatten(editor.view.state.doc)
    known = { ...anchoredText(editor.kind, text), pieces, matches: new Map() }
    flattened.set(doc, known)
  }
  return { ...known, editor }
}

/** Only editors that show the note: the same words in another one are not meant. */
export function listEditorSurfaces(noteId: string): CommentEditorSurface[] {
  return mountedEditors()
    .filter((editor) => editor.noteId === noteId)
    .map(readEditorSurface)
}

function flatten(document: Node): Pick<Flattened, 'text' | 'pieces'> {
  const pieces: Piece[] = []
  let text = ''
  document.descendants((node, position) => {
    if (!node.text) return
    const words = storedWords(node)
    pieces.push({ offset: text.length, position, length: words.length, shown: node.text.length })
    text += words
  })
  return { text, pieces }
}

/** Counts a position of the editor's document in its text. */
export function textOffsetOf({ editor, pieces }: CommentEditorSurface, position: number): number {
  if (editor.kind === 'markdown') return position
  const piece = lastPiece(pieces, (piece) => piece.position <= position)
  if (!piece) return 0
  const within = position - piece.position
  return piece.offset + (within >= piece.shown ? piece.length : Math.min(within, piece.length))
}

/** The passage in the editor's document. It ends in the block of its last letter, and begins in that of its first. */
export function positionsOf(
  { editor, pieces }: CommentEditorSurface,
  { start, end }: AnchorMatch,
): { from: number; to: number } {
  if (editor.kind === 'markdown') return { from: start, to: end }
  const first = lastPiece(pieces, (piece) => piece.offset <= start)
  const last = lastPiece(pieces, (piece) => piece.offset < end)
  return {
    from: first ? placeIn(first, start) : 0,
    to: last ? placeIn(last, end) : 0,
  }
}

function placeIn({ offset, position, length, shown }: Piece, place: number): number {
  const within = place - offset
  return position + (within >= length ? shown + within - length : Math.min(within, shown))
}

/** `holds` is true up to some piece, and false from there on. */
function lastPiece(pieces: readonly Piece[], holds: (piece: Piece) => boolean): Piece | undefined {
  let [low, high] = [0, pieces.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (holds(pieces[middle] as Piece)) low = middle + 1
    else high = middle
  }
  return pieces[low - 1]
}

/** null: the passage is not drawn, as in a long source that is scrolled elsewhere. */
export function rangeFromTextOffsets(surface: CommentEditorSurface, match: AnchorMatch): Range | null {
  const { editor } = surface
  const known = drawn.get(match)
  if (known && String(known) === surface.text.slice(match.start, match.end)) return known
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
    if (editor.kind === 'tiptap') drawn.set(match, range)
    return range
  } catch {
    return null // the editor is drawing anew, and asks again once it has
  }
}
