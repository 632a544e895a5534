/*
 * Checks the three-way merge on one small base tree. Both sides are made by running real editor
 * operations on that base, and the joined tree is compared as a short string, with null for a
 * conflict. A second test passes finished documents to check the parts outside the tree.
 */
import { expect, it } from 'vitest'
import type { MindMapDocument, MindMapNode } from './document'
import * as act from './editor/operations'
import { applyChange, createEditorState, type Operation } from './editor/state'
import { mergeMindMaps } from './mergeMindMaps'

const node = (id: string, ...children: MindMapNode[]): MindMapNode => ({ id, text: id, children })
const base: MindMapDocument = { root: node('root', node('a', node('a1')), node('b'), node('c')) }

/**
 * Starts from `base` on each call, so the two sides don't see each other's edits. An operation
 * without a change leaves the state as it was.
 */
function edited(...operations: Operation[]): MindMapDocument {
  return operations.reduce((state, operation) => {
    const change = operation(state)
    return change ? applyChange(state, change) : state
  }, createEditorState(base)).document
}

const write = (id: string, text: string) => act.commitNodeEdit(id, text, 'New')
/**
 * Draws `base` as "root(a(a1) b c)". Only texts and nesting appear, not markers.
 */
const draw = ({ text, children }: MindMapNode): string =>
  text + (children.length > 0 ? `(${children.map(draw).join(' ')})` : '')

/**
 * The second operation finds the new node through `editingId`, so it has to follow the first
 * directly.
 */
const add = (under: string, text: string): Operation[] => [
  act.addChildNode(under, text),
  (state) => write(state.editingId ?? '', text)(state),
]

// In the last row, a hangs below b and b below a, so only root and c are reached: 2 of 5 merged
// nodes, hence null. In the row before, x is left without its parent a1.
it.each<[string, Operation[], Operation[], string | null]>([
  ['texts', [write('a', 'A')], [write('b', 'B')], 'root(A(a1) B c)'],
  ['new nodes', add('root', 'x'), add('root', 'y'), 'root(a(a1) b c y x)'],
  ['the same new text', [write('a', 'A')], [write('a', 'A')], 'root(A(a1) b c)'],
  ['text and marker of one node', [write('a', 'A')], [act.toggleNodeMarker('a', 'done')], 'root(A(a1) b c)'],
  ['a branch moved, a node in it written', [act.moveNodesByDrop('a', 'b')], [write('a1', 'A1')], 'root(b(a(A1)) c)'],
  ['a node deleted, another written', [act.select('b'), act.deleteSelectedNodes], [write('c', 'C')], 'root(a(a1) C)'],
  ['two names of the map', [write('root', 'root, new')], [write('root', 'my root')], 'my root, new(a(a1) b c)'],
  ['two texts of one node', [write('a', 'A')], [write('a', 'B')], null],
  ['a branch deleted that the other has grown', [act.select('a'), act.deleteSelectedNodes], add('a1', 'x'), null],
  ['two branches moved below one another', [act.moveNodesByDrop('a', 'b')], [act.moveNodesByDrop('b', 'a')], null],
])('joins %s', (_, mine, theirs, result) => {
  const joined = mergeMindMaps(base, edited(...mine), edited(...theirs))
  expect(joined && draw(joined.root)).toBe(result)
})

// Own changes remove 1 and add 3, the others add 4. The additions of the others come before the
// own ones, which gives 2, 4, 3.
it('merges relations and frames, and keeps the local view', () => {
  const line = (id: string) => ({ id, fromId: 'a', toId: 'b' })
  const old = { ...base, relations: [line('1'), line('2')] }
  const mine = { ...old, relations: [line('2'), line('3')], viewport: { x: 1, y: 1, zoom: 1, userSet: true } }
  const theirs = { ...old, relations: [line('1'), line('2'), line('4')], layout: 'left-right' as const }
  expect(mergeMindMaps(old, mine, theirs)).toMatchObject({
    relations: [line('2'), line('4'), line('3')],
    viewport: { x: 1 },
    layout: 'left-right',
  })
})
