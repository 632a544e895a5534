/*
 * This plugin decides which mermaid blocks are drawn and keeps text selections out of the drawn
 * ones. Its state is a set of node decorations that mark blocks with visible source, and both the
 * node view and the selection rules read it through the same check. A transaction first updates
 * that set, then the appended transaction corrects the selection against the new set, so showing a
 * source and placing the caret in it can happen in one step. Keys and clicks next to a diagram are
 * turned into a selection of the whole node.
 */
import type { Node, ResolvedPos } from '@tiptap/pm/model'
import {
  type EditorState,
  NodeSelection,
  Plugin,
  PluginKey,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { isMermaidLanguage } from '@/content/diagrams'
import { isEditorWritable } from '../../isEditorWritable'
import { leaveSelectedNode } from '../../keyboard/typeAfterSelectedNode'
import type { NodeViewProps } from '../componentNodeView'

/*
 * A rendered diagram hides its source, which is still in the DOM. To prevent accidental edits, the caret can't enter
 * the hidden source: the diagram is selected as a whole, like an image.
 */

/** Decorates the diagrams whose source is shown. */
const key = new PluginKey<DecorationSet>('sornaDrawnDiagrams')

export function renderedDiagrams(): Plugin<DecorationSet> {
  return new Plugin<DecorationSet>({
    key,
    state: { init: () => DecorationSet.empty, apply: updateShownSources },
    props: {
      decorations: key.getState,
      handleKeyDown,
      // ProseMirror calls this for the nodes around a click, from the inside out. Returning false
      // leaves other nodes, and views that can't be edited, to the default handling.
      handleClickOn(view, _position, node, position) {
        if (!view.editable || !isShownAsDiagramAt(view.state, position, node)) return false
        view.dispatch(view.state.tr.setSelection(NodeSelection.create(view.state.doc, position)))
        return true
      },
    },
    appendTransaction: (_transactions, before, after) => keepSelectionOutOfSource(before, after),
  })
}

/** Whether the block is shown as a diagram. An empty one shows its source. */
export function isShownAsDiagram({ type, attrs, textContent }: Node, decorations: readonly Decoration[]): boolean {
  // White space counts as empty: a block with just a line break has nothing to draw, so its source
  // must stay reachable.
  if (type.name !== 'codeBlock' || !isMermaidLanguage(attrs.language) || !textContent.trim()) return false
  return !decorations.some(({ spec }) => spec.showsSource)
}

/**
 * Switches between source and diagram by sending the wanted state as metadata, which
 * updateShownSources reads. When the source is hidden while the caret is in it, the appended
 * transaction selects the diagram instead.
 */
export function toggleSource({ editor, node, getPos }: NodeViewProps): void {
  const position = getPos()
  if (position === undefined) return
  const { tr } = editor.state
  const showsSource = isShownAsDiagramAt(editor.state, position, node)
  tr.setMeta(key, { position, showsSource })
  if (showsSource && isEditorWritable(editor)) {
    // The caret goes to the end of the source: a diagram at 7 with 16 characters gets it at 7 + 1
    // + 16 = 24. This must be in the same transaction as the metadata, or the caret would be moved
    // out again.
    tr.setSelection(TextSelection.create(tr.doc, position + 1 + node.content.size))
    editor.view.dispatch(tr)
    editor.view.focus()
  } else editor.view.dispatch(tr)
}

function isShownAsDiagramAt(state: EditorState, position: number, node: Node | null | undefined): boolean {
  if (node?.type.name !== 'codeBlock') return false
  // The search also returns decorations that merely touch the range, such as that of a diagram
  // directly above, so they are filtered by their start.
  const decorations = key.getState(state)?.find(position, position + node.nodeSize) ?? []
  return isShownAsDiagram(
    node,
    decorations.filter(({ from }) => from === position),
  )
}

/**
 * The empty attributes leave the element unchanged. The flag in the spec is what isShownAsDiagram
 * looks for.
 */
const createSourceDecoration = (position: number, { nodeSize }: Node) =>
  Decoration.node(position, position + nodeSize, {}, { showsSource: true })

function updateShownSources(transaction: Transaction, shownSources: DecorationSet): DecorationSet {
  const { doc, mapping, selection } = transaction
  const toggle: { position: number; showsSource: boolean } | undefined = transaction.getMeta(key)
  // Decorations hold positions, so they must follow an edit before they are compared with the new
  // document.
  let sources = transaction.docChanged ? shownSources.map(mapping, doc) : shownSources
  // A block whose language was changed loses its mark, otherwise its source would already be open
  // if it became a diagram again.
  const obsolete = sources.find().filter(({ from }) => !isMermaidLanguage(doc.nodeAt(from)?.attrs.language))
  if (obsolete.length > 0) sources = sources.remove(obsolete)
  const node = toggle && doc.nodeAt(toggle.position)
  if (toggle?.showsSource && node) return sources.add(doc, [createSourceDecoration(toggle.position, node)])
  if (toggle)
    return sources.remove(sources.find(toggle.position, toggle.position).filter(({ from }) => from === toggle.position))
  // The source of an empty diagram stays visible while it is typed.
  const { parent, depth } = selection.$head
  // The mark is set while the block is still blank. Without it, the first letter would turn the
  // block into a drawn diagram and the caret would be thrown out after one key.
  const isBlank =
    parent.type.name === 'codeBlock' && isMermaidLanguage(parent.attrs.language) && !parent.textContent.trim()
  if (!isBlank || depth === 0) return sources
  const position = selection.$head.before()
  const isAlreadyShown = sources.find(position, position + 1).some(({ from }) => from === position)
  return isAlreadyShown ? sources : sources.add(doc, [createSourceDecoration(position, parent)])
}

/**
 * Returns the position before the drawn diagram that contains the given position, or null if the
 * position may hold a caret.
 */
function hiddenSourceAround(state: EditorState, $pos: ResolvedPos): number | null {
  if (!$pos.parent.type.spec.code) return null
  return isShownAsDiagramAt(state, $pos.before(), $pos.parent) ? $pos.before() : null
}

/**
 * Corrects a text selection that has an end in a hidden source. If both ends are in the same
 * diagram, the node is selected; otherwise the ends are moved to the edges of the source.
 */
function keepSelectionOutOfSource(before: EditorState, after: EditorState): Transaction | null {
  const { selection, doc, tr } = after
  if (!(selection instanceof TextSelection)) return null
  const { $anchor, $head } = selection
  const [start, end] = [hiddenSourceAround(after, $anchor), hiddenSourceAround(after, $head)]
  if (start === null && end === null) return null
  if (start === end && start !== null) return tr.setSelection(NodeSelection.create(doc, start))
  // A longer selection includes a whole diagram or nothing of it.
  const isDown = $head.pos > $anchor.pos
  // The anchor moves away from the head, so that the diagram where the selection began is included
  // completely.
  const anchor = start === null ? $anchor : isDown ? doc.resolve($anchor.start()) : doc.resolve($anchor.end())
  let head = $head
  if (end !== null) {
    // The direction in which the head moved is known only if the document and the anchor are
    // unchanged. Otherwise the selection counts as growing.
    const isSame = before.doc === doc && before.selection.anchor === $anchor.pos
    const previousHead = isSame ? before.selection.head : $head.pos
    const isShrinking = isDown ? previousHead > $head.pos : previousHead < $head.pos
    const edge = doc.resolve(isDown ? $head.end() : $head.start())
    const diagramEdge = doc.resolve(isDown ? $head.before() : $head.after())
    // With "above" at 0, a diagram at 7 and the anchor at 3, moving the head from 24 back to 23
    // shrinks the selection. The head then jumps to 6, the end of "above". If it stayed at the
    // edge 24, the selection could not be reduced past the diagram from the keyboard.
    const textBeforeDiagram = isShrinking ? Selection.findFrom(diagramEdge, isDown ? -1 : 1, true) : null
    head = textBeforeDiagram?.$head ?? edge
  }
  const next = TextSelection.between(anchor, head)
  return next.eq(selection) ? null : tr.setSelection(next)
}

const directions: Record<string, 1 | -1> = {
  Backspace: -1,
  ArrowUp: -1,
  ArrowLeft: -1,
  Delete: 1,
  ArrowDown: 1,
  ArrowRight: 1,
}

function handleKeyDown(view: EditorView, event: KeyboardEvent): boolean {
  const direction = directions[event.key]
  const isArrow = event.key.startsWith('Arrow')
  // Arrows with a modifier extend the selection or jump, so they keep their default. Backspace and
  // Delete are handled with modifiers too, because they could also join the line with the source.
  if (!direction || (isArrow && (event.shiftKey || event.ctrlKey || event.altKey || event.metaKey))) return false
  const { selection } = view.state
  if (selection instanceof NodeSelection) {
    // If no selectable place follows the diagram, the default action has nowhere to go.
    const isLeavingNote = direction > 0 && isArrow && !Selection.findFrom(selection.$to, 1)
    if (!isLeavingNote || !isShownAsDiagramAt(view.state, selection.from, selection.node)) return false
    leaveSelectedNode(view)
    return true
  }
  if (!view.editable || !(selection instanceof TextSelection) || !selection.empty || !isAtEdge(view, event.key))
    return false
  return selectAdjacentDiagram(view, selection.$head, direction, isArrow)
}

function isAtEdge(view: EditorView, pressedKey: string): boolean {
  const { parent, parentOffset } = view.state.selection.$head
  if (pressedKey === 'Backspace' || pressedKey === 'ArrowLeft') return parentOffset === 0
  if (pressedKey === 'Delete' || pressedKey === 'ArrowRight') return parentOffset === parent.content.size
  // Up and down depend on the wrapped lines on screen, which the offset in the text can't tell.
  return view.endOfTextblock(pressedKey === 'ArrowUp' ? 'up' : 'down')
}

/** Selects the adjacent diagram for keys that would enter its source or join it with the current line. */
function selectAdjacentDiagram(view: EditorView, $caret: ResolvedPos, direction: 1 | -1, isArrow: boolean): boolean {
  const { state } = view
  let { depth } = $caret
  // At the start of a list item or quote, Backspace first moves the line out of it.
  const mayLeaveParent = isArrow || direction > 0
  // Climbs while the caret's block is the outermost child on this side. From the last paragraph of
  // a top-level quote, depth goes from 2 to 1, so the boundary lies after the quote and a diagram
  // below it is found.
  while (
    mayLeaveParent &&
    depth > 1 &&
    $caret.index(depth - 1) === (direction < 0 ? 0 : $caret.node(depth - 1).childCount - 1)
  ) {
    depth -= 1
  }
  if (depth === 0) return false
  const $boundary = state.doc.resolve(direction < 0 ? $caret.before(depth) : $caret.after(depth))
  let diagram = direction < 0 ? $boundary.nodeBefore : $boundary.nodeAfter
  // The node before the boundary starts its own size earlier; the node after it starts at the
  // boundary.
  let position = $boundary.pos - (direction < 0 ? (diagram?.nodeSize ?? 0) : 0)
  // The diagram may be nested, for example the last block of a quote.
  while (diagram?.type.isBlock && !diagram.isTextblock && !diagram.isAtom) {
    // Going backwards, this skips to the start of the last child. A quote at 7 with size 44 that
    // ends with a diagram of size 18 gives 7 + 44 - 1 - 18 = 32.
    position += direction < 0 ? diagram.nodeSize - 1 - (diagram.lastChild?.nodeSize ?? 0) : 1
    diagram = direction < 0 ? diagram.lastChild : diagram.firstChild
  }
  if (!isShownAsDiagramAt(state, position, diagram)) return false
  const { tr } = state
  const container = $caret.node(-1)
  const index = $caret.index(-1)
  // An empty line next to the diagram is removed by Backspace or Delete, provided that its
  // container stays valid without it.
  const deletesEmptyLine = !isArrow && $caret.parent.content.size === 0 && container.canReplace(index, index + 1)
  if (deletesEmptyLine) tr.delete($caret.before(), $caret.after())
  // The position is mapped because a deleted line above shifts the diagram: with an empty
  // paragraph at 7, it moves from 9 to 7.
  view.dispatch(tr.setSelection(NodeSelection.create(tr.doc, tr.mapping.map(position))).scrollIntoView())
  return true
}
