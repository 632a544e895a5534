import './highlights.css'
import { EditorView } from '@codemirror/view'
import { TextSelection } from '@tiptap/pm/state'
import type { NoteComment } from '@/api/routes/sharing'
import { type CommentAnchor, parseCommentAnchor } from './anchor'
import { locateCommentAnchor } from './relocate'
import { type CommentEditorSurface, listEditorSurfaces, positionsOf, rangeFromTextOffsets } from './surface'

/* Passages with a remark, drawn by the browser over the text: the editors' documents know nothing of them. */

interface Passage {
  commentId: string
  root: HTMLElement
  range: Range
}

interface OpenThread {
  commentId: string
  anchor: CommentAnchor
}

let painted: readonly Passage[] = []
const read = new WeakMap<readonly NoteComment[], OpenThread[]>()
const registered = new Map<string, readonly Range[]>()

/** `comments`: those of the note. Only open threads are shown. */
export function paintCommentHighlights(
  noteId: string,
  comments: readonly NoteComment[],
  activeId: string | null,
): void {
  if (openThreads(comments).length === 0) {
    clearCommentHighlights()
    return
  }
  const surfaces = listEditorSurfaces(noteId)
  painted = openThreads(comments).flatMap(({ commentId, anchor }) =>
    surfaces.flatMap((surface) => {
      const match = locateCommentAnchor(surface, anchor)
      const range = match && rangeFromTextOffsets(surface, match)
      return range ? [{ commentId, root: surface.editor.root, range }] : []
    }),
  )
  // The browser goes through all that are shown with each letter typed; what comes near is painted as the page scrolls.
  const near = painted.filter(isNearScreen)
  function rangesOf(isActive: boolean): Range[] {
    return near.filter(({ commentId }) => (commentId === activeId) === isActive).map(({ range }) => range)
  }
  register('sorna-comment-anchor', rangesOf(false))
  register('sorna-comment-active', rangesOf(true))
}

function isNearScreen({ range }: Passage): boolean {
  const boxOf = (node: Node) => (node instanceof Element ? node : node.parentElement)?.getBoundingClientRect()
  const height = window.innerHeight
  const [start, end] = [boxOf(range.startContainer), boxOf(range.endContainer)]
  return !start || !end || (start.top < 2 * height && end.bottom > -height)
}

export function clearCommentHighlights(): void {
  painted = []
  register('sorna-comment-anchor', [])
  register('sorna-comment-active', [])
}

/** The first thread whose passage lies under a point of the window. */
export function commentAtPoint(x: number, y: number, target: Node): string | null {
  const isUnder = ({ left, right, top, bottom }: DOMRect) => left <= x && x <= right && top <= y && y <= bottom
  const hit = painted.find(({ root, range }) => root.contains(target) && [...range.getClientRects()].some(isUnder))
  return hit?.commentId ?? null
}

/**
 * Selects a comment's passage and brings it to the middle. 'gone': the text no longer has it; 'hidden': no editor shows the
 * text, as in a preview.
 */
export function revealCommentAnchor(
  noteId: string,
  comment: Pick<NoteComment, 'anchorData'>,
): 'shown' | 'hidden' | 'gone' {
  const anchor = parseCommentAnchor(comment.anchorData)
  if (!anchor) return 'gone'
  const shown = listEditorSurfaces(noteId).filter(({ editor }) => editor.root.getClientRects().length > 0)
  if (shown.some((surface) => revealIn(surface, anchor))) return 'shown'
  return shown.length === 0 ? 'hidden' : 'gone'
}

function revealIn(surface: CommentEditorSurface, anchor: CommentAnchor): boolean {
  const match = locateCommentAnchor(surface, anchor)
  if (!match) return false
  const { editor } = surface
  const { from, to } = positionsOf(surface, match)
  if (editor.kind === 'markdown') {
    const effects = EditorView.scrollIntoView(from, { y: 'center' })
    editor.view.dispatch({ selection: { anchor: from, head: to }, effects })
    editor.view.focus()
    return true
  }
  const { state } = editor.view
  editor.view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, from, to)))
  editor.view.focus()
  const start = rangeFromTextOffsets(surface, match)?.startContainer
  start?.parentElement?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  return true
}

function openThreads(comments: readonly NoteComment[]): OpenThread[] {
  const known = read.get(comments)
  if (known) return known
  const threads = comments.flatMap(({ id, parentId, isResolved, anchorData }) => {
    const anchor = parentId || isResolved ? null : parseCommentAnchor(anchorData)
    return anchor ? [{ commentId: id, anchor }] : []
  })
  read.set(comments, threads)
  return threads
}

/** Browsers without highlights show none, and nothing in their place. */
function register(name: string, ranges: readonly Range[]): void {
  if (typeof Highlight === 'undefined' || !CSS.highlights) return
  const before = registered.get(name) ?? []
  if (before.length === ranges.length && before.every((range, index) => range === ranges[index])) return
  registered.set(name, ranges)
  if (ranges.length > 0) CSS.highlights.set(name, new Highlight(...ranges))
  else CSS.highlights.delete(name)
}
