import type { TextIn } from '@/i18n'
import type { MindMapDocument, MindMapNode } from '../document'
import { findNodeById, pathTo } from './tree'

/** All that the editor of one open map knows. Never changed in place. */
export interface EditorState {
  document: MindMapDocument
  /** In the order of choosing: the last one is the primary node, which keys and toolbar act on. */
  selection: readonly string[]
  editingId: string | null
  clipboard: { node: MindMapNode; isCut: boolean } | null
  /** A line is being drawn; null: none, or its start isn't chosen yet. */
  relation: { fromId: string | null } | null
  /** Only this branch is on the canvas. */
  focusId: string | null
  search: NodeSearch | null
  past: readonly MindMapDocument[]
  future: readonly MindMapDocument[]
}

interface NodeSearch {
  query: string
  results: readonly string[]
  /** The current match; -1 without any. */
  at: number
  /** Raised whenever somebody steps on: the canvas follows then, and not when the map changes. */
  steps: number
}

/** What an operation wants. Everything that is left out stays. */
export type Change = Partial<Omit<EditorState, 'past' | 'future'>> & {
  /** `step` can be undone and is saved; `quiet` is saved only; `shown` waits for the next save. */
  kind?: 'step' | 'quiet' | 'shown'
  notice?: { kind: 'success' | 'error'; key: TextIn<'mindMap'> }
}

/** null: there is nothing to do. */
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

/** One step back or forth. View, layout and look are no steps: they stay as they are on the screen. */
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
 * Selection, focus and editing never name what is gone or not drawn. Where nothing selected is left, a neighbour is, or
 * the keyboard would go dead.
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

/** The next of its siblings, the one before it, or its parent: the first that is still drawn. */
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

/** The current match stays the current one while it still matches. */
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

/** The same tree, with the way to the node open. */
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
