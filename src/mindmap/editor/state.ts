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
  currentIndex: number
  /** Increases when the user types or steps to another match. Only then, the canvas moves to the match. */
  stepCount: number
}

/** The changes of an operation. Omitted fields keep their values. */
export type Change = Partial<Omit<EditorState, 'past' | 'future'>> & {
  /** `step`: saved and undoable. `quiet`: only saved. `shown`: saved with the next change. */
  kind?: 'step' | 'quiet' | 'shown'
  notice?: { kind: 'success' | 'error'; key: TextIn<'mindMap'> }
}

/** Returns `null` if there is nothing to do. */
export type Operation = (state: EditorState) => Change | null

const maxHistory = 50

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
    next.past = [...state.past, state.document].slice(1 - maxHistory)
    next.future = []
  }
  return isChanged || next.focusId !== state.focusId ? removeLostNodes(next, state) : next
}

export const getPrimaryId = (state: Pick<EditorState, 'selection'>) => state.selection.at(-1) ?? null

/** Undoes or redoes one step. View, layout and style aren't part of the steps and stay unchanged. */
export function stepThroughHistory(state: EditorState, direction: 'past' | 'future'): EditorState {
  const [from, to] = direction === 'past' ? (['past', 'future'] as const) : (['future', 'past'] as const)
  const target = state[from].at(-1)
  if (!target) return state
  const { viewport, layout, appearance } = state.document
  const { viewport: _v, layout: _l, appearance: _a, ...content } = target
  const document = { ...content, ...omitUndefined({ viewport, layout, appearance }) }
  const steps = { [from]: state[from].slice(0, -1), [to]: [...state[to], state.document] }
  return removeLostNodes({ ...state, document, editingId: null, ...steps }, state)
}

function omitUndefined<T extends object>(fields: T): Partial<T> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<T>
}

/**
 * Removes deleted and hidden nodes from selection, focus and editing. If nothing remains selected, a neighbor is
 * selected, so that shortcuts keep working.
 */
function removeLostNodes(state: EditorState, before: EditorState): EditorState {
  const { root } = state.document
  const focusId = state.focusId && findNodeById(root, state.focusId) ? state.focusId : null
  const visibleIds = getVisibleIds((focusId && findNodeById(root, focusId)) || root)
  const remaining = state.selection.filter((id) => visibleIds.has(id))
  const lostId = remaining.length === 0 ? getPrimaryId(state) : null
  const successorId = lostId && findVisibleNeighbor(before.document.root, lostId, visibleIds)
  const selection = successorId ? [successorId] : remaining
  return {
    ...state,
    focusId,
    selection: selection.length === state.selection.length && !successorId ? state.selection : selection,
    editingId: state.editingId && visibleIds.has(state.editingId) ? state.editingId : null,
    search: state.search && { ...state.search, ...findMatches(root, state.search) },
  }
}

/** The nearest visible node: the next sibling, the previous one, or the parent. */
function findVisibleNeighbor(root: MindMapNode, id: string, visibleIds: ReadonlySet<string>): string | undefined {
  const path = pathTo(root, id)
  for (let depth = path.length - 1; depth > 0; depth -= 1) {
    const siblings = path[depth - 1]?.children.map(({ id }) => id) ?? []
    const index = siblings.indexOf(path[depth]?.id ?? '')
    const candidates = [...siblings.slice(index + 1), ...siblings.slice(0, index).reverse(), path[depth - 1]?.id ?? '']
    const found = candidates.find((one) => visibleIds.has(one))
    if (found) return found
  }
  return undefined
}

function getVisibleIds(start: MindMapNode): ReadonlySet<string> {
  const ids = new Set<string>()
  function add(node: MindMapNode): void {
    ids.add(node.id)
    if (!node.collapsed) node.children.forEach(add)
  }
  add(start)
  return ids
}

/** Searches again and keeps the current match if it still matches. */
export function findMatches(
  root: MindMapNode,
  { query, results: before, currentIndex }: Pick<NodeSearch, 'query' | 'results' | 'currentIndex'>,
): Pick<NodeSearch, 'results' | 'currentIndex'> {
  const searchText = query.trim().toLowerCase()
  if (!searchText) return { results: [], currentIndex: -1 }
  const results: string[] = []
  function visit(node: MindMapNode): void {
    const texts = [node.text, node.note, node.link]
    if (texts.some((text) => text?.toLowerCase().includes(searchText))) results.push(node.id)
    node.children.forEach(visit)
  }
  visit(root)
  const index = results.indexOf(before[currentIndex] ?? '')
  return {
    results,
    currentIndex: index === -1 ? Math.min(Math.max(currentIndex, 0), results.length - 1) : index,
  }
}

export function expandAncestors(root: MindMapNode, id: string): MindMapNode {
  const collapsedIds = new Set(
    pathTo(root, id)
      .slice(0, -1)
      .filter(({ collapsed }) => collapsed)
      .map(({ id }) => id),
  )
  if (collapsedIds.size === 0) return root
  function expand(node: MindMapNode): MindMapNode {
    return {
      ...node,
      ...(collapsedIds.has(node.id) && { collapsed: false }),
      children: node.children.map(expand),
    }
  }
  return expand(root)
}
