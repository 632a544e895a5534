/*
 * Feeds hand-made drag events to the handlers of `useTreePointer`, to check that a drop is judged
 * by its own event and not by the `dragover` before it.
 */
import { renderHook } from '@testing-library/react'
import type { DragEvent } from 'react'
import { expect, it, vi } from 'vitest'
import type { KnowledgeTreeNode } from './model'
import type { TreeActions } from './useTreeActions'
import { useTreePointer } from './useTreePointer'

it('a node moves below the row where it is dropped, not below one that it passed', () => {
  const visibleNodes = ['passed', 'target', 'locked'].map(
    (id) => ({ id, access: { capabilities: { canCreate: id !== 'locked' } } }) as KnowledgeTreeNode,
  )
  const drop = vi.fn()
  const actions = { drop } as unknown as TreeActions
  const options = { visibleNodes, unlockedFolderIds: new Set<string>(), actions, openMenuAt() {} }
  const { handlers } = renderHook(() => useTreePointer(options)).result.current
  // A detached element is enough, since `closest` also matches the element itself. Coordinates can
  // be left out because no `onDragStart` has recorded a press.
  const over = (id: string) => {
    const target = document.createElement('div')
    target.dataset.knowledgeTreeNodeId = id
    const dataTransfer = { types: ['application/x-sorna-tree-node'], files: [], getData: () => 'dragged' }
    return { target, dataTransfer, preventDefault() {} } as unknown as DragEvent
  }
  handlers.onDragOver(over('passed'))
  // The row passed before would accept the node, but this one lacks `canCreate`.
  handlers.onDrop(over('locked'))
  expect(drop).not.toHaveBeenCalled()
  handlers.onDragOver(over('passed'))
  handlers.onDrop(over('target'))
  expect(drop).toHaveBeenCalledExactlyOnceWith('dragged', 'target')
})
