/*
 * Stores a caret as block id and offset, and undo history as a series of whole documents, so that
 * both can be applied to an editor with more blocks around the same text. Mounted editors register
 * through `restore`; `capture` reads the DOM selection while they are still in the page, and the
 * next `restore` uses up the result. There the documents are replayed as edits on a fresh state,
 * the selection is set on that state, and only then does the view receive it.
 */
import type { Editor } from '@tiptap/core'
import { closeHistory, undo } from '@tiptap/pm/history'
import { Fragment, type Node } from '@tiptap/pm/model'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { createDiffTransaction } from './applyRemoteDocument'

/** A text position that is valid in another editor of the same note. */
interface BlockPosition {
  blockId: string
  offset: number
}

interface CapturedState {
  anchor: BlockPosition | null
  head: BlockPosition | null
  hasFocus: boolean
  /** The last document, and the documents before each undoable change, newest first. */
  lastDocument: Node
  earlierDocuments: Node[]
}

export type EditorStateTransfer = ReturnType<typeof createEditorStateTransfer>

/**
 * Bounds the number of documents that are collected and later replayed; older undo steps are lost.
 */
const maxSteps = 50

/** Transfers caret, focus and undo history from the editors of a note to the one that replaces them. */
export function createEditorStateTransfer() {
  const editors = new Set<Editor>()
  let capturedState: CapturedState | null = null
  return {
    /** Call when an editor is mounted. Returns a function that unregisters it. */
    restore(editor: Editor): () => void {
      editors.add(editor)
      if (capturedState) applyState(editor, capturedState)
      // Cleared after one use, so that an editor mounted later doesn't get the old caret and
      // history as well.
      capturedState = null
      return () => editors.delete(editor)
    },
    /** Call before the editors are unmounted. A selection may span several of them. */
    capture(): void {
      const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = document.getSelection() ?? {}
      // `contains(null)` is false, so a missing selection node has no owner.
      const findOwner = (node: globalThis.Node | null) => [...editors].find(({ view }) => view.dom.contains(node))
      const [anchorEditor, focusEditor] = [findOwner(anchorNode), findOwner(focusNode)]
      // The history comes from one editor only: the one with the moving end of the selection, if
      // there is one.
      const active = focusEditor ?? anchorEditor
      // A selection outside the registered editors leaves an earlier captured state as it was.
      if (!active) return
      capturedState = {
        anchor: anchorEditor && anchorNode ? getBlockPosition(anchorEditor, anchorNode, anchorOffset) : null,
        head: focusEditor && focusNode ? getBlockPosition(focusEditor, focusNode, focusOffset) : null,
        hasFocus: [...editors].some(({ view }) => view.hasFocus()),
        lastDocument: active.state.doc,
        earlierDocuments: collectEarlierDocuments(active.state),
      }
    },
  }
}

function getBlockPosition({ view, state }: Editor, node: globalThis.Node, offset: number): BlockPosition | null {
  const $position = state.doc.resolve(Math.min(view.posAtDOM(node, offset), state.doc.content.size))
  // Directly in the document, between blocks, the parent has no block id, and the result is null.
  const blockId = $position.parent.attrs.blockId
  return blockId ? { blockId, offset: $position.parentOffset } : null
}

/**
 * Undoes on a local copy of the state, so the view doesn't change. After typing " one" and " two"
 * behind "text", this returns "text one", then "text". The loop ends when `undo` returns false.
 */
function collectEarlierDocuments(start: EditorState): Node[] {
  const earlierDocuments: Node[] = []
  let state = start
  const undoOnce = () => undo(state, (transaction) => (state = state.apply(transaction)))
  while (earlierDocuments.length < maxSteps && undoOnce()) earlierDocuments.push(state.doc)
  return earlierDocuments
}

function applyState({ view }: Editor, { anchor, head, hasFocus, ...capturedState }: CapturedState): void {
  const state = rebuildHistory(view.state, capturedState)
  // If only one end could be captured, it serves as both, which gives a caret instead of a range.
  const [from, to] = [anchor ?? head, head ?? anchor].map((point) => point && resolveBlockPosition(state.doc, point))
  const hasSelection = typeof from === 'number' && typeof to === 'number'
  view.updateState(hasSelection ? state.apply(state.tr.setSelection(TextSelection.create(state.doc, from, to))) : state)
  const { node } = view.domAtPos(view.state.selection.head)
  const line = node instanceof Element ? node : node.parentElement
  line?.scrollIntoView?.({ block: 'nearest' })
  if (hasFocus) view.focus()
}

function resolveBlockPosition(document: Node, { blockId, offset }: BlockPosition): number | null {
  let found: number | null = null
  document.descendants((node, position) => {
    // Returning false below only keeps the search out of a node's children; its siblings are still
    // visited. The check of `found` therefore makes the first match win.
    if (found === null && node.isTextblock && node.attrs.blockId === blockId) {
      // The 1 steps into the block. With "above" (size 7) in front, offset 12 in the next block
      // gives 7 + 1 + 12 = 20. The offset is cut if the block is shorter now.
      found = position + 1 + Math.min(offset, node.content.size)
    }
    return found === null && !node.isTextblock
  })
  return found
}

/** Replays the earlier documents as undoable changes. If they are only a section of the note, the rest is kept. */
function rebuildHistory(
  currentState: EditorState,
  { lastDocument, earlierDocuments }: Pick<CapturedState, 'lastDocument' | 'earlierDocuments'>,
): EditorState {
  const { doc, schema, plugins } = currentState
  // Successive documents share the blocks that didn't change. Caching by block converts these
  // once, and the converted documents share them too.
  const nodeCache = new Map<Node, Node>()
  function toLocalBlocks(part: Node): Node[] {
    return part.children.map((block) => {
      // Nodes belong to the schema of the editor that made them, so they go through JSON to get
      // into this one.
      const localNode = nodeCache.get(block) ?? schema.nodeFromJSON(block.toJSON())
      nodeCache.set(block, localNode)
      return localNode
    })
  }
  const lastBlocks = toLocalBlocks(lastDocument)
  // Finds where the captured blocks stand in the new document, as an unbroken run with equal
  // content and attributes. For "text" between "above" and "below" this is 1.
  const start = doc.children.findIndex((_, index) =>
    lastBlocks.every((block, offset) => doc.maybeChild(index + offset)?.eq(block)),
  )
  // Without such a run the old documents don't fit this text, so the history is dropped; the caret
  // can still be restored.
  if (start === -1 || earlierDocuments.length === 0) return currentState
  const surroundingBlocks = [doc.children.slice(0, start), doc.children.slice(start + lastBlocks.length)] as const
  const documents = earlierDocuments.map((part) =>
    doc.copy(Fragment.from([...surroundingBlocks[0], ...toLocalBlocks(part), ...surroundingBlocks[1]])),
  )
  // Starts with the oldest document and works forward to the current one. `closeHistory` keeps the
  // replayed edits apart; otherwise they could merge into one undo step, as they follow each other
  // without a pause.
  let state = EditorState.create({ doc: documents.at(-1), plugins })
  for (const next of [...documents.slice(0, -1).reverse(), doc]) {
    state = state.apply(closeHistory(createDiffTransaction(state, next).setMeta('preventUpdate', true)))
  }
  // Closes the last step too, so that the user's next typing isn't undone together with it.
  return state.apply(closeHistory(state.tr))
}
