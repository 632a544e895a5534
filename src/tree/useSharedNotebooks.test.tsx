/*
 * Checks how the shared folders in the store follow the tree: nodes that didn't come from the
 * server may only add folders, while a loaded tree replaces the list.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { AppProvider, type SharedNotebook, useApp, useAppActions } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import type { TreeState } from './treeStore'
import { useSharedNotebooks } from './useSharedNotebooks'

const shared = (id: string) =>
  ({
    id: `notebook:${id}`,
    resourceId: id,
    resourceType: 'notebook',
    sharedRootId: id,
    access: { capabilities: {} },
  }) as KnowledgeTreeNode

/**
 * Runs the hook beside readers of the same store, so that the test sees what its effect has
 * written.
 */
function useAll(state: TreeState) {
  useSharedNotebooks(state)
  return { ...useApp(), actions: useAppActions() }
}

it('a folder that was just joined is only removed by a tree from the server', () => {
  const tree = (hasLoaded: boolean, ...nodes: KnowledgeTreeNode[]) => ({ nodes, hasLoaded }) as unknown as TreeState
  const { result, rerender } = renderHook(useAll, { wrapper: AppProvider, initialProps: tree(false) })
  const listed = () => result.current.state.sharedNotebooks.map(({ id }) => id)
  act(() => result.current.actions.setSharedNotebooks([{ id: 'joined' } as SharedNotebook]))
  rerender(tree(false, shared('older')))
  expect(listed()).toEqual(['joined', 'older'])
  // The tree lists the same folder as before, so `hasLoaded` alone decides that 'joined' goes.
  rerender(tree(true, shared('older')))
  expect(listed()).toEqual(['older'])
})
