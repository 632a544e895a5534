/*
 * Tests opening note links, the label of an inline link and the picker, with `fetch` or the API
 * methods replaced. Some tests keep the resolver of a request in a variable and so decide when the
 * answer arrives, which makes races such as typing before the answer repeatable. The picker gets
 * its query as a prop, so typing in the editor is simulated by rendering it again with a longer
 * query, while keys go through the window.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { type ReactNode, useEffect } from 'react'
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note, Notebook } from '@/api/records'
import { startI18n } from '@/i18n'
import { announce, on } from '@/lib/events'
import { isServerOffline } from '@/lib/serverOffline'
import { AppProvider, useAppActions } from '@/shell/store'
import { takePendingBlockNavigation } from './blockNavigation'
import { NoteLinkInline } from './NoteLinkInline'
import { NoteLinkPicker } from './NoteLinkPicker'
import { openNoteLink } from './openNoteLink'

const noteId = '11111111-2222-3333-4444-555555555555'

beforeAll(() => startI18n())
// Unmounting removes the window listeners of a picker, which would otherwise also react to keys in
// the next test. Restoring the mocks keeps a replaced `fetch` or API method from leaking.
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

describe('opening links', () => {
  it('opens only the latest link while an earlier block is still being looked up', async () => {
    // Each call of `fetch` puts its resolver here; the empty function only makes the variable
    // callable from the start.
    let answer = (_: Response) => {}
    vi.stubGlobal(
      'fetch',
      () =>
        new Promise<Response>((resolve) => {
          answer = resolve
        }),
    )
    const opened: (string | null)[] = []
    const stop = on('sorna:open-note-link', (request) => opened.push(request?.blockId ?? null))
    openNoteLink(`note:${noteId}#blk:blk_first1`)
    // This link names no block and opens while the first look-up is still pending, so the answer
    // that follows belongs to an outdated request.
    openNoteLink(`note:${noteId}`)
    answer(new Response('{}'))
    // Lets the promise callbacks of the answer run first. Without this pause, a link opened too
    // late would go unnoticed.
    await new Promise((resolve) => setTimeout(resolve))
    expect(opened).toEqual([null])
    // A stored request would make the note scroll to the block of the abandoned link.
    expect(takePendingBlockNavigation(noteId)).toBeNull()

    // If the look-up fails, the link must still open, with the block id taken from the address.
    vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))
    openNoteLink(`note:${noteId}#blk:blk_second`)
    await vi.waitFor(() => expect(opened).toEqual([null, 'blk_second']))
    expect(takePendingBlockNavigation(noteId)?.blockId).toBe('blk_second')
    expect(openNoteLink('note:not-a-note')).toBe(false)
    stop()
  })
})

/** App state with one notebook, which is locked by a password. */
function Page({ children }: { children: ReactNode }) {
  const { setNotebooks } = useAppActions()
  // Runs in an effect, because a component must not change the state of its provider while it
  // renders.
  useEffect(() => setNotebooks([{ id: 'closed', name: 'Closed', isPasswordProtected: 1 } as Notebook]), [setNotebooks])
  return children
}

const wrapper = ({ children }: { children: ReactNode }) => (
  <AppProvider>
    <Page>{children}</Page>
  </AppProvider>
)

it('keeps the stored text of a link while the server is unreachable, and reports only a deleted target', async () => {
  // An error without a status means that no answer came, in contrast to the 404 further down.
  const resolve = vi.spyOn(api, 'resolveNoteLink').mockRejectedValue(new TypeError('no answer'))
  isServerOffline.set(true)
  render(
    <NoteLinkInline href={`note:${noteId}`} titleMode="auto">
      Stored text
    </NoteLinkInline>,
  )
  const link = await screen.findByText('Stored text')
  // No class means that the link isn't marked as missing.
  expect(link.className).toBe('')
  resolve.mockResolvedValue({ note: { id: noteId, title: 'Current title' }, block: null })
  // Coming back online must resolve the link again without a new render from outside.
  act(() => isServerOffline.set(false))
  await screen.findByText('Current title')

  resolve.mockRejectedValue(Object.assign(new Error('deleted'), { status: 404 }))
  // The event triggers another resolution, which now gets the 404, so the title gives way to the
  // stored text and the link is marked.
  act(() => announce('sorna:knowledge-tree-password-session-changed'))
  expect((await screen.findByText('Stored text')).className).toBe('is-missing-note')
})

describe('picking a target', () => {
  it('offers to create a note only after the search has found none', async () => {
    let find = (_: []) => {}
    vi.spyOn(api, 'searchNotes').mockImplementation(
      () =>
        new Promise((resolve) => {
          find = resolve
        }),
    )
    const create = vi.spyOn(api, 'createNote').mockResolvedValue({ id: noteId, title: 'Plan' } as Note)
    const onSelect = vi.fn()
    render(
      <NoteLinkPicker
        position={{ top: 0, left: 0, lineTop: 0 }}
        query="Plan|Our plan"
        source={{ id: 'here', notebookId: 'n' }}
        onSelect={onSelect}
        onClose={vi.fn()}
      />,
      { wrapper },
    )
    // Pressed during the search, so it is only counted. As the search finds nothing, the press
    // must be dropped and not create a note.
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(api.searchNotes).toHaveBeenCalled())
    expect(create).not.toHaveBeenCalled()
    find([])
    await screen.findByText(/“Plan”|"Plan"/)
    // The offer is now the only row and therefore the active one.
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(onSelect).toHaveBeenCalled())
    // Leaves out the first argument, the new note. No block is chosen, and the part of the query
    // after `|` becomes the alias.
    expect(onSelect.mock.calls[0]?.slice(1)).toEqual([null, { titleMode: 'alias', alias: 'Our plan' }])
  })

  it('links the result if Enter was pressed twice before the search had answered', async () => {
    const hit = { id: noteId, title: 'Plan', notebookId: 'n', updatedAt: '' }
    vi.spyOn(api, 'searchNotes').mockResolvedValue([hit])
    vi.spyOn(api, 'getNoteBlocks').mockResolvedValue({ blocks: [] })
    const onSelect = vi.fn()
    const position = { top: 0, left: 0, lineTop: 0 }
    render(
      <NoteLinkPicker
        position={position}
        query="pl"
        source={{ id: 'here', notebookId: 'n' }}
        onSelect={onSelect}
        onClose={vi.fn()}
      />,
      {
        wrapper,
      },
    )
    await userEvent.keyboard('{Enter}{Enter}')
    // The hit is linked without a stop at its blocks. There is no `chosenQuery`, as nothing was
    // typed after the presses.
    await vi.waitFor(() => expect(onSelect).toHaveBeenCalledWith(hit, null, { titleMode: 'auto' }))
  })

  it('goes from notes to blocks and back by keyboard', async () => {
    const hit = (id: string, title: string, notebookId: string) => ({ id, title, notebookId, updatedAt: '' })
    // The first hit is in the locked notebook and must be filtered out, so that row 0, which Enter
    // chooses, is `Plan`.
    const hits = [hit('secret', 'Secret plan', 'closed'), hit(noteId, 'Plan', 'n')]
    vi.spyOn(api, 'searchNotes').mockResolvedValue(hits)
    const block = { blockId: 'blk_aaaaaa', blockType: 'heading', plainText: 'Goals' }
    vi.spyOn(api, 'getNoteBlocks').mockResolvedValue({ blocks: [block] })
    const onSelect = vi.fn()
    const onClose = vi.fn()
    render(
      <NoteLinkPicker
        position={{ top: 0, left: 0, lineTop: 0 }}
        query="pl"
        source={{ id: 'here', notebookId: 'n' }}
        onSelect={onSelect}
        onClose={onClose}
      />,
      { wrapper },
    )
    await screen.findByText('Plan')
    expect(screen.queryByText('Secret plan')).toBeNull()
    await userEvent.keyboard('{Enter}')
    await screen.findByText('Goals')
    await userEvent.keyboard('{Escape}')
    // Escape in the block list only returns to the notes.
    expect(onClose).not.toHaveBeenCalled()
    await userEvent.keyboard('{Enter}')
    await screen.findByText('Goals')
    // Row 0 is the whole note, so one step down reaches the block. It isn't marked as
    // `isUnmarked`, so it is linked without requesting an id.
    await userEvent.keyboard('{ArrowDown}{Enter}')
    expect(onSelect).toHaveBeenCalledWith(expect.objectContaining({ id: noteId }), block, { titleMode: 'auto' })
  })

  it('does not include text typed after the choice in the link, except an alias', async () => {
    const hit = { id: noteId, title: 'Plan', notebookId: 'n', updatedAt: '' }
    const search = vi.spyOn(api, 'searchNotes').mockResolvedValue([hit])
    vi.spyOn(api, 'getNoteBlocks').mockResolvedValue({ blocks: [] })
    const onSelect = vi.fn()
    const onClose = vi.fn()
    const picker = (query: string) => (
      <NoteLinkPicker
        position={{ top: 0, left: 0, lineTop: 0 }}
        query={query}
        source={{ id: 'here', notebookId: 'n' }}
        onSelect={onSelect}
        onClose={onClose}
      />
    )
    const { rerender, unmount } = render(picker('pl'), { wrapper })
    await screen.findByText('Plan')
    await userEvent.keyboard('{Enter}')
    // A `|` right after the chosen `pl` begins an alias, which still belongs to the link.
    rerender(picker('pl|ours'))
    expect(onClose).not.toHaveBeenCalled()
    rerender(picker('pl'))
    // The added ` f` is ordinary text: the note is linked, and `chosenQuery` limits the
    // replacement to `pl`.
    rerender(picker('pl f'))
    expect(onClose).toHaveBeenCalledOnce()
    expect(onSelect.mock.calls).toEqual([[hit, null, { titleMode: 'auto', chosenQuery: 'pl' }]])
    unmount()

    // The same if the picker closes before the search has answered.
    let find = (_: (typeof hit)[]) => {}
    search.mockImplementation(() => new Promise((resolve) => (find = resolve)))
    const late = render(picker('pla'), { wrapper })
    await userEvent.keyboard('{Enter}')
    // No hit is known at this point, so the picker closes and has to search once more by itself.
    late.rerender(picker('pla f'))
    late.unmount()
    // The last request must use the query at the time of Enter, without the text typed later.
    expect(search).toHaveBeenLastCalledWith('pla', expect.anything(), 'here')
    find([hit])
    await vi.waitFor(() =>
      expect(onSelect).toHaveBeenLastCalledWith(hit, null, { titleMode: 'auto', chosenQuery: 'pla' }),
    )
  })

  it('finds the edited note only by its title', async () => {
    // Has the same id as `source`, so the picker must check its title even though the search
    // returned it.
    const own = { id: 'here', title: 'Garden plan', notebookId: 'n', updatedAt: '' }
    vi.spyOn(api, 'searchNotes').mockResolvedValue([own])
    const picker = (query: string) => (
      <NoteLinkPicker
        position={{ top: 0, left: 0, lineTop: 0 }}
        query={query}
        source={{ id: 'here', notebookId: 'n' }}
        onSelect={vi.fn()}
        onClose={vi.fn()}
      />
    )
    const { rerender } = render(picker('New name'), { wrapper })
    // The offer appears only when the search is over, so the missing hit in the next line can't
    // just be one that hasn't arrived.
    await screen.findByText(/“New name”|"New name"/)
    expect(screen.queryByText('Garden plan')).toBeNull()
    // Both `plan` and `gard` occur in the title, though in another order.
    rerender(picker('plan gard'))
    await screen.findByText('Garden plan')
  })
})
