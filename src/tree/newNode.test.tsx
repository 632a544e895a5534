/*
 * Tests the inline rows in which new folders and notes are named, above all when the server is
 * slow, loses a response or answers late. Each test renders the desktop tree with a mocked API,
 * types as a user would and decides by hand when a request ends. A promise whose resolve or reject
 * function is kept in a variable stands for a request under way, and one that never settles for a
 * server that stays silent.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { changeLanguage } from '@/i18n'
import { isServerOffline } from '@/lib/serverOffline'
import { AppProvider } from '@/shell/store'
import { DesktopKnowledgeTreeHost } from './DesktopKnowledgeTreeHost'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import type { KnowledgeTreeNode } from './model'
import { treeStore } from './treeStore'

// The stubs must exist before a test renders the tree. `list` is left to each test, since its
// answer differs.
beforeEach(async () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
  // Added only if the test environment lacks it, and not removed afterwards, unlike the stubbed
  // globals.
  Element.prototype.scrollIntoView ??= () => {}
  // Returns its text unchanged, so a selector built with it contains the raw id.
  vi.stubGlobal('CSS', { escape: String })
  await changeLanguage('en')
  vi.spyOn(knowledgeTreeApi, 'listShared').mockResolvedValue({ nodes: [] })
})
// Unmounts first, while the stubbed globals are still there for any cleanup code of the
// components.
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Leaves the keyboard focus in the name field of the new row, so the tests can type right after
 * it.
 */
const begin = async (name: string) => {
  await userEvent.click(screen.getByRole('button', { name: 'Create at the top level' }))
  await userEvent.click(await screen.findByRole('menuitem', { name }))
}
/**
 * The values of all open name fields in document order. A row that is finished or cancelled drops
 * out of the list.
 */
const names = () =>
  screen.getAllByRole<HTMLInputElement>('textbox', { name: 'Name of the new item' }).map(({ value }) => value)

it('a folder whose response was lost keeps its row, and is requested again under the same id', async () => {
  vi.spyOn(knowledgeTreeApi, 'list').mockResolvedValue({ nodes: [] })
  const update = vi.spyOn(knowledgeTreeApi, 'update').mockResolvedValue({})
  // The promise's callback runs at once, so `lose` is the real reject function before anything is
  // rendered.
  let lose = (_: Error) => {}
  const create = vi
    .spyOn(knowledgeTreeApi, 'createForWorkspace')
    .mockReturnValueOnce(new Promise((_, reject) => (lose = reject)))
  render(<DesktopKnowledgeTreeHost />, { wrapper: AppProvider })
  await act(treeStore.settled)
  await begin('Folder')
  await userEvent.keyboard('Zulu{Enter}')
  await begin('Markdown note')
  await userEvent.keyboard('Whisk')
  // While the server is online, the request is repeated until it is confirmed.
  isServerOffline.set(true)
  // `fetch` rejects with a TypeError when the network fails, so the client cannot know whether the
  // server has created the folder.
  await act(async () => lose(new TypeError('Failed to fetch')))
  isServerOffline.set(false)
  // Goes to the second field, where `Whisk` becomes `Whiskey`. The failure of the first row must
  // neither take the focus nor reset the text.
  await userEvent.keyboard('ey')
  expect(names()).toEqual(['Zulu', 'Whiskey'])

  const [zulu] = screen.getAllByRole('textbox', { name: 'Name of the new item' })
  // Has to be set before Enter is pressed below, which sends the second request.
  create.mockResolvedValueOnce({ id: 'notebook:1', title: 'Zulu' } as KnowledgeTreeNode)
  await userEvent.type(zulu as HTMLElement, ' time{Enter}')
  // The server recognizes the id, and creates no second folder.
  expect(create.mock.calls[1]).toEqual(create.mock.calls[0])
  // The repeated request carries the old name `Zulu`, as its arguments must equal those of the
  // first. The new name therefore follows in an update, once the id is known.
  expect(update).toHaveBeenCalledWith('notebook:1', { title: 'Zulu time' })
  await waitFor(() => expect(names()).toEqual(['Whiskey']))
})

it('a folder that waits for the server can be cancelled, even if the server has created it', async () => {
  vi.spyOn(knowledgeTreeApi, 'list').mockResolvedValue({ nodes: [] })
  const remove = vi.spyOn(knowledgeTreeApi, 'remove').mockResolvedValue({})
  let answer = (_: KnowledgeTreeNode) => {}
  vi.spyOn(knowledgeTreeApi, 'createForWorkspace').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  render(<DesktopKnowledgeTreeHost />, { wrapper: AppProvider })
  await act(treeStore.settled)
  await begin('Folder')
  await userEvent.keyboard('Nobody answers{Enter}')
  // The notice appears with a delay, so the limit is raised above the usual 1000 milliseconds.
  await screen.findByText('Waiting for the server…', {}, { timeout: 4000 })
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(screen.queryByText('Nobody answers')).toBeNull()
  // The answer arrives after the row was cancelled. The folder now exists on the server, so it has
  // to be removed there too.
  await act(async () => answer({ id: 'notebook:1', title: 'Nobody answers' } as KnowledgeTreeNode))
  expect(remove).toHaveBeenCalledWith('notebook:1', 'promote')
})

it('a folder that is in the tree by now has no second row that is still waiting', async () => {
  const list = vi.spyOn(knowledgeTreeApi, 'list').mockResolvedValue({ nodes: [] })
  const create = vi.spyOn(knowledgeTreeApi, 'createForWorkspace').mockReturnValue(new Promise(() => {}))
  const { container } = render(<DesktopKnowledgeTreeHost />, { wrapper: AppProvider })
  await act(treeStore.settled)
  await begin('Folder')
  await userEvent.keyboard('Recipes{Enter}')
  // The client chooses the id and sends it within the second argument. The tree's node carries the
  // same id behind `notebook:`, which allows the waiting row to be matched with it.
  const id = create.mock.calls[0]?.[1].id
  const node = { id: `notebook:${id}`, resourceId: id, resourceType: 'notebook', nodeType: 'folder', title: 'Recipes' }
  const access = { source: 'owner', capabilities: {} }
  list.mockResolvedValue({ nodes: [{ ...node, parentId: null, access } as KnowledgeTreeNode] })
  // The request to create is still open at this point. Only the reloaded tree shows that the
  // folder exists, and that must be enough to drop the waiting row.
  await act(treeStore.reload)
  expect(screen.getAllByText('Recipes')).toHaveLength(1)
  expect(container.querySelector('[data-knowledge-tree-inline-create]')).toBeNull()
})

it('naming the first note of an empty space is not interrupted when the tree loads', async () => {
  const list = vi.spyOn(knowledgeTreeApi, 'list').mockResolvedValue({ nodes: [] })
  const create = vi.spyOn(api, 'createNote').mockReturnValue(new Promise(() => {}))
  render(<DesktopKnowledgeTreeHost />, { wrapper: AppProvider })
  await act(treeStore.settled)
  await userEvent.click(screen.getByRole('button', { name: 'Create at the top level' }))
  await userEvent.click(await screen.findByRole('menuitem', { name: 'Rich text note' }))
  await userEvent.keyboard('Shopping')
  // This reload never ends, so the rest of the name is typed while the tree is loading.
  list.mockReturnValue(new Promise(() => {}))
  // `void` hides the promise from `act`, which would otherwise wait for a reload that never
  // settles.
  act(() => void treeStore.reload())
  // The complete title arrives only if the field has kept both its text and its focus.
  await userEvent.keyboard(' list{Enter}')
  expect(create).toHaveBeenCalledWith(expect.objectContaining({ title: 'Shopping list' }))
})
