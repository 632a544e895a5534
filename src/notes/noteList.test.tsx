/*
 * Runs the note list and the search inside the real store, with the API calls replaced by spies.
 * `Probe` hands the store's state and actions to the tests, which change the store or the page and
 * then compare titles, toasts and calls. A test must prepare its API answers before `show`,
 * because the note list starts loading when it is mounted.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { Note, Notebook, NoteListItem, SearchHit } from '@/api/records'
import { personalWorkspace } from '@/api/session'
import { startI18n } from '@/i18n'
import { on } from '@/lib/events'
import { setOfflineDataMode } from '@/offline/reading/reads'
import { subscribeToasts, type Toast } from '@/shell/feedback'
import { type AppActions, AppProvider, type AppState, useApp, useAppActions } from '@/shell/store'
import { switchWorkspace } from '@/workspace/workspaces'
import { NoteList } from './NoteList'
import { SearchCenter } from './SearchCenter'

let app: { state: AppState; actions: AppActions }
let toasts: Toast[] = []
const notebook = (id: string, more: Partial<Notebook> = {}) => ({ id, name: id, parentId: null, ...more }) as Notebook
/**
 * Rows are in the unlocked folder by default, so they are visible unless a test moves them to
 * `closed`.
 */
const row = (id: string, more: Partial<NoteListItem> = {}) =>
  ({ id, title: id, notebookId: 'open', contentText: '', updatedAt: '2026-01-01 00:00:00', ...more }) as NoteListItem

const titles = () => [...document.querySelectorAll('.note-card-title')].map(({ textContent }) => textContent)

/**
 * Renders nothing, but replaces `app` whenever it renders. Read `app.state` anew after each
 * change; a copy kept in a variable would be out of date.
 */
function Probe() {
  app = { state: useApp().state, actions: useAppActions() }
  return null
}

function show(screenPart: ReactNode): void {
  render(
    <AppProvider>
      <Probe />
      {screenPart}
    </AppProvider>,
  )
}

beforeEach(() => {
  // Set before i18n starts, because tests look for English texts such as "Move to Trash".
  localStorage.setItem('i18nextLng', 'en')
  startI18n()
  // No connection is opened; tests deliver server events with `realtimeClient.emit`.
  vi.spyOn(realtimeClient, 'connect').mockImplementation(() => {})
  vi.spyOn(api, 'getTags').mockResolvedValue([])
  // Nobody unlocks the protected folder in these tests, so its notes and search hits must stay
  // hidden.
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([notebook('open'), notebook('closed', { isPasswordProtected: 1 })])
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Vitest calls a function returned from `beforeEach` as cleanup after the test.
  return subscribeToasts((list) => {
    toasts = list
  })
})
afterEach(() => {
  // Unmounts first, while the spies are still in place, so that no component can reach the real
  // API.
  cleanup()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('shows only the notes of the latest view, without those in locked folders', async () => {
  // Resolvers in the order of the requests: 0 for the first view, 1 for favorites, 2 for the
  // trash.
  const answers: ((rows: NoteListItem[]) => void)[] = []
  vi.spyOn(api, 'getNotes').mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  show(<NoteList />)
  await act(async () => answers[0]?.([row('first')]))
  await waitFor(() => expect(titles()).toEqual(['first']))

  act(() => app.actions.setViewMode('favorites'))
  // The rows of the former view must disappear at once, before the new request is answered.
  expect(titles()).toEqual([])
  act(() => app.actions.setViewMode('trash'))
  await act(async () => {
    // The newest request is answered first. The late answer for favorites must not replace the
    // trash, and the row in the locked folder is left out.
    answers[2]?.([row('trashed'), row('secret', { notebookId: 'closed' })])
    answers[1]?.([row('late')])
  })
  expect(titles()).toEqual(['trashed'])
})

it('shows an empty list after changing to a workspace without folders', async () => {
  vi.spyOn(api, 'getNotes').mockResolvedValue([])
  vi.spyOn(api, 'getNotebooks').mockImplementation(async (id) => (id === 'team' ? [] : [notebook('open')]))
  show(<NoteList />)
  await waitFor(() => expect(app.state.notebooks).toHaveLength(1))
  act(() => switchWorkspace('team'))
  // Having no folders is a valid final state: the list must still get as far as its empty message.
  act(() => app.actions.setNotebooks([]))
  expect(await screen.findByText('No notes')).toBeTruthy()
  // The chosen workspace isn't part of the mounted store, so it is set back for the following
  // tests.
  act(() => switchWorkspace(personalWorkspace))
})

it('updates shown notes in place, and reloads the list once for unknown ones', async () => {
  const getNotes = vi.spyOn(api, 'getNotes').mockResolvedValue([row('a')])
  show(<NoteList />)
  await waitFor(() => expect(titles()).toEqual(['a']))
  // Switched on after the first load, which `waitFor` awaits in real time; from here on, the test
  // controls the delay before a reload.
  vi.useFakeTimers()
  // The event has just an id and a title. They are merged into the shown row, without a request.
  act(() => realtimeClient.emit('note:list-updated', { note: { id: 'a', title: 'renamed' } }))
  expect(titles()).toEqual(['renamed'])
  act(() => {
    for (const id of ['b', 'c', 'd']) realtimeClient.emit('note:list-updated', { note: { id, notebookId: 'open' } })
  })
  await act(() => vi.advanceTimersByTimeAsync(2000))
  // One call for the first load and one for the three unknown notes together.
  expect(getNotes).toHaveBeenCalledTimes(2)
})

it('reloads when only the local copy has answered', async () => {
  const getNotes = vi.spyOn(api, 'getNotes').mockImplementation(async () => {
    // The current call is already recorded, so the length is 1 during the first one. That answer
    // counts as local, the next one as the server's.
    const isFirst = getNotes.mock.calls.length === 1
    setOfflineDataMode(isFirst)
    return isFirst ? [row('a')] : [row('a'), row('from elsewhere')]
  })
  vi.useFakeTimers()
  show(<NoteList />)
  await act(() => vi.advanceTimersByTimeAsync(500))
  expect(titles()).toEqual(['a'])
  await act(() => vi.advanceTimersByTimeAsync(60_000))
  expect(titles()).toEqual(['a', 'from elsewhere'])
  // Once the server has answered, the reloading must stop, even though a whole minute has passed.
  expect(getNotes).toHaveBeenCalledTimes(2)
})

it('opens the clicked note after the previous one has saved its text', async () => {
  vi.spyOn(api, 'getNotes').mockResolvedValue([row('a')])
  const steps: string[] = []
  const stop = on('sorna:before-note-switch', () => steps.push('hand over'))
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => {
    steps.push(`load ${id}`)
    return row(id) as Note
  })
  show(<NoteList />)
  fireEvent.click(await screen.findByText('a'))
  await waitFor(() => expect(app.state.activeNote?.id).toBe('a'))
  // The order matters: the open editor has to hand over its text before another note is requested.
  expect(steps).toEqual(['hand over', 'load a'])
  stop()
})

// The last column tells whether the list loads again. After a failure it does, and the trashed row
// returns; a queued write leaves the row out and makes no second request.
it.each([
  ['a failure is told, and the list loads again', new Error('No room'), 'error', 'No room', true],
  [
    'what waits for the server is no failure',
    Object.assign(new Error('Waits'), { code: 'OFFLINE_WRITE_QUEUED' }),
    'info',
    'Waits',
    false,
  ],
])('trashing: %s', async (_, failure, type, message, reloads) => {
  const getNotes = vi.spyOn(api, 'getNotes').mockResolvedValue([row('a'), row('b')])
  vi.spyOn(api, 'updateNote').mockRejectedValue(failure)
  show(<NoteList />)
  await waitFor(() => expect(titles()).toEqual(['a', 'b']))
  fireEvent.contextMenu(screen.getByText('a'))
  fireEvent.mouseDown(await screen.findByText('Move to Trash'))
  await waitFor(() => expect(toasts.at(-1)).toMatchObject({ type, message }))
  await waitFor(() => expect(titles()).toEqual(reloads ? ['a', 'b'] : ['b']))
  expect(getNotes).toHaveBeenCalledTimes(reloads ? 2 : 1)
})

it('searches when the user stops typing, and opens a hit after the previous note has saved its text', async () => {
  const search = vi
    .spyOn(api, 'search')
    .mockResolvedValue([
      { id: 'hit', title: 'Found', notebookId: 'open', updatedAt: '' } as SearchHit,
      { id: 'hidden', title: 'Secret', notebookId: 'closed', updatedAt: '' } as SearchHit,
    ])
  const getNote = vi.spyOn(api, 'getNote').mockResolvedValue({ id: 'hit', title: 'Found', notebookId: 'open' } as Note)
  const leave = vi.fn()
  window.addEventListener('sorna:before-note-switch', leave)
  show(<SearchCenter />)
  // The note list isn't mounted here, so the test fills in the folders that tell which hits are
  // locked.
  await act(async () => app.actions.setNotebooks(await api.getNotebooks()))
  const field = screen.getByRole('combobox')
  // No pause between the changes, so only the last value may be searched for.
  for (const value of ['f', 'fo', 'fou']) fireEvent.change(field, { target: { value } })
  // Matches the end of "Found" after the typed "fou", whether or not the matching part has an
  // element of its own.
  await screen.findByText('nd', { exact: false })
  expect(search.mock.calls).toEqual([['fou']])
  expect(screen.queryByText('Secret')).toBeNull()

  fireEvent.keyDown(field, { key: 'Enter' })
  await waitFor(() => expect(app.state.activeNote?.id).toBe('hit'))
  expect(app.state).toMatchObject({ viewMode: 'notebook', selectedNotebookId: 'open', searchQuery: '' })

  // The note is open now, so loading it again must not replace typed text.
  fireEvent.change(field, { target: { value: 'fou' } })
  await screen.findByText('nd', { exact: false })
  fireEvent.keyDown(field, { key: 'Enter' })
  expect([leave.mock.calls.length, getNote.mock.calls.length]).toEqual([1, 1])
  window.removeEventListener('sorna:before-note-switch', leave)
})

it('an early Enter opens a hit of the current query, not of the previous one', async () => {
  const hit = (id: string) => ({ id, title: id, notebookId: 'open', updatedAt: '' }) as SearchHit
  // Each hit is named after its query, which shows the search it came from.
  vi.spyOn(api, 'search').mockImplementation(async (text) => [hit(text)])
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => ({ id, title: id, notebookId: 'open' }) as Note)
  show(<SearchCenter />)
  await act(async () => app.actions.setNotebooks(await api.getNotebooks()))
  const field = screen.getByRole('combobox')
  fireEvent.change(field, { target: { value: 'former' } })
  // The old hit must be on screen first, or Enter would have no outdated result to choose by
  // mistake.
  await waitFor(() => expect(document.querySelector('[data-result="0"]')?.textContent).toContain('former'))
  fireEvent.change(field, { target: { value: 'latest' } })
  fireEvent.keyDown(field, { key: 'Enter' })
  await waitFor(() => expect(app.state.activeNote?.id).toBe('latest'))
})

it('clears the error of a failed load when the open note is chosen again', async () => {
  vi.spyOn(api, 'getNotes').mockResolvedValue([row('open'), row('broken')])
  vi.spyOn(api, 'getNote').mockRejectedValue(new Error('Gone'))
  show(<NoteList />)
  // Stands for text in the open editor that differs from the list row. Neither the failed load nor
  // the second click may replace it.
  act(() => app.actions.setActiveNote({ ...row('open'), content: 'typed' } as Note))
  fireEvent.click(await screen.findByText('broken'))
  await waitFor(() => expect(app.state.noteLoadingState.error).toBe('Gone'))
  fireEvent.click(document.querySelector('[data-note-id="open"]') as Element)
  expect(app.state).toMatchObject({ activeNote: { content: 'typed' }, noteLoadingState: { error: null } })
})
