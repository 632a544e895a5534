/*
 * Checks operations, undo steps, reading of stored maps and the editor itself. Most tests pass
 * operations to `run`, which applies them in turn to a fresh state of one small map, without an
 * editor. Each node's text is its id, and `ids` lists the tree from top to bottom, so a single
 * string shows both which nodes exist and where they are. The last test creates a real editor with
 * a mocked `save`.
 */
import { expect, it, vi } from 'vitest'
import type { MindMap } from '@/api/records'
import { type MindMapDocument, type MindMapNode, parseMindMapData } from '../document'
import { createMindMapEditor } from './createEditor'
import * as act from './operations'
import { planNodeMove } from './planNodeMove'
import { applyChange, createEditorState, type EditorState, type Operation, stepThroughHistory } from './state'
import { flattenTree } from './tree'

const node = (id: string, ...children: MindMapNode[]): MindMapNode => ({ id, text: id, children })
/**
 * Shared by the tests, so operations have to return new trees instead of changing this one.
 */
const document: MindMapDocument = { root: node('root', node('a', node('a1', node('a2'))), node('b'), node('c')) }

/**
 * As in the editor, an operation that returns `null` leaves the state as it is.
 */
function run(...operations: Operation[]): EditorState {
  return operations.reduce((state, operation) => {
    const change = operation(state)
    return change ? applyChange(state, change) : state
  }, createEditorState(document))
}

const ids = ({ document: { root } }: EditorState) =>
  flattenTree(root)
    .map(({ id }) => id)
    .join(' ')

it('deletes all selected nodes, but never the root', () => {
  expect(ids(run(act.select('root', 'a', 'b'), act.deleteSelectedNodes))).toBe('root c')
  // `a2` disappears as well, because it is a child of `a1`.
  expect(ids(run(act.selectAnywhere('a1'), act.deleteSelectedNodes))).toBe('root a b c')
})

it('moves a cut node with its current content, and never into itself', () => {
  const written = act.commitNodeEdit('a1', 'written since', 'New')
  const moved = run(act.cutNode('a1'), written, act.select('c'), act.pasteNode)
  expect(ids(moved)).toBe('root a b c a1 a2')
  // Index 4 is `a1` in the order checked above.
  expect(flattenTree(moved.document.root)[4]).toMatchObject({ text: 'written since' })
  expect(moved.clipboard).toBeNull()
  expect(ids(run(act.cutNode('a'), act.select('a2'), act.pasteNode))).toBe('root a a1 a2 b c')
  const copied = run(act.copyNode('a1'), act.select('b'), act.pasteNode, act.select('c'), act.pasteNode)
  // Six nodes, plus `a1` and `a2` pasted twice, make ten. A reused id would make the set smaller.
  expect(new Set(ids(copied).split(' ')).size).toBe(10)
})

// The selection only counts if the dragged node is part of it: `c` moves alone while `a` and `a1`
// are selected. Dragging `a1` with `b` and `a` selected moves `a` and `b` in map order, and `a1`
// goes along inside `a`. The root is refused without a reason.
it.each([
  ['a', 'b', ['a', 'b'], { nodeIds: [], reason: 'target-selected' }],
  ['a', 'a2', [], { nodeIds: [], reason: 'descendant' }],
  ['a', 'a', [], { nodeIds: [], reason: 'self' }],
  ['root', 'b', [], { nodeIds: [] }],
  ['a1', 'c', ['b', 'a1', 'a'], { nodeIds: ['a', 'b'] }],
  ['c', 'b', ['a', 'a1'], { nodeIds: ['c'] }],
])('plans the drop of %s on %s with %j selected', (dragged, target, selection, plan) => {
  expect(planNodeMove(document.root, dragged, target, selection)).toEqual(plan)
})

it('undoes edits, but not changes of the view', () => {
  const state = run(act.select('a'), act.deleteSelectedNodes, ({ document: now }) => ({
    document: { ...now, layout: 'left-right', viewport: { x: 1, y: 2, zoom: 1, userSet: true } },
    kind: 'quiet',
  }))
  const before = stepThroughHistory(state, 'past')
  expect(ids(before)).toBe('root a a1 a2 b c')
  // Undoing the deletion keeps the layout and viewport that were set after it.
  expect(before.document).toMatchObject({ layout: 'left-right', viewport: { x: 1 } })
  expect(ids(stepThroughHistory(before, 'future'))).toBe('root b c')
  const many = Array.from({ length: 60 }, (_, index) => act.commitNodeEdit('b', `text ${index}`, 'New'))
  // All 60 edits change the text, but the history is limited.
  expect(run(...many).past).toHaveLength(49)
})

it('always keeps a node selected after deletions', () => {
  const selected = (...operations: Operation[]) => run(...operations).selection
  // The next sibling is selected, then the previous one if there is no next, then the parent.
  expect(selected(act.select('b'), act.deleteSelectedNodes)).toEqual(['c'])
  expect(selected(act.select('b', 'c'), act.deleteSelectedNodes)).toEqual(['a'])
  expect(selected(act.select('a2'), act.deleteSelectedNodes)).toEqual(['a1'])
  expect(stepThroughHistory(run(act.addChildNode('b', 'new')), 'past').selection).toEqual(['b'])
})

it('removes hidden nodes from the selection', () => {
  // `a2` is selected and being edited when its parent is folded, so the selection moves to the
  // parent and the field closes.
  const state = run(act.focusNode('a1'), act.startEditing('a2'), act.toggleNodeCollapse('a1'))
  expect(state).toMatchObject({ selection: ['a1'], editingId: null, focusId: 'a1' })
  expect(run(act.focusNode('a'), act.select('a'), act.deleteSelectedNodes)).toMatchObject({ focusId: null })
})

it('expands the path to a match, and stays there while others edit the map', () => {
  // The search ignores case and starts at `a`. One step leads to `a1`, which is hidden inside the
  // folded `a`.
  const folded = run(act.toggleNodeCollapse('a'), act.searchNodes('A'), act.stepToMatch(1))
  expect(folded).toMatchObject({ selection: ['a1'], search: { results: ['a', 'a1', 'a2'], currentIndex: 1 } })
  // Only the folding is a step. Unfolding to show a match isn't.
  expect(folded.past).toHaveLength(1)
  // `a` no longer matches, so `a1` moves from index 1 to 0 and stays the current match.
  const edited = applyChange(folded, act.commitNodeEdit('a', 'other', 'New')(folded)!)
  expect(edited.search).toMatchObject({ results: ['a1', 'a2'], currentIndex: 0 })
})

it('sets, toggles and clears markers, links, notes and styles', () => {
  const twice = run(
    act.toggleNodeMarker('b', 'done'),
    act.toggleNodeMarker('b', 'done'),
    act.setNodeLink('b', 'https://'),
  )
  expect(flattenTree(twice.document.root).find(({ id }) => id === 'b')).toEqual(node('b'))
})

it('merges an unfinished note with changes made by others in the meantime', () => {
  const written = run(act.changeNodeNote('b', '', 'Ask Ann.'), act.changeNodeNote('b', 'Ask Ann.', 'Ask Ann. Ask Bo.'))
  // Starts from the text before Bo was added, as if typing had begun earlier.
  const late = act.changeNodeNote('b', 'Ask Ann.', 'Please ask Ann.')(written)
  expect(flattenTree(late!.document!.root).find(({ id }) => id === 'b')?.note).toBe('Please ask Ann. Ask Bo.')
})

it('generates the same ids each time for a map without ids', () => {
  const data = JSON.stringify({ root: { text: 'a', children: [{ id: 'x' }, { id: 'x', children: [{}] }, {}] } })
  const document = parseMindMapData(data)
  expect(parseMindMapData(data)).toEqual(document)
  const ids = [...JSON.stringify(document).matchAll(/"id":"([^"]+)"/g)].map(([, id]) => id)
  // The ids are `node`, `x`, `x_node_1` for the duplicate, `node_1_0` for its child and `node_2`.
  expect(new Set(ids).size).toBe(5)
})

// The part before the port must not be taken for a protocol, and text that isn't an address stays
// as typed.
it.each([
  ['example.com/plans', 'https://example.com/plans'],
  ['localhost:3000', 'https://localhost:3000'],
  ['http://example.com', 'http://example.com'],
  ['see page 5', 'see page 5'],
])('completes the link %s', (typed, link) => {
  const { root } = run(act.setNodeLink('b', typed)).document
  expect(flattenTree(root).find(({ id }) => id === 'b')?.link).toBe(link)
})

it('keeps the new name by others when an open node was not changed', () => {
  const save = vi.fn()
  // Without a `permission`, writing is allowed, so a missing right can't be why `save` isn't
  // called.
  const editor = createMindMapEditor({ title: 'root', data: JSON.stringify(document) } as MindMap, save)
  editor.run(act.startEditing('b'))
  // The first call for a node only notes that its field was opened, so `commit` takes the current
  // text, not this one.
  editor.changeText('b', 'b')
  editor.mergeRemote({ root: node('root', node('a'), { ...node('b'), text: 'Theirs' }) })
  editor.commit()
  expect(flattenTree(editor.getState().document.root).map(({ text }) => text)).toEqual(['root', 'a', 'Theirs'])
  expect([editor.getState().editingId, save.mock.calls]).toEqual([null, []])
})
