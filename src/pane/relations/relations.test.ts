/*
 * Checks the pure functions behind the relations panel with small hand-made graphs, without
 * rendering or requests. The layout is checked by exact coordinates for one node and by distances
 * for many.
 */
import { expect, it } from 'vitest'
import type { NoteBacklink } from '@/api/routes/notes'
import { filterGraph, groupBacklinks, layOutGraph } from './relations'

it('groups backlinks by the note they come from', () => {
  const backlinks = ['a', 'b', 'a', 'a'].map(
    (id) => ({ sourceNoteId: id, title: id, linkType: 'note' }) as NoteBacklink,
  )
  // Note b interrupts the links from a, so this also proves that groups needn't be adjacent and
  // keep the order of first appearance.
  expect(groupBacklinks(backlinks).map((group) => [group.sourceNoteId, group.backlinks.length])).toEqual([
    ['a', 3],
    ['b', 1],
  ])
})

it('filters the graph by link type and always keeps the open note', () => {
  const nodes = ['open', 'a', 'b'].map((id) => ({ id, title: id }))
  const edges = [
    { sourceNoteId: 'a', targetNoteId: 'b', linkType: 'block' as const },
    { sourceNoteId: 'open', targetNoteId: 'a', linkType: 'note' as const },
  ]
  // With 'block' the open note has no edge left and must still be listed first, in its original
  // place.
  const shown = (type: 'all' | 'note' | 'block') =>
    filterGraph({ nodes, edges }, type, 'open').nodes.map(({ id }) => id)
  expect([shown('all'), shown('note'), shown('block')]).toEqual([
    ['open', 'a', 'b'],
    ['open', 'a'],
    ['open', 'a', 'b'],
  ])
})

it('places the first node at the top of a circle, and many nodes in several circles', () => {
  const nodes = (count: number) => Array.from({ length: count }, (_, index) => ({ id: String(index), title: '' }))
  expect(layOutGraph(nodes(1))).toMatchObject({ width: 420, height: 380 })
  // A single node sits straight above the centre: x = 420 / 2 = 210 and y = 380 / 2 - 135 = 55.
  expect(layOutGraph(nodes(1)).positions.get('0')).toEqual({ x: 210, y: 55 })
  // The circles take 16, 32, 48, 64 and 80 nodes, 240 in all, and a sixth takes the remaining 60.
  const { positions, width } = layOutGraph(nodes(300))
  const all = [...positions.values()]
  const isFree = all.every((a, index) => all.slice(index + 1).every((b) => Math.hypot(a.x - b.x, a.y - b.y) > 40))
  expect([all.length, isFree, all.every(({ x }) => x > 0 && x < width)]).toEqual([300, true, true])
})
