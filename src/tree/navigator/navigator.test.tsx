/*
 * Tests the navigator at two depths: the search index and the list of recent documents through
 * their functions, and moving between levels through the rendered component. The rendered tests
 * share one spy on the API's `list`. They change its answer, reload `treeStore` and then compare
 * the titles of the visible rows. The store is imported, not created for each test, so the setup
 * has to supply a fresh tree and wait for it before a test begins.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { lockAllFolders, setFolderUnlockToken } from '@/api/folderUnlock'
import { storeAuthToken } from '@/api/session'
import { changeLanguage } from '@/i18n'
import { AppProvider } from '@/shell/store'
import { knowledgeTreeApi } from '../knowledgeTreeApi'
import type { KnowledgeTreeNode } from '../model'
import { readRecentNodes, rememberOpenedNode, writeRecentNodes } from '../treePrefs'
import { treeStore } from '../treeStore'
import { NavigatorKnowledgeTree } from './NavigatorKnowledgeTree'
import { readNavigatorNodes } from './nodes'

/**
 * Builds a node from a path. `Work/Team/note Plan` gives a document with the id `note Plan` and
 * the parent `Team`, and `Work` gives a folder without a parent. The last part of the path serves
 * as the id, so it must be unique within a tree. Fields in `more` win.
 */
const makeNode = (path: string, more: Partial<KnowledgeTreeNode> = {}) => {
  const titles = path.split('/')
  const title = titles.at(-1) as string
  // The title decides the kind: it is a document if it starts with a lower-case `note`, otherwise
  // a folder.
  const isNote = title.startsWith('note')
  return {
    id: title,
    title,
    resourceId: title,
    resourceType: isNote ? 'note' : 'notebook',
    icon: '',
    parentId: titles.at(-2) ?? null,
    nodeType: isNote ? 'note' : 'folder',
    updatedAt: '2026-01-01 10:00:00',
    sortOrder: 0,
    childCount: 0,
    isPinned: 0,
    isFavorite: 0,
    isDeleted: 0,
    isPasswordProtected: 0,
    access: { source: 'owner', capabilities: { canCreate: true } },
    ...more,
  } as KnowledgeTreeNode
}

describe('the nodes', () => {
  const nodes = readNavigatorNodes(
    [
      makeNode('Work'),
      makeNode('Work/Team'),
      makeNode('Work/Team/note Plan'),
      makeNode('note plans', { sharedRootId: 'x' }),
    ],
    'title-asc',
  )
  // The query is trimmed and compared in lower case, so ` PLAN ` finds both titles. A query of
  // blanks finds nothing rather than everything.
  it('are found by a part of their title, and show their path', () => {
    const found = nodes.search(' PLAN ').map((node) => `${node.title}: ${nodes.getNodePathLabel(node)}`)
    expect(found).toEqual(['note Plan: Work / Team', 'note plans: Shared with me'])
    expect(nodes.search('  ')).toEqual([])
  })
})

// The direct write plays the other window. The second `rememberOpenedNode` must build on what is
// stored by then, or `theirs` would be lost. The ids are sorted because only their presence is
// tested.
it('adds to the recent documents that another window has stored meanwhile', () => {
  rememberOpenedNode('mine')
  writeRecentNodes([{ nodeId: 'theirs', openedAt: 5 }, ...readRecentNodes()])
  rememberOpenedNode('mine too')
  expect(
    readRecentNodes()
      .map(({ nodeId }) => nodeId)
      .sort(),
  ).toEqual(['mine', 'mine too', 'theirs'])
})

describe('the tree level by level', () => {
  // Created once for the whole group and not restored between tests, so `beforeEach` sets its
  // answer again after a test has made it fail.
  const answer = vi.spyOn(knowledgeTreeApi, 'list')
  // `Letters` is protected and comes first here, while the rows are expected with `Home` first, so
  // the order on screen cannot simply be that of the answer.
  const tree = [
    makeNode('Letters', { isPasswordProtected: 1 }),
    makeNode('Letters/Old'),
    makeNode('Letters/Old/note Summer'),
    makeNode('Home'),
  ]

  // The token, the language and both answers must be in place before rendering, since the
  // component loads its tree at once. Waiting for `Letters` makes sure that the first load is
  // over.
  beforeEach(async () => {
    vi.stubGlobal(
      'ResizeObserver',
      class {
        observe() {}
        disconnect() {}
      },
    )
    vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
    storeAuthToken(`x.${btoa(JSON.stringify({ userId: 'me' }))}.x`)
    await changeLanguage('en')
    answer.mockResolvedValue({ nodes: tree })
    vi.spyOn(knowledgeTreeApi, 'listShared').mockResolvedValue({ nodes: [] })
    render(<NavigatorKnowledgeTree />, { wrapper: AppProvider })
    await screen.findByRole('treeitem', { name: 'Letters' })
  })
  afterEach(() => {
    cleanup()
    vi.unstubAllGlobals()
  })

  // Uses the query form, which returns an empty list where the get form would throw. Some tests
  // expect no rows at all.
  const rows = () => screen.queryAllByRole('treeitem').map((row) => row.getAttribute('aria-label'))
  // Titles are matched in full, so `Letters` finds the row's main button and not the one titled
  // `More: Letters`.
  const enter = (title: string) => userEvent.click(screen.getByTitle(title))

  it('leaves a folder that was locked again, and hides its content', async () => {
    const unlock = `x.${btoa(JSON.stringify({ userId: 'me' }))}.x`
    act(() => void setFolderUnlockToken('Letters', unlock))
    await enter('Letters')
    await enter('Old')
    expect(rows()).toEqual(['note Summer'])
    // Both folders of the path become inaccessible, as `Old` lies inside `Letters`, so the view
    // falls back to the top level.
    act(() => lockAllFolders({ reason: 'manual' }))
    expect(rows()).toEqual(['Home', 'Letters'])
    // `note Summer` would match by its title, so the empty result shows that search leaves out the
    // content of a locked folder.
    await userEvent.type(screen.getByRole('textbox'), 'summer')
    expect(rows()).toEqual([])
  })

  // An error without a status counts as a lost connection and stays silent. One with status 403 is
  // shown as an alert. The rows survive both.
  it('keeps the tree when a reload fails, and reports only refusals', async () => {
    answer.mockRejectedValue(new Error('away'))
    await act(() => treeStore.reload())
    expect(screen.queryByRole('alert')).toBeNull()
    answer.mockRejectedValue(Object.assign(new Error('refused'), { status: 403 }))
    await act(() => treeStore.reload())
    expect(screen.getByRole('alert').textContent).toContain('refused')
    expect(rows()).toEqual(['Home', 'Letters'])
  })

  it('goes to the parent when the current folder is deleted', async () => {
    answer.mockResolvedValue({ nodes: [makeNode('Home'), makeNode('Home/Attic'), makeNode('Home/Attic/note Box')] })
    await act(() => treeStore.reload())
    await enter('Home')
    await enter('Attic')
    // `Attic` is gone but `Home` is still there, so the view moves up one step, not to the top,
    // and lists the new child of `Home`.
    answer.mockResolvedValue({ nodes: [makeNode('Home'), makeNode('Home/Cellar')] })
    await act(() => treeStore.reload())
    expect(rows()).toEqual(['Cellar'])
  })
})
