/*
 * Finds the commented passages of a note in its open editors and previews, marks them on screen
 * and scrolls to them. Painting turns the open threads into DOM ranges, keeps them in
 * `highlighted`, and registers those near the screen with the browser. Hit testing reads that same
 * list, so it knows only what the last painting found. Revealing a comment locates its passage
 * anew and doesn't depend on painting. Both paths call `locatePassage` before `currentAnchorOf`,
 * since locating updates the anchor that the other returns.
 */
import './highlights.css'
import { EditorView } from '@codemirror/view'
import { TextSelection } from '@tiptap/pm/state'
import type { NoteComment } from '@/api/routes/sharing'
import { type CommentAnchor, parseCommentAnchor } from './anchor'
import { readLetters } from './letters'
import { type AnchoredComment, currentAnchorOf, locatePassage } from './passageTracking'
import { rangeInPreview } from './previews'
import type { AnchorMatch } from './relocate'
import { type CommentEditorSurface, listEditorSurfaces, positionsOf, rangeFromTextOffsets } from './surface'

/* Highlights of commented passages, by the CSS Custom Highlight API: the editors' documents stay unchanged. */

interface HighlightedPassage {
  commentId: string
  root: HTMLElement
  range: Range
}

let highlighted: readonly HighlightedPassage[] = []
/**
 * Keyed by the identity of the array, so a list of comments must be replaced, not changed in
 * place. Otherwise, a resolved thread would stay highlighted.
 */
const cachedOpenThreads = new WeakMap<readonly NoteComment[], readonly NoteComment[]>()
const registeredRanges = new Map<string, readonly Range[]>()

export function paintCommentHighlights(
  noteId: string,
  comments: readonly NoteComment[],
  activeId: string | null,
): void {
  if (getOpenThreads(comments).length === 0) {
    clearCommentHighlights()
    return
  }
  const surfaces = listEditorSurfaces(noteId)
  highlighted = getOpenThreads(comments).flatMap((comment) =>
    surfaces.flatMap((surface) => {
      // Must run before the ranges are built: it brings the tracked anchor up to date with this
      // surface's text.
      const match = locatePassage(surface, comment)
      if (!match) return []
      const { root } = surface.editor
      const preview = previewOf(surface)
      // A Markdown editor with a preview can give two entries for one comment, each with its own
      // root. Ranges that couldn't be built are dropped below.
      const passages = [
        { root, range: rangeInEditor(surface, match, currentAnchorOf(comment.id)) },
        ...(preview ? [{ root: preview, range: rangeInPreview(preview, currentAnchorOf(comment.id)) }] : []),
      ]
      return passages.flatMap(({ root, range }) => (range ? [{ commentId: comment.id, root, range }] : []))
    }),
  )
  // Browsers process all highlights at each keystroke, so only those near the screen are registered.
  const nearbyPassages = highlighted.filter(isNearScreen)
  function rangesOf(isActive: boolean): Range[] {
    // With threads a and b and `activeId` b, `rangesOf(false)` gives a's ranges and
    // `rangesOf(true)` gives b's. If `activeId` is null, all go to the first group.
    return nearbyPassages.filter(({ commentId }) => (commentId === activeId) === isActive).map(({ range }) => range)
  }
  registerHighlight('sorna-comment-anchor', rangesOf(false))
  registerHighlight('sorna-comment-active', rangesOf(true))
}

/** The Markdown editor shows some blocks rendered, without their source. There, the letters locate the passage. */
function rangeInEditor(surface: CommentEditorSurface, match: AnchorMatch, anchor: CommentAnchor | null): Range | null {
  const range = rangeFromTextOffsets(surface, match)
  if (surface.editor.kind !== 'markdown' || !range || !anchor) return range
  // Comparing letters and digits alone ignores marks and spaces. If they differ, the range doesn't
  // cover the quoted source, so the passage is searched by its anchor; if that fails, too, the
  // first range is kept.
  const isSource = readLetters(String(range)).letters === readLetters(anchor.quote).letters
  return isSource ? range : (rangeInPreview(surface.editor.root, anchor) ?? range)
}

const previewOf = ({ editor }: CommentEditorSurface) => (editor.kind === 'markdown' ? editor.preview : null)

/**
 * Text nodes have no box of their own, so their parent's box is used. With a window height of 800,
 * a passage counts as near if it starts above 1600 and ends below -800. Without a box, it counts
 * as near, too.
 */
function isNearScreen({ range }: HighlightedPassage): boolean {
  const boxOf = (node: Node) => (node instanceof Element ? node : node.parentElement)?.getBoundingClientRect()
  const height = window.innerHeight
  const [start, end] = [boxOf(range.startContainer), boxOf(range.endContainer)]
  return !start || !end || (start.top < 2 * height && end.bottom > -height)
}

export function clearCommentHighlights(): void {
  highlighted = []
  registerHighlight('sorna-comment-anchor', [])
  registerHighlight('sorna-comment-active', [])
}

/** Id of the first thread whose passage is at this point of the window. */
export function commentAtPoint(x: number, y: number, target: Node): string | null {
  const contains = ({ left, right, top, bottom }: DOMRect) => left <= x && x <= right && top <= y && y <= bottom
  // Checking the root keeps a click on something that merely covers the passage from counting as a
  // hit. The rectangles are tested one by one, since a passage over several lines doesn't fill its
  // bounding box.
  const hit = highlighted.find(({ root, range }) => root.contains(target) && [...range.getClientRects()].some(contains))
  return hit?.commentId ?? null
}

/** Selects a comment's passage and scrolls there. 'gone': it was deleted. 'hidden': no editor or preview shows it. */
export function revealCommentAnchor(noteId: string, comment: AnchoredComment): 'shown' | 'hidden' | 'gone' {
  const surfaces = listEditorSurfaces(noteId)
  // An element that isn't rendered, for example due to `display: none`, has no client rectangles.
  const shown = surfaces.filter(({ editor }) => editor.root.getClientRects().length > 0)
  if (shown.some((surface) => revealInEditor(surface, comment))) return 'shown'
  const hidden = surfaces.filter((surface) => !shown.includes(surface))
  if (hidden.some((surface) => revealInPreview(surface, comment))) return 'shown'
  // The visible editors have failed to locate it by now, so only the hidden ones can still prove
  // that it exists. Without any surface, nothing is known about the text, hence not 'gone'.
  const exists = hidden.some((surface) => locatePassage(surface, comment))
  return surfaces.length === 0 || exists ? 'hidden' : 'gone'
}

function revealInPreview(surface: CommentEditorSurface, comment: AnchoredComment): boolean {
  const preview = previewOf(surface)
  const range = preview && locatePassage(surface, comment) && rangeInPreview(preview, currentAnchorOf(comment.id))
  if (!range) return false
  const { startContainer, startOffset, endContainer, endOffset } = range
  getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
  startContainer.parentElement?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  return true
}

function revealInEditor(surface: CommentEditorSurface, comment: AnchoredComment): boolean {
  const match = locatePassage(surface, comment)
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
  // The transaction above changed only the selection, so the offsets in `match` still fit the
  // text.
  const start = rangeFromTextOffsets(surface, match)?.startContainer
  start?.parentElement?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  return true
}

/**
 * Leaves out replies, resolved threads and comments without a readable anchor, such as those on
 * the whole note.
 */
function getOpenThreads(comments: readonly NoteComment[]): readonly NoteComment[] {
  const cached = cachedOpenThreads.get(comments)
  if (cached) return cached
  const threads = comments.filter(
    ({ parentId, isResolved, anchorData }) => !parentId && !isResolved && parseCommentAnchor(anchorData),
  )
  cachedOpenThreads.set(comments, threads)
  return threads
}

/** Does nothing in browsers without the Highlight API. */
function registerHighlight(name: string, ranges: readonly Range[]): void {
  if (typeof Highlight === 'undefined' || !CSS.highlights) return
  const before = registeredRanges.get(name) ?? []
  // Ranges are compared by identity and order, so equal but newly created ones are registered
  // again.
  if (before.length === ranges.length && before.every((range, index) => range === ranges[index])) return
  registeredRanges.set(name, ranges)
  if (ranges.length > 0) CSS.highlights.set(name, new Highlight(...ranges))
  else CSS.highlights.delete(name)
}
