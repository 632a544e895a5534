import type { Editor } from '@tiptap/core'
import { closeHistory, undo } from '@tiptap/pm/history'
import { Fragment, type Node } from '@tiptap/pm/model'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { createDiffTransaction } from './changeDocument'

/** A text position that is valid in another editor of the same note. */
interface Spot {
  blockId: string
  offset: number
}

interface Left {
  anchor: Spot | null
  head: Spot | null
  hasFocus: boolean
  /** The last document, and the documents before each undoable change, newest first. */
  text: Node
  earlier: Node[]
}

export type EditorStateTransfer = ReturnType<typeof createEditorStateTransfer>

const maxSteps = 50

/** Transfers caret, focus and undo history from the editors of a note to the one that replaces them. */
export function createEditorStateTransfer() {
  const editors = new Set<Editor>()
  let left: Left | null = null
  return {
    /** Call when an editor is mounted. Returns a function that unregisters it. */
    enter(editor: Editor): () => void {
      editors.add(editor)
      if (left) take(editor, left)
      left = null
      return () => editors.delete(editor)
    },
    /** Call before the editors are unmounted. A selection may span several of them. */
    leave(): void {
      const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = document.getSelection() ?? {}
      const owner = (node: globalThis.Node | null) => [...editors].find(({ view }) => view.dom.contains(node))
      const [first, last] = [owner(anchorNode), owner(focusNode)]
      const active = last ?? first
      if (!active) return
      left = {
        anchor: first && anchorNode ? spotAt(first, anchorNode, anchorOffset) : null,
        head: last && focusNode ? spotAt(last, focusNode, focusOffset) : null,
        hasFocus: [...editors].some(({ view }) => view.hasFocus()),
        text: active.state.doc,
        earlier: findEarlier(active.state),
      }
    },
  }
}

function spotAt({ view, state }: Editor, node: globalThis.Node, offset: number): Spot | null {
  const $place = state.doc.resolve(Math.min(view.posAtDOM(node, offset), state.doc.content.size))
  const blockId = $place.parent.attrs.blockId
  return blockId ? { blockId, offset: $place.parentOffset } : null
}

function findEarlier(start: EditorState): Node[] {
  const earlier: Node[] = []
  let state = start
  const step = () => undo(state, (transaction) => (state = state.apply(transaction)))
  while (earlier.length < maxSteps && step()) earlier.push(state.doc)
  return earlier
}

function take({ view }: Editor, { anchor, head, hasFocus, ...left }: Left): void {
  const state = withHistory(view.state, left)
  const [from, to] = [anchor ?? head, head ?? anchor].map((spot) => spot && findSpot(state.doc, spot))
  const isPlaced = typeof from === 'number' && typeof to === 'number'
  view.updateState(isPlaced ? state.apply(state.tr.setSelection(TextSelection.create(state.doc, from, to))) : state)
  const { node } = view.domAtPos(view.state.selection.head)
  const line = node instanceof Element ? node : node.parentElement
  line?.scrollIntoView?.({ block: 'nearest' })
  if (hasFocus) view.focus()
}

function findSpot(document: Node, { blockId, offset }: Spot): number | null {
  let found: number | null = null
  document.descendants((node, position) => {
    if (found === null && node.isTextblock && node.attrs.blockId === blockId) {
      found = position + 1 + Math.min(offset, node.content.size)
    }
    return found === null && !node.isTextblock
  })
  return found
}

/** Replays the earlier documents as undoable changes. If they are only a section of the note, the rest is kept. */
function withHistory(now: EditorState, { text, earlier }: Pick<Left, 'text' | 'earlier'>): EditorState {
  const { doc, schema, plugins } = now
  const known = new Map<Node, Node>()
  function blocksOf(part: Node): Node[] {
    return part.children.map((block) => {
      const here = known.get(block) ?? schema.nodeFromJSON(block.toJSON())
      known.set(block, here)
      return here
    })
  }
  const written = blocksOf(text)
  const start = doc.children.findIndex((_, index) =>
    written.every((block, at) => doc.maybeChild(index + at)?.eq(block)),
  )
  if (start === -1 || earlier.length === 0) return now
  const around = [doc.children.slice(0, start), doc.children.slice(start + written.length)] as const
  const texts = earlier.map((part) => doc.copy(Fragment.from([...around[0], ...blocksOf(part), ...around[1]])))
  let state = EditorState.create({ doc: texts.at(-1), plugins })
  for (const next of [...texts.slice(0, -1).reverse(), doc]) {
    state = state.apply(closeHistory(createDiffTransaction(state, next).setMeta('preventUpdate', true)))
  }
  return state.apply(closeHistory(state.tr))
}
