/*
 * Checks the rules of the layout: which columns are visible, which gestures count, and how the
 * app's state follows events. Plain functions are called directly, while hooks run inside the real
 * `AppProvider`, so that a test can send a window or realtime event and then read the store. The
 * offline module is replaced as a whole, and single API calls are replaced by spies.
 */
import { act, cleanup, fireEvent, render, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { toast } from '@/shell/feedback'
import { AppProvider, useApp, useAppActions, type ViewMode } from '@/shell/store'
import { isNoteListFolded } from '@/shell/useLayoutFallback'
import { getLayoutFallbackReason, initWorkspaceLayout } from '@/shell/workspaceLayout'
import { groupRailItems } from '../rail/railItems'
import { useBackdropTap } from './PhoneDrawer'
import { resolvePanelVisibility } from './panels'
import { useAppEventHandlers } from './useAppEventHandlers'
import { useEdgeSwipe } from './useEdgeSwipe'
import { useNewNote } from './useNewNote'

/**
 * Vitest moves `vi.mock` above the imports, so an object that its factory uses must be hoisted
 * too. `tell` does nothing until something subscribes.
 */
const queue = vi.hoisted(() => ({ tell: (_length: number) => {} }))
vi.mock('@/offline', () => ({
  SYNC_SNAPSHOT_APPLIED_EVENT: 'sorna:sync-snapshot-applied',
  deleteNotes: async () => {},
  startCopyNotices: () => () => {},
  openUnsentStore: () => ({}),
  isServerSlow: async () => false,
  syncNow: async () => {},
  // Keeps the latest subscriber, so that a test can report any queue length through `queue.tell`.
  subscribeOfflineQueue(listener: (length: number) => void) {
    queue.tell = listener
    return () => {}
  },
}))

// Unmounts the hooks of a test, so that their cleanup runs before the next test sends events.
afterEach(cleanup)

const wrapper = ({ children }: { children: ReactNode }) => <AppProvider>{children}</AppProvider>
/**
 * Has only the fields these tests read. The cast hides that the others are missing.
 */
const note = (id: string) => ({ id, title: id }) as Note & NoteListItem

it('shows nothing beside the editor in full screen', () => {
  const columns = { railVisible: true, sidebarCollapsed: false, noteListCollapsed: false }
  expect(Object.values(resolvePanelVisibility({ ...columns, editorFullscreen: true }))).toEqual([false, false, false])
  expect(Object.values(resolvePanelVisibility({ ...columns, editorFullscreen: false }))).toEqual([true, true, true])
})

// The last row of the table has both reasons to fold at once, yet the trash keeps its list. After
// the loop, a list that the user collapsed counts as folded without any reason.
it('folds the note list while there is no room for it, and never where the view is its list', () => {
  const wide = { editorFullscreen: false, isNarrow: false, splitDirection: undefined }
  const cases: [Partial<Parameters<typeof getLayoutFallbackReason>[0]>, ViewMode, boolean][] = [
    [{}, 'all', false],
    [{ isNarrow: true }, 'all', true],
    [{ splitDirection: 'right' }, 'notebook', true],
    [{ splitDirection: 'down' }, 'notebook', false],
    [{ isNarrow: true, splitDirection: 'right' }, 'trash', false],
  ]
  // Each case changes only the fields it names, and the rest comes from `wide`.
  for (const [now, viewMode, isFolded] of cases) {
    const fallback = getLayoutFallbackReason({ ...wide, ...now })
    expect(isNoteListFolded({ viewMode, noteListCollapsed: false, fallback })).toBe(isFolded)
  }
  expect(isNoteListFolded({ viewMode: 'all', noteListCollapsed: true, fallback: null })).toBe(true)
})

it('starts with the columns that were chosen, and without a choice with the list folded', () => {
  // The choice must be stored before the call, which reads it and writes the folded state under
  // another key: '0' for an open list, '1' for a folded one.
  const start = (layout: string) => {
    localStorage.setItem('sorna-note-workspace-layout', layout)
    initWorkspaceLayout()
    return localStorage.getItem('sorna-notelist-collapsed')
  }
  expect([start('three-column'), start('standard'), start('')]).toEqual(['0', '1', '1'])
})

// The four swipes after the dialog differ from each other in one value. Starting at 10 and moving
// 70 across and 30 down opens the drawer. It stays shut with 50 down, with a start at 40, or with
// only 60 across.
it('opens the drawer on a swipe from the edge, and on no other, nor in a dialog', () => {
  const onSwipeRight = vi.fn()
  renderHook(() => useEdgeSwipe({ onSwipeRight, onSwipeLeft: () => {}, mobileSidebarOpen: false }))
  const { getByRole } = render(<div role="dialog" />)
  const swipe = (x: number, dx: number, dy: number, target: Element = document.body) => {
    // Cleared for each swipe, so that the count below belongs to this one alone.
    onSwipeRight.mockClear()
    fireEvent.touchStart(target, { touches: [{ clientX: x, clientY: 100 }] })
    // A lifted finger is no longer in `touches`, so the end position is given in `changedTouches`.
    fireEvent.touchEnd(target, { changedTouches: [{ clientX: x + dx, clientY: 100 + dy }] })
    return onSwipeRight.mock.calls.length === 1
  }
  expect(swipe(10, 70, 30, getByRole('dialog'))).toBe(false)
  expect([swipe(10, 70, 30), swipe(10, 70, 50), swipe(40, 70, 0), swipe(10, 60, 0)]).toEqual([
    true,
    false,
    false,
    false,
  ])
})

it('closes the drawer on a tap, not on a drag', () => {
  const close = vi.fn()
  const { result } = renderHook(() => useBackdropTap(close))
  // Target and current target are the same element, as in a press on the backdrop itself.
  // Otherwise the handlers would ignore it.
  const event = (clientX: number) => {
    const backdrop = document.body
    return { target: backdrop, currentTarget: backdrop, clientX, clientY: 0 } as never
  }
  // The drag comes first, because the calls add up: 9 px gives 81 > 64 and leaves the count at 0,
  // then 8 px gives 64 and raises it to 1.
  for (const distance of [9, 8]) {
    result.current.onPointerDown(event(0))
    result.current.onPointerUp(event(distance))
    expect(close).toHaveBeenCalledTimes(distance === 8 ? 1 : 0)
  }
})

// Without known features all eight items appear. Switching off tasks shortens the second group to
// two items, and switching off those as well removes the group instead of leaving it empty.
it('hides what a workspace has switched off, and groups left empty', () => {
  const modes = (features: Parameters<typeof groupRailItems>[0]) =>
    groupRailItems(features).map((group) => group.map(({ mode }) => mode))
  expect(modes(null).flat()).toHaveLength(8)
  expect(modes({ tasks: false })[1]).toEqual(['diary', 'mindmaps'])
  expect(modes({ tasks: false, diaries: false, mindmaps: false })).toHaveLength(2)
})

it('opens a file as a new note, after the open one has handed over its text', async () => {
  // Echoes the draft it gets, so the note that is opened has the title and text of the file.
  const created = vi
    .spyOn(api, 'createNote')
    .mockImplementation(async (draft) => ({ ...note('new'), ...draft }) as Note)
  const notebooks = vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  const steps: string[] = []
  const listen = () => steps.push('before switch')
  window.addEventListener('sorna:before-note-switch', listen)
  renderHook(
    () => {
      useNewNote()
    },
    { wrapper },
  )
  const openFile = (name: string) =>
    act(async () => {
      window.dispatchEvent(new CustomEvent('sorna:open-file', { detail: { name, content: '# Hi' } }))
      // Waits for one timer, by which time the promises that the event set off have settled, as
      // the mocks answer at once.
      await new Promise((resolve) => setTimeout(resolve))
    })

  // No notebook is loaded yet, so the file can't become a note.
  await openFile('README.MD')
  expect(created).not.toHaveBeenCalled()
  // They were still on their way.
  notebooks.mockResolvedValue([{ id: 'nb' } as Notebook])
  await openFile('README.MD')
  // Two attempts, but one event: the open note is asked for its text only once.
  expect(steps).toEqual(['before switch'])
  await openFile('.md')
  // The extension is cut off in upper case too, but a name that consists of nothing else is kept
  // as the title.
  expect(created.mock.calls.map(([draft]) => draft.title)).toEqual(['README', '.md'])
  window.removeEventListener('sorna:before-note-switch', listen)
})

it('no longer says that something waits once all has arrived', () => {
  const { result } = renderHook(
    () => {
      useAppEventHandlers()
      return useApp().state
    },
    { wrapper },
  )
  // `void` drops the boolean from `dispatchEvent`, since `act` expects a callback that returns
  // nothing or a promise.
  act(() => void window.dispatchEvent(new Event('sorna:offline-queued')))
  act(() => queue.tell(1))
  expect(result.current.syncStatus).toBe('queued')
  // An empty queue alone moves the status from 'queued' to 'saved', with no further event.
  act(() => queue.tell(0))
  expect(result.current.syncStatus).toBe('saved')
})

it('follows deletions and workspace changes, and lets the editor hand over its text first', () => {
  const { result } = renderHook(
    () => {
      useAppEventHandlers()
      return { state: useApp().state, actions: useAppActions() }
    },
    { wrapper },
  )
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  const open: (string | undefined)[] = []
  // Notes which note is active at the moment of the event. If the store were cleared first, the
  // editor would have no note left to save to, and this would record undefined.
  const listen = () => open.push(result.current.state.activeNote?.id)
  window.addEventListener('sorna:before-note-switch', listen)
  const show = (id: string) =>
    act(() => {
      result.current.actions.setNotes([note('a'), note('b')])
      result.current.actions.setNoteTabs([note('a'), note('b')])
      result.current.actions.setActiveNote(note(id))
      result.current.actions.setSearchQuery('words')
    })

  show('a')
  act(() => realtimeClient.emit('notes:deleted', { noteIds: ['', ''] }))
  // Note b exists, yet this event for a single note leaves the list as it is. The event with a
  // list of ids below does remove notes.
  act(() => realtimeClient.emit('note:deleted', { noteId: 'b' }))
  expect(result.current.state.activeNote?.id).toBe('a')
  expect(result.current.state.notes).toHaveLength(2)

  act(() => realtimeClient.emit('notes:deleted', { noteIds: ['a'] }))
  // The deleted note has to leave all three places: the editor, the list and the tabs.
  expect(result.current.state).toMatchObject({ activeNote: null, notes: [{ id: 'b' }], openNoteTabs: [{ id: 'b' }] })

  // Fills the store again, including the search, so that the workspace change has something to
  // clear.
  show('b')
  act(() => void window.dispatchEvent(new Event('sorna:workspace-changed')))
  expect(result.current.state).toMatchObject({ activeNote: null, notes: [], openNoteTabs: [], searchQuery: '' })
  // One entry for the deletion and one for the workspace change, each with the note that was still
  // open. The events that changed nothing added none.
  expect(open).toEqual(['a', 'b'])
  window.removeEventListener('sorna:before-note-switch', listen)
})

it('shows all notes once the folder of the list is gone or locked', () => {
  const { result } = renderHook(
    () => {
      useAppEventHandlers()
      return { state: useApp().state, actions: useAppActions() }
    },
    { wrapper },
  )
  const folder = (id: string, isPasswordProtected: 0 | 1 = 0) => ({ id, isPasswordProtected }) as Notebook
  // The first list lacks folder a, the second still has it but with a password. Both must lead
  // back to all notes.
  for (const after of [[folder('b')], [folder('a', 1), folder('b')]]) {
    act(() => result.current.actions.setNotebooks([folder('a'), folder('b')]))
    act(() => {
      result.current.actions.setSelectedNotebook('a')
      result.current.actions.setViewMode('notebook')
    })
    // Only another folder is replaced here, so the selection must survive. This rules out a reset
    // on every change of the folders.
    act(() => result.current.actions.setNotebooks([folder('a'), folder('c')]))
    expect(result.current.state).toMatchObject({ selectedNotebookId: 'a', viewMode: 'notebook' })
    act(() => result.current.actions.setNotebooks(after))
    expect(result.current.state).toMatchObject({ selectedNotebookId: null, viewMode: 'all' })
  }
})

it('takes the notes of a folder from the screen when it locks', () => {
  const { result } = renderHook(
    () => {
      useAppEventHandlers()
      return { actions: useAppActions(), state: useApp().state }
    },
    { wrapper },
  )
  const { actions } = result.current
  const secret = { id: 'secret', name: 'Secret', parentId: null } as Notebook
  act(() => {
    actions.setNotebooks([secret])
    actions.setActiveNote({ ...note('a'), notebookId: 'secret' })
    actions.openNoteTab({ id: 'a', title: 'a', notebookId: 'secret' })
  })
  expect(result.current.state.activeNote?.id).toBe('a')
  // Same folder and same id, now with a password: the open note and its tab must both go.
  act(() => actions.setNotebooks([{ ...secret, isPasswordProtected: 1 }]))
  expect(result.current.state).toMatchObject({ activeNote: null, openNoteTabs: [] })
})

// The open note lies in a subfolder of the one that gets the password. It is closed in every case,
// but the message appears only in the third, and it names the outer folder.
it('reports a new folder password only if another window set it and an open note was closed', async () => {
  const { result } = renderHook(
    () => {
      useAppEventHandlers()
      return { actions: useAppActions(), state: useApp().state }
    },
    { wrapper },
  )
  const report = vi.spyOn(toast, 'info')
  // Gives this window a fixed connection id, against which the sender of the event is compared.
  vi.spyOn(realtimeClient, 'getConnectionId').mockReturnValue('here')
  const safe = { id: 'safe', name: 'Safe', parentId: null } as Notebook
  const inner = { id: 'inner', name: 'Inner', parentId: 'safe' } as Notebook
  const cases: [actorConnectionId: string, openNotebook: string | null, messages: string[]][] = [
    ['here', 'inner', []],
    ['elsewhere', null, []],
    ['elsewhere', 'inner', ['“Safe” has a password now. What you wrote there is saved.']],
  ]
  for (const [actorConnectionId, notebookId, messages] of cases) {
    report.mockClear()
    act(() => {
      result.current.actions.setNotebooks([safe, inner])
      result.current.actions.setActiveNote(notebookId ? { ...note('a'), notebookId } : null)
    })
    // The event carries no folder data, so the password has to come from this answer when the
    // folders are loaded again.
    vi.spyOn(api, 'getNotebooks').mockResolvedValue([{ ...safe, isPasswordProtected: 1 }, inner])
    // An async `act` also waits for the updates that follow the reloaded folders.
    await act(async () => {
      realtimeClient.emit('notes:imported', { closedFolderId: 'notebook:safe', actorConnectionId })
    })
    expect(result.current.state.activeNote).toBeNull()
    expect(report.mock.calls.map(([text]) => text)).toEqual(messages)
  }
  const dismiss = vi.spyOn(toast, 'dismiss')
  act(() => result.current.actions.setNotebooks([safe, inner]))
  // The spy was last cleared before the third case, so its first result is the toast shown there.
  // Once the folder has no password any more, that same toast must be taken away.
  expect(dismiss).toHaveBeenCalledWith(report.mock.results[0]?.value)
})
