/*
 * Checks the new sibling order and the marked edge for drags over a small list, with each result
 * written as the joined ids and the edge.
 */
import { expect, it } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import { findTaskDrop } from './taskDrop'

/** 'X' is completed, 'h' hidden by a filter; 'sub' has another parent. */
const tasks = ['a', 'b', 'X', 'h', 'c', 'sub'].map(
  (id) => ({ id, parentId: id === 'sub' ? 'a' : null, isCompleted: id === 'X' ? 1 : 0 }) as Task,
)
/**
 * 'h' is missing here, so it can't be a target, but it must still appear in the resulting order.
 */
const listedIds = new Set(['a', 'sub', 'b', 'c', 'X'])

it.each([
  ['a', 'b', 'upper', 'baXhc bottom'],
  ['a', 'b', 'lower', 'baXhc bottom'],
  ['a', 'c', 'upper', 'baXhc top'],
  ['a', 'c', 'lower', 'bcXha bottom'],
  ['c', 'b', 'lower', 'acXhb top'],
  ['c', 'a', 'lower', 'acXhb bottom'],
  ['c', 'a', 'upper', 'caXhb top'],
  ['a', 'X', 'upper', ''],
  ['a', 'sub', 'upper', ''],
  ['a', 'a', 'lower', ''],
  ['a', null, 'upper', 'bcXha bottom'],
])('dragging %s to %s (%s half) gives %j', (draggedId, targetId, half, result) => {
  // For a over b, the upper half would be a's own place, so the two change places: 'baXhc bottom'.
  const drop = findTaskDrop(tasks, listedIds, { draggedId, targetId, isInLowerHalf: half === 'lower' })
  expect(drop ? `${drop.siblings.map(({ id }) => id).join('')} ${drop.edge}` : '').toBe(result)
})
