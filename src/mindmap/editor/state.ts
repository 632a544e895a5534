import type { TextIn } from '@/i18n'
import type { MindMapDocument, MindMapNode } from '../document'
import { findNodeById, pathTo } from './tree'

export interface EditorState {
  document: MindMapDocument
  /** Selected nodes in the order of selection. Shortcuts and the toolbar apply to the last one. */
  selection: readonly string[]
  editingId: string | null
  clipboard: { node: MindMapNode; isCut: boolean } | null
  /** The relation being drawn, or `null`. `fromId` is `null` until its start is chosen. */
  relation: { fromId: string | null } | null
  /** Only this branch is shown on the canvas. */
  focusId: string | null
  search: NodeSearch | null
  past: readonly MindMapDocument[]
  future: readonly MindMapDocument[]
}

interface NodeSearch {
  query: string
  results: readonly string[]
  /** Index of the current match, or -1. */
  at: number
  /** Increases when the user steps to another match, so that the canvas follows only then. */
  steps: number
}

/** The changes of an operation. Omitted fields keep their values. */
export type Change = Partial<Omit<EditorState, 'past' | 'future'>> & {
  /** `step`: saved and undoable. `quiet`: only saved. `shown`: saved with the next change. */
  kind?: 'step' | 'quiet' | 'shown'
  notice?: { kind: 'success' | 'error'; key: TextIn<'mindMap'> }
}

/** Returns `null` if there is nothing to do. */
export type Operation = (state: EditorState) => Change | null

const maxUndone = 50

export function createEditorState(document: MindMapDocument): EditorState {
  return {
    document,
    selection: [],
    editingId: null,
    clipboard: null,
    relation: null,
    focusId: null,
    search: null,
    past: [],
    future: [],
  }
}

export function applyChange(state: EditorState, { kind = 'step', notice: _, ...change }: Change): EditorState {
  const next = { ...state, ...change }
  const isChanged = next.document !== state.document
  if (isChanged && kind === 'step') {
    next.past = [...state.past, state.document].slice(1 - maxUndone)
    next.future = []
  }
  return isChanged || next.focusId !== state.focusId ? withoutLostNodes(next, state) : next
}

export const primaryOf = (state: Pick<EditorState, 'selection'>) => state.selection.at(-1) ?? null

/** Undoes or redoes one step. View, layout and style aren't part of the steps and stay unchanged. */
export function stepThroughHistory(state: EditorState, way: 'past' | 'future'): EditorState {
  const [from, to] = way === 'past' ? (['past', 'future'] as const) : (['future', 'past'] as const)
  const target = state[from].at(-1)
  if (!target) return state
  const { viewport, layout, appearance } = state.document
  const { viewport: _v, layout: _l, appearance: _a, ...content } = target
  const document = { ...content, ...defined({ viewport, layout, appearance }) }
  const steps = { [from]: state[from].slice(0, -1), [to]: [...state[to], state.document] }
  return withoutLostNodes({ ...state, document, editingId: null, ...steps }, state)
}

function defined<T extends object>(fields: T): Partial<T> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<T>
}

/**
 * Removes deleted and hidden nodes from selection, focus and editing. If nothing remains selected, a neighbor is selected,
 * so that shortcuts keep working.
 */
function withoutLostNodes(state: EditorState, before: EditorState): EditorState {
  const { root } = state.document
  const focusId = state.focusId && findNodeById(root, state.focusId) ? state.focusId : null
  const drawn = drawnIds((focusId && findNodeById(root, focusId)) || root)
  const left = state.selection.filter((id) => drawn.has(id))
  const lost = left.length === 0 ? primaryOf(state) : null
  const heir = lost && neighbourOf(before.document.root, lost, drawn)
  const selection = heir ? [heir] : left
  return {
    ...state,
    focusId,
    selection: selection.length === state.selection.length && !heir ? state.selection : selection,
    editingId: state.editingId && drawn.has(state.editingId) ? state.editingId : null,
    search: state.search && { ...state.search, ...searchResults(root, state.search) },
  }
}

/** The nearest visible node: the next sibling, the previous one, or the parent. */
function neighbourOf(root: MindMapNode, id: string, drawn: ReadonlySet<string>): string | undefined {
  const path = pathTo(root, id)
  for (let depth = path.length - 1; depth > 0; depth -= 1) {
    const siblings = path[depth - 1]?.children.map(({ id }) => id) ?? []
    const at = siblings.indexOf(path[depth]?.id ?? '')
    const near = [...siblings.slice(at + 1), ...siblings.slice(0, at).reverse(), path[depth - 1]?.id ?? '']
    const found = near.find((one) => drawn.has(one))
    if (found) return found
  }
  return undefined
}

function drawnIds(start: MindMapNode): ReadonlySet<string> {
  const ids = new Set<string>()
  function add(node: MindMapNode): void {
    ids.add(node.id)
    if (!node.collapsed) node.children.forEach(add)
  }
  add(start)
  return ids
}

/** Searches again and keeps the current match if it still matches. */
export function searchResults(
  root: MindMapNode,
  { query, results: before, at }: Pick<NodeSearch, 'query' | 'results' | 'at'>,
): Pick<NodeSearch, 'results' | 'at'> {
  const sought = query.trim().toLowerCase()
  if (!sought) return { results: [], at: -1 }
  const results: string[] = []
  function look(node: MindMapNode): void {
    const texts = [node.text, node.note, node.link]
    if (texts.some((text) => text?.toLowerCase().includes(sought))) results.push(node.id)
    node.children.forEach(look)
  }
  look(root)
  const same = results.indexOf(before[at] ?? '')
  return { results, at: same === -1 ? Math.min(Math.max(at, 0), results.length - 1) : same }
}

/** Returns the tree with all ancestors of the node expanded. */
export function withPathOpen(root: MindMapNode, id: string): MindMapNode {
  const closed = new Set(
    pathTo(root, id)
      .slice(0, -1)
      .filter(({ collapsed }) => collapsed)
      .map(({ id }) => id),
  )
  if (closed.size === 0) return root
  function open(node: MindMapNode): MindMapNode {
    return {
      ...node,
      ...(closed.has(node.id) && { collapsed: false }),
      children: node.children.map(open),
    }
  }
  return open(root)
}
