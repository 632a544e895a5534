/*
 * Runs the note actions and tabs against the real application store, with the API replaced by
 * mocks. Each test opens tabs a, b and c, calls an action, and then checks the store and the
 * toasts. Saves, requests and events are noted in one shared list, so the tests can check their
 * order as well as their number. That list is emptied before each test.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import * as preferences from '@/auth/UserPreferencesProvider'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { subscribeToasts, type Toast } from '@/shell/feedback'
import { openNotes, provideOpenNotes } from '@/shell/openNotes'
import { AppProvider, useApp, useAppActions } from '@/shell/store'
import type { NoteController } from './controller'
import { useNoteActions } from './noteActions'
import { useNoteTabs } from './tabs/useNoteTabs'

const wrapper = ({ children }: { children: ReactNode }) => <AppProvider>{children}</AppProvider>
/**
 * The id also serves as the title, and `fields` override the defaults.
 */
const note = (id: string, fields: Partial<Note> = {}) =>
  ({ id, title: id, content: 'text', contentText: 'text', notebookId: 'nb', version: 1, ...fields }) as Note

let steps: string[]
let toasts: Toast[]
const leaving = () => steps.push('leave')

beforeEach(() => {
  steps = []
  // Keeps only the latest list of toasts, which replaces the one before.
  subscribeToasts((list) => {
    toasts = list
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([{ id: 'nb' } as Notebook])
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => note(id))
  // Tabs depend on this preference, so it is switched on for all tests.
  vi.spyOn(preferences, 'useUserPreferences').mockReturnValue({
    prefs: { enableNoteTabs: true } as ReturnType<typeof preferences.useUserPreferences>['prefs'],
    setPref() {},
  })
  // The event sent before a note is left, on which pending text can be saved. Here it is only
  // counted.
  window.addEventListener('sorna:before-note-switch', leaving)
})

afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
  window.removeEventListener('sorna:before-note-switch', leaving)
})

/** Opens tabs a, b and c, with b active. */
function openPane(open = note('b')) {
  const view = renderHook(
    () => {
      // Store, actions and tabs share one hook, so all of them see the same state after each
      // render.
      const { state } = useApp()
      const app = useAppActions()
      // Has only the members these tests need. It is built anew on each render, so `note` follows
      // the active note.
      const controller = {
        note: state.activeNote,
        isOpenLocked: false,
        flushEdits: async () => void steps.push('saved'),
        unlockHere() {},
        applyFields: (fields: Partial<Note>) =>
          state.activeNote && app.setActiveNote({ ...state.activeNote, ...fields }),
      } as unknown as NoteController
      return { state, app, actions: useNoteActions(controller), tabs: useNoteTabs() }
    },
    { wrapper },
  )
  const { app } = view.result.current
  act(() => {
    app.setNotebooks([{ id: 'nb' } as Notebook])
    app.setNotes(['a', 'b', 'c'].map((id) => note(id) as NoteListItem))
    app.setNoteTabs(['a', 'b', 'c'].map((id) => ({ id, title: id })))
    app.setActiveNote(open)
  })
  // Returns the result object and not its current value: `current` is replaced on each render, so
  // tests must read it again after each action.
  return view.result
}

/**
 * Leaves time for work that an action has started but doesn't wait for, such as loading the next
 * note.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 20))

it('trashes a note after its running save, and opens the next tab', async () => {
  const pane = openPane()
  // Still contains b, and is put back during the request to act as an outdated list.
  const listed = pane.current.state.notes
  vi.spyOn(api, 'updateNote').mockImplementation(async (id, change) => {
    steps.push(`${id} ${JSON.stringify(change)}`)
    pane.current.app.setNotes(listed) // by a list that loads before the change is stored
    // With this code the change is queued and not refused, so the note must still disappear. The
    // message of the error is shown as it is.
    throw Object.assign(new Error('waits'), { code: 'OFFLINE_WRITE_QUEUED' })
  })
  await act(async () => {
    await pane.current.actions.moveToTrash()
    await settled()
  })
  // The save has to come first, and the change must be sent only once.
  expect(steps).toEqual(['saved', 'b {"isTrashed":1}'])
  expect(toasts.map(({ message }) => message)).toEqual(['waits'])
  // The arrays must match in length, so b has to be gone from both the tabs and the list, even
  // though the outdated list brought it back.
  const others = [{ id: 'a' }, { id: 'c' }]
  expect(pane.current.state).toMatchObject({ activeNote: { id: 'c' }, openNoteTabs: others, notes: others })
})

it('does not trash a locked note', async () => {
  const pane = openPane(note('b', { isLocked: 1 }))
  // Would succeed if called, so only the lock can keep the note in place.
  const write = vi.spyOn(api, 'updateNote').mockResolvedValue(note('b'))
  await act(() => pane.current.actions.moveToTrash())
  expect(write).not.toHaveBeenCalled()
  expect(pane.current.state.activeNote?.id).toBe('b')
})

it('reports when the server refuses to trash a note, and reloads the list', async () => {
  const pane = openPane()
  const before = pane.current.state.notesRefreshToken
  vi.spyOn(api, 'updateNote').mockRejectedValue(new Error('no'))
  await act(() => pane.current.actions.moveToTrash())
  expect(toasts.map(({ message }) => message)).toContain(t('pane.trashFailed'))
  // A higher token is the request to load the list again.
  expect(pane.current.state.notesRefreshToken).toBeGreaterThan(before)
})

it('saves pending text first, and applies only the changed field of a response everywhere', async () => {
  const pane = openPane()
  const before = openNotes
  // Replaces only the saving function. The steps below contain 'handed over' and not 'saved', so
  // these actions save through the open notes and not through the controller.
  provideOpenNotes({ ...before, flushEdits: async () => void steps.push('handed over') as never })
  const stop = on('sorna:note-changed', (change) => steps.push(`told ${Object.keys(change ?? {}).join()}`))
  vi.spyOn(api, 'updateNote').mockImplementation(async (id, change) => {
    steps.push(Object.keys(change).join())
    // Puts newer text into the active note while the request is running. The response then arrives
    // with 'stored text', which must not replace it.
    act(() => pane.current.app.setActiveNote(note(id, { content: 'typed meanwhile' })))
    return note(id, { ...change, content: 'stored text' })
  })
  await act(() => pane.current.actions.togglePinned())
  expect(pane.current.state.activeNote).toMatchObject({ isPinned: 1, content: 'typed meanwhile' })
  await act(() => pane.current.actions.toggleLock())
  expect(pane.current.state.activeNote).toMatchObject({ isLocked: 1, content: 'typed meanwhile' })
  expect(pane.current.state.notes.find(({ id }) => id === 'b')).toMatchObject({ isPinned: 1, isLocked: 1 })
  // For `isPinned` this gives 'handed over', 'isPinned', 'told id,isPinned': save, request, then
  // an event with just the id and the changed field.
  const each = (flag: string) => ['handed over', flag, `told id,${flag}`]
  expect(steps).toEqual([...each('isPinned'), ...each('isLocked')])
  provideOpenNotes(before)
  stop()
})

it('saves pending editor text whenever a tab is closed or opened', async () => {
  const pane = openPane()
  // Waits inside `act`, so state changes that come after the action returns are also rendered
  // before the checks.
  const run = (work: () => unknown) =>
    act(async () => {
      await work()
      await settled()
    })
  // Closing the active tab b moves on to c. Closing c and then a leaves no note open.
  await run(() => pane.current.tabs.close('b'))
  expect(pane.current.state.activeNote?.id).toBe('c')
  await run(() => pane.current.tabs.close('c'))
  await run(() => pane.current.tabs.close('a'))
  expect(pane.current.state).toMatchObject({ activeNote: null, openNoteTabs: [] })
  // One event for each closed tab, including the last, after which no other note follows.
  expect(steps).toEqual(['leave', 'leave', 'leave'])

  vi.spyOn(api, 'createNote').mockImplementation(async (draft) => note('new', draft))
  // Without an active note there is no notebook to take, so the result is 'ask' and nothing is
  // created.
  expect(pane.current.tabs.createInCurrentNotebook('markdown')).toBe('ask')
  // Makes a note of notebook 'nb' active without opening a tab for it, so the only tab afterwards
  // is that of the new note.
  act(() => pane.current.app.setActiveNote(note('b')))
  await run(() => pane.current.tabs.createInCurrentNotebook('markdown'))
  const { activeNote, openNoteTabs } = pane.current.state
  expect(activeNote).toMatchObject({ contentFormat: 'markdown', notebookId: 'nb' })
  expect(openNoteTabs).toMatchObject([{ id: activeNote?.id }])
  // Creating a note leaves b, which adds the fourth event.
  expect(steps).toHaveLength(4)
})
