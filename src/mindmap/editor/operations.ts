/*
 * Describes what each user action changes in an open map. An operation reads the state and returns
 * only the fields to replace, or `null` if there is nothing to do; it never stores anything
 * itself. The editor applies the result and compares documents by identity, so trees are replaced,
 * not modified, and a change without a new document isn't saved. Changes of the kind `shown`
 * aren't saved either, which resizing and showing a match rely on.
 */
import { mergeTexts } from '@/lib/threeWayMerge'
import { boundaryColors, mindMapThemes } from '../appearance'
import { type MindMapColors, type MindMapNode, newBoundaryId, newMindMapNodeId, newRelationId } from '../document'
import { completeLink, isLinkTyped } from '../links'
import { planNodeMove } from './planNodeMove'
import { type EditorState, expandAncestors, findMatches, getPrimaryId, type Operation } from './state'
import {
  appendChildrenTo,
  findNodeById,
  findParentNode,
  mapNodes,
  moveNodesUnder,
  removeNodesByIds,
  topmostNodes,
  updateNodeById,
} from './tree'

/* Operations on an open map. Add new ones to the toolbar (`nodes/MindMapNodeToolbar.tsx`) or to `keys.ts` as well. */

// ---- adding, editing and deleting ----

export function addChildNode(id: string, text: string): Operation {
  // The id is generated when the operation runs, so running it twice adds two different nodes.
  return (state) => {
    const node: MindMapNode = { id: newMindMapNodeId(), text, children: [] }
    return {
      ...withRoot(state, appendChildrenTo(state.document.root, id, [node])),
      selection: [node.id],
      editingId: node.id,
    }
  }
}

/**
 * Keeps the other fields of the document, such as the layout and relations.
 */
const withRoot = (state: EditorState, root: MindMapNode) => ({ document: { ...state.document, root } })

/** Adds a sibling, except for the topmost visible node. */
export function addSiblingNode(id: string, text: string): Operation {
  return (state) => {
    const { root } = state.document
    const parent = findParentNode(root, id)
    // The root has no parent, and a sibling of the focused node would lie outside of the focused
    // branch.
    if (!parent || id === state.focusId) return { notice: { kind: 'error', key: 'cannotAddSiblingToRoot' } }
    const node: MindMapNode = { id: newMindMapNodeId(), text, children: [] }
    // The position after the node: for `b` in `a b c` it is 2, which gives `a b new c`.
    const index = parent.children.findIndex((child) => child.id === id) + 1
    const children = [...parent.children.slice(0, index), node, ...parent.children.slice(index)]
    return {
      ...changeNode(state, parent.id, (one) => ({ ...one, children })),
      selection: [node.id],
      editingId: node.id,
    }
  }
}

function changeNode(state: EditorState, id: string, change: (node: MindMapNode) => MindMapNode) {
  return withRoot(state, updateNodeById(state.document.root, id, change))
}

export function startEditing(id: string): Operation {
  return () => ({ selection: [id], editingId: id })
}

export function commitNodeEdit(id: string, typedText: string, defaultText: string): Operation {
  return (state) => {
    const text = typedText.trim() || defaultText
    // Another node's field may be open by now, and it has to stay open.
    const editingId = state.editingId === id ? null : state.editingId
    // Returns no document, so that an unchanged text adds no undo step. The editor's `commit` also
    // relies on this to notice that the text was changed back.
    if (findNodeById(state.document.root, id)?.text === text) return { editingId }
    return { ...changeNode(state, id, (node) => ({ ...node, text })), editingId }
  }
}

export const deleteSelectedNodes: Operation = (state) => {
  const { root } = state.document
  // The root is skipped, while the other selected nodes are still deleted.
  const ids = new Set(state.selection.filter((id) => id !== root.id))
  return ids.size === 0 ? null : withRoot(state, removeNodesByIds(root, ids))
}

export function toggleNodeCollapse(id: string): Operation {
  return (state) => changeNode(state, id, (node) => ({ ...node, collapsed: !node.collapsed }))
}

// ---- appearance ----

export function toggleNodeMarker(id: string, key: string): Operation {
  // Removing the last marker leaves an empty list, for which `setField` removes the whole field.
  return setField(id, 'markers', ({ markers = [] }) =>
    markers.includes(key) ? markers.filter((marker) => marker !== key) : [...markers, key],
  )
}

/** Sets a field, or removes it if the new value is empty. */
function setField<T extends 'markers' | 'link' | 'note' | 'style'>(
  id: string,
  name: T,
  getValue: (node: MindMapNode) => MindMapNode[T] | '' | undefined,
): Operation {
  return (state) =>
    changeNode(state, id, (node) => {
      // Leaves the field out instead of storing an empty value, so the node equals one that never
      // had it.
      const { [name]: _, ...rest } = node
      const value = getValue(node)
      const isEmpty = !value || (Array.isArray(value) && value.length === 0)
      return (isEmpty ? rest : { ...node, [name]: value }) as MindMapNode
    })
}

export function setNodeLink(id: string, link: string): Operation {
  return setField(id, 'link', () => (isLinkTyped(link) ? completeLink(link) : ''))
}

/**
 * `base` is the note from which typing started, and `note` is the stored one, which others may
 * have changed since. Base "Ask Ann.", typed "Please ask Ann." and stored "Ask Ann. Ask Bo." give
 * "Please ask Ann. Ask Bo."
 */
export const changeNodeNote = (id: string, base: string, text: string) =>
  setField(id, 'note', ({ note = '' }) => mergeTexts(base, text, note))

export const setNodeStyle = (id: string, style: MindMapColors | null) => setField(id, 'style', () => style ?? undefined)

/** Resizes a node while dragging. The whole drag is recorded as one step afterwards. */
export function resizeNode(id: string, width: number): Operation {
  // The caller has to keep the document from before the drag and pass it to `recordStep`.
  // Otherwise, the new width isn't saved.
  return (state) => ({ ...changeNode(state, id, (node) => ({ ...node, width })), kind: 'shown' })
}

/** Applies a theme, which replaces individual colors. */
export function applyMindMapTheme(index: number): Operation {
  return (state) => {
    const theme = mindMapThemes[index]
    if (!theme) return null
    // A theme has colors for three levels. Deeper nodes share the last one: depth 5 uses index 2.
    const root = mapNodes(state.document.root, (node, depth) => ({
      ...node,
      style: theme.levels[Math.min(depth, 2)] as MindMapColors,
    }))
    return { document: { ...state.document, root, theme: theme.name } }
  }
}

// ---- relations and frames ----

export function startRelation(fromId: string | null): Operation {
  // With `fromId: null`, a relation is being drawn but its start isn't chosen yet. `relation:
  // null` means that none is being drawn.
  return () => ({ relation: { fromId }, notice: { kind: 'success', key: 'relationStart' } })
}

/** Handles a click on a node while a relation is being drawn. */
export function handleRelationClick(id: string): Operation {
  return (state) => {
    if (!state.relation) return null
    const { fromId } = state.relation
    if (!fromId) return startRelation(id)(state)
    // Clicking the start again only clears it, and the next click chooses a new one.
    if (fromId === id) return { relation: { fromId: null } }
    const relations = state.document.relations ?? []
    // Ends without a second, identical relation. One in the opposite direction counts as different
    // and is added.
    if (relations.some((one) => one.fromId === fromId && one.toId === id)) return { relation: null }
    const added = [...relations, { id: newRelationId(), fromId, toId: id }]
    return {
      document: { ...state.document, relations: added },
      relation: null,
      notice: { kind: 'success', key: 'relationCreated' },
    }
  }
}

export const createBoundary: Operation = (state) => {
  if (state.selection.length < 2) return { notice: { kind: 'error', key: 'selectNodesFirst' } }
  const boundaries = state.document.boundaries ?? []
  // Starts again after the last color: with six colors, the seventh frame would get index 6 % 6 =
  // 0.
  const color = boundaryColors[boundaries.length % boundaryColors.length] as string
  const added = [...boundaries, { id: newBoundaryId(), nodeIds: state.selection, color }]
  return {
    document: { ...state.document, boundaries: added },
    notice: { kind: 'success', key: 'boundaryCreated' },
  }
}

// ---- moving and copying ----

export function moveNodesByDrop(draggedId: string, targetId: string): Operation {
  return (state) => {
    const { root } = state.document
    const { nodeIds, reason } = planNodeMove(root, draggedId, targetId, state.selection)
    if (reason === 'target-selected') return { notice: { kind: 'error', key: 'notUnderSelected' } }
    if (reason === 'descendant') return { notice: { kind: 'error', key: 'notUnderItself' } }
    // Dropping a node on itself or dragging the root ends here, without a notice.
    if (nodeIds.length === 0) return null
    return { ...withRoot(state, moveNodesUnder(root, targetId, nodeIds)), selection: nodeIds }
  }
}

export function copyNode(id: string): Operation {
  return ({ document }) => {
    // Keeps the node as it is now. Later edits don't appear in pasted copies, unlike with
    // `cutNode`, where only the id matters when pasting.
    const node = findNodeById(document.root, id)
    return node && { clipboard: { node, isCut: false }, notice: { kind: 'success', key: 'copied' } }
  }
}

/** Marks a node as cut. It is moved when it is pasted. */
export function cutNode(id: string): Operation {
  return ({ document }) => {
    const node = id === document.root.id ? null : findNodeById(document.root, id)
    return node && { clipboard: { node, isCut: true }, notice: { kind: 'success', key: 'cut' } }
  }
}

export const pasteNode: Operation = (state) => {
  const targetId = getPrimaryId(state)
  if (!state.clipboard || !targetId) return null
  const { root } = state.document
  const { node, isCut } = state.clipboard
  const notice = { kind: 'success', key: 'pasted' } as const
  if (!isCut) {
    // The whole branch gets new ids on each paste, because the clipboard is kept and can be pasted
    // again. Relations and frames refer to ids, so they aren't copied.
    const copy = mapNodes(node, (one) => ({ ...one, id: newMindMapNodeId() }))
    return { ...withRoot(state, appendChildrenTo(root, targetId, [copy])), selection: [copy.id], notice }
  }
  // Uses the current node, which may have changed since it was cut.
  const plan = planNodeMove(root, node.id, targetId, [])
  // The empty selection above means that only the cut node is checked, so the remaining reasons
  // are pasting it into itself or its own branch.
  if (plan.reason) return { notice: { kind: 'error', key: 'notUnderItself' } }
  // The cut node is no longer in the map, so only the clipboard is emptied.
  if (topmostNodes(root, new Set([node.id])).length === 0) return { clipboard: null }
  return {
    ...withRoot(state, moveNodesUnder(root, targetId, [node.id])),
    selection: [node.id],
    clipboard: null,
    notice,
  }
}

// ---- selection and view ----

export function select(...ids: string[]): Operation {
  // Without ids, this clears the selection.
  return () => ({ selection: ids })
}

export function toggleSelected(id: string): Operation {
  return ({ selection }) => ({
    selection: selection.includes(id) ? selection.filter((one) => one !== id) : [...selection, id],
  })
}

/** Selects a node in the outline, which may be outside of the focused branch. */
export function selectAnywhere(id: string): Operation {
  return ({ document, focusId }) => {
    const focusedNode = focusId && findNodeById(document.root, focusId)
    // The focus stays if the node is inside the focused branch. It only ends when the node would
    // otherwise not be shown.
    return { selection: [id], editingId: null, ...(focusedNode && !findNodeById(focusedNode, id) && { focusId: null }) }
  }
}

export function focusNode(focusId: string | null): Operation {
  return () => ({ focusId })
}

export function searchNodes(query: string): Operation {
  return (state) => {
    // Rises with each search and step, even if the same match is shown again, as when stepping
    // through a single result.
    const stepCount = (state.search?.stepCount ?? 0) + 1
    const matches = findMatches(state.document.root, { query, results: [], currentIndex: 0 })
    return showMatch(state, { query, stepCount, ...matches })
  }
}

export function stepToMatch(direction: 1 | -1): Operation {
  return (state) => {
    const { search } = state
    if (!search || search.results.length === 0) return null
    // Adding the length avoids a negative index: with three results, going back from 0 gives (0 -
    // 1 + 3) % 3 = 2, and going on from 2 gives 0.
    const currentIndex = (search.currentIndex + direction + search.results.length) % search.results.length
    return showMatch(state, { ...search, currentIndex, stepCount: search.stepCount + 1 })
  }
}

export const endSearch: Operation = () => ({ search: null })

function showMatch(state: EditorState, search: NonNullable<EditorState['search']>) {
  const id = search.results[search.currentIndex]
  // Without a match, the selection, focus and folding stay as they are.
  if (!id) return { search }
  const root = expandAncestors(state.document.root, id)
  // Keeps the same document if nothing had to be unfolded, so that it doesn't look changed.
  const document = root === state.document.root ? state.document : { ...state.document, root }
  const focusedNode = state.focusId && findNodeById(root, state.focusId)
  const isOutsideFocus = focusedNode && !findNodeById(focusedNode, id)
  return { document, search, selection: [id], kind: 'shown', ...(isOutsideFocus && { focusId: null }) } as const
}
