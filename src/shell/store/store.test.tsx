/*
 * Checks the store at two levels. Rules about the state itself are tested by dispatching actions
 * to a bare store from createAppStore and reading getState. Whatever involves requests, window
 * events or rendering goes through the hooks, mounted with renderHook and, where they need it,
 * inside AppProvider. Requests are replaced by spies on `api`, in some tests with promises that
 * the test resolves by hand to control the order of responses. The tests share localStorage, the
 * window and the current workspace, so leftovers of one can reach the next.
 */
import { act, cleanup, fireEvent, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note, Notebook } from '@/api/records'
import { clearCurrentWorkspace, setCurrentWorkspace } from '@/api/session'
import { AppProvider, type NoteTab, useApp, useAppActions, useAppValue, useContextMenu } from '.'
import { createAppStore } from './appStore'

const notebook = (id: string, name = id) => ({ id, name }) as Notebook
const tab = (id: string, pinned?: boolean): NoteTab => ({ id, title: id, pinned })
/**
 * Gives the ids t0, t1 and so on, so t0 is the first of these tabs to be opened.
 */
const tabs = (count: number, pinned: boolean) => Array.from({ length: count }, (_, index) => tab(`t${index}`, pinned))
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id)

const wrapper = ({ children }: { children: ReactNode }) => <AppProvider>{children}</AppProvider>
/**
 * Joins state and actions in one hook, so that a test can call an action and read its effect from
 * the same provider.
 */
const useBoth = () => ({ ...useApp(), actions: useAppActions() })

afterEach(cleanup)

describe('notebooks', () => {
  it('keep temporary ones until the server has them, without duplicates', () => {
    const { getState, dispatch } = createAppStore()
    dispatch({ type: 'SET_NOTEBOOKS', payload: [notebook('a'), notebook('temp-notebook:1')] })
    // The server's list is empty, so 'a' goes, while the temporary notebook stays because the
    // server can't know it yet.
    dispatch({ type: 'SET_NOTEBOOKS', payload: [] })
    expect(ids(getState().notebooks)).toEqual(['temp-notebook:1'])

    dispatch({ type: 'SET_NOTEBOOKS', payload: [notebook('a'), notebook('b')] })
    // The server's 'b' is already in the list when it takes the place of the temporary one. It
    // must appear once, not twice.
    dispatch({ type: 'REPLACE_NOTEBOOK', payload: { id: 'temp-notebook:1', notebook: notebook('b') } })
    expect(ids(getState().notebooks)).toEqual(['a', 'b'])

    dispatch({ type: 'REPLACE_NOTEBOOK', payload: { id: 'b', notebook: notebook('b', 'renamed') } })
    // No notebook has the id 'gone', so the new one is added at the end instead of being lost.
    dispatch({ type: 'REPLACE_NOTEBOOK', payload: { id: 'gone', notebook: notebook('c') } })
    expect(getState().notebooks.map(({ name }) => name)).toEqual(['a', 'renamed', 'c'])
  })

  it('are reloaded once after several changes, followed by the note list', async () => {
    vi.useFakeTimers()
    const getNotebooks = vi.spyOn(api, 'getNotebooks').mockResolvedValue([notebook('fresh')])
    const { result } = renderHook(useApp, { wrapper })
    // The events come 50 ms apart, and 300 ms pass after the last one before the calls are
    // counted. A reload for each event would give 5 calls.
    for (let burst = 0; burst < 5; burst += 1) {
      window.dispatchEvent(new Event('sorna:notebooks-invalidated'))
      await act(() => vi.advanceTimersByTimeAsync(50))
    }
    await act(() => vi.advanceTimersByTimeAsync(250))
    expect(getNotebooks).toHaveBeenCalledTimes(1)
    expect(ids(result.current.state.notebooks)).toEqual(['fresh'])
    // The token starts at 0, so 1 means that the note list was told to reload once, not once for
    // each event.
    expect(result.current.state.notesRefreshToken).toBe(1)
    vi.useRealTimers()
  })

  it('show the response to the latest request, whatever the order', async () => {
    // Collects the resolve function of each request in the order of the calls: answers[0] belongs
    // to the oldest.
    const answers: ((list: Notebook[]) => void)[] = []
    vi.spyOn(api, 'getNotebooks').mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
    const { result } = renderHook(useBoth, { wrapper })
    const loads = [result.current.actions.refreshNotebooks(), result.current.actions.refreshNotebooks()]
    await act(async () => {
      // The newer request is answered first. The older answer arrives last and must not overwrite
      // it.
      answers[1]?.([notebook('here')])
      answers[0]?.([notebook('workspace just left')])
      await Promise.all(loads)
    })
    expect(ids(result.current.state.notebooks)).toEqual(['here'])
  })

  it('of a previous workspace are never shown in the next one', async () => {
    const answers: ((list: Notebook[]) => void)[] = []
    vi.spyOn(api, 'getNotebooks').mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
    const { result } = renderHook(useBoth, { wrapper })
    const load = result.current.actions.refreshNotebooks()
    // Switches while the first request is still open, so its answer belongs to the workspace that
    // was left.
    setCurrentWorkspace('team')
    await act(async () => answers[0]?.([notebook('private')]))
    expect(result.current.state.notebooks).toEqual([])
    await act(async () => {
      // answers[1] exists only if the switch led to a second request. Without one, the optional
      // call does nothing and the check of the ids below fails.
      answers[1]?.([notebook('here')])
      await load
    })
    expect(ids(result.current.state.notebooks)).toEqual(['here'])
    // The current workspace lives outside of the store, so it would otherwise carry over to later
    // tests.
    clearCurrentWorkspace()
  })
})

describe('tabs', () => {
  // Each row opens 13 tabs, one more than may stay open. In the first, t0 goes because 'a' is
  // active. In the second, 'a' is the only unpinned tab but active, so a pinned one has to go. In
  // the third, the new tab isn't active and is the only unpinned one, so it goes itself.
  it.each([
    ['removes the first other unpinned tab', [tab('a'), ...tabs(12, false)], 'a', 't0'],
    ['removes the first pinned tab if all others are pinned', [...tabs(12, true), tab('a')], 'a', 't0'],
    ['removes a new unpinned tab if all others are pinned', [...tabs(12, true), tab('new')], 'elsewhere', 'new'],
  ])('%s', (_, open, activeId, dropped) => {
    const { getState, dispatch } = createAppStore()
    // Must come before the tabs are opened, because the active note decides which tab is spared.
    dispatch({ type: 'SET_ACTIVE_NOTE', payload: { id: activeId } as Note })
    for (const payload of open) dispatch({ type: 'OPEN_NOTE_TAB', payload })
    expect(getState().openNoteTabs).toHaveLength(12)
    expect(ids(getState().openNoteTabs)).not.toContain(dropped)
  })

  it('are sorted by pin, keep it when opened again, and close the split of their note', () => {
    const { getState, dispatch } = createAppStore()
    dispatch({ type: 'SET_NOTE_TABS', payload: [tab('a'), tab('b', true), tab('c')] })
    // Without a `pinned` field the tab keeps its pin and only the title changes. The explicit
    // false further down removes the pin.
    dispatch({ type: 'OPEN_NOTE_TAB', payload: { id: 'b', title: 'New' } })
    expect(getState().openNoteTabs[0]).toMatchObject({ id: 'b', title: 'New', pinned: true })
    dispatch({ type: 'OPEN_NOTE_TAB', payload: tab('b', false) })
    expect(getState().openNoteTabs[0]?.pinned).toBe(false)

    dispatch({ type: 'SPLIT_EDITOR', payload: { noteId: 'c', direction: 'right' } })
    // The split shows 'c', so closing the tab of another note leaves it open.
    dispatch({ type: 'CLOSE_NOTE_TAB', payload: 'a' })
    expect(getState().editorSplit).not.toBeNull()
    dispatch({ type: 'CLOSE_NOTE_TAB', payload: 'c' })
    expect(getState().editorSplit).toBeNull()
  })
})

it('ignores reports of a load that another one has replaced', () => {
  const { getState, dispatch } = createAppStore()
  const begin = (requestId: number) =>
    dispatch({ type: 'BEGIN_NOTE_LOAD', payload: { requestId, noteId: 'n', summary: null, startedAt: 0 } })
  // Load 4 replaces load 3 before that one has reported anything. From here on, only reports with
  // the id 4 may change the state.
  begin(3)
  begin(4)
  dispatch({ type: 'SHOW_NOTE_LOAD', payload: 4 })
  dispatch({ type: 'FINISH_NOTE_LOAD', payload: 3 })
  dispatch({ type: 'FAIL_NOTE_LOAD', payload: { requestId: 3, error: 'late' } })
  expect(getState()).toMatchObject({ noteLoading: true, noteLoadingState: { requestId: 4, error: null } })
  // Finishing the current load resets the loading state to its idle values, including the request
  // id 0.
  dispatch({ type: 'FINISH_NOTE_LOAD', payload: 4 })
  expect(getState()).toMatchObject({ noteLoading: false, noteLoadingState: { requestId: 0, pendingNoteId: null } })
})

it('announces that the split closes, with the id of its note', () => {
  const { result } = renderHook(useBoth, { wrapper })
  const heard: unknown[] = []
  const listen = (event: Event) => heard.push((event as CustomEvent).detail.noteId)
  window.addEventListener('sorna:prepare-editor-split-close', listen)
  act(() => result.current.actions.splitEditor({ noteId: 'n1', direction: 'down' }))
  act(() => result.current.actions.closeEditorSplit())
  // No split is open any more, so this call must not announce anything: `heard` keeps its single
  // entry.
  act(() => result.current.actions.clearEditorSplits())
  window.removeEventListener('sorna:prepare-editor-split-close', listen)
  expect(heard).toEqual(['n1'])
  expect(result.current.state.editorSplit).toBeNull()
})

it('stores the layout within its limits', () => {
  const { dispatch } = createAppStore()
  // Widths set by an action are moved to the nearest limit: 1000 becomes 480, and 10 becomes 220.
  dispatch({ type: 'SET_SIDEBAR_WIDTH', payload: 1000 })
  dispatch({ type: 'SET_NOTELIST_WIDTH', payload: 10 })
  dispatch({ type: 'TOGGLE_NOTELIST_COLLAPSED' })
  // A second store has only localStorage to start from, so this proves that the values were
  // written.
  expect(createAppStore().getState()).toMatchObject({ sidebarWidth: 480, noteListWidth: 220, noteListCollapsed: true })
  // Unlike widths set by an action, stored ones that don't fit give the defaults: 199 is below
  // 200, and 'wide' isn't a number. 'true' isn't '1', so the list is unfolded.
  localStorage.setItem('sorna-sidebar-width', '199')
  localStorage.setItem('sorna-notelist-width', 'wide')
  localStorage.setItem('sorna-notelist-collapsed', 'true')
  expect(createAppStore().getState()).toMatchObject({ sidebarWidth: 260, noteListWidth: 300, noteListCollapsed: false })
})

it('renders a component only when its selected value changes', () => {
  let renders = 0
  const { result } = renderHook(
    () => {
      // Builds a new object at each call, so the count stays at 1 only if the selected fields are
      // compared, not the object itself.
      useAppValue(({ viewMode, notes }) => ({ viewMode, notes }))
      renders += 1
      return useAppActions()
    },
    { wrapper },
  )
  act(() => result.current.setSidebarWidth(300))
  act(() => result.current.setSidebarWidth(310))
  expect(renders).toBe(1)
  act(() => result.current.setViewMode('trash'))
  expect(renders).toBe(2)
})

it('throws outside of its provider', () => {
  // React logs errors thrown while rendering, which would clutter the test output.
  const quiet = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(() => renderHook(useApp)).toThrow('useApp must be used within AppProvider')
  quiet.mockRestore()
})

describe('context menu', () => {
  beforeEach(() => {
    // Narrow and low enough that a menu opened at the corner has to move on both axes.
    window.innerWidth = 300
    window.innerHeight = 200
  })

  it('opens within the window, and closes on events outside of the menu', () => {
    const { result } = renderHook(useContextMenu)
    const list = document.body.appendChild(document.createElement('div'))
    const menu = document.body.appendChild(document.createElement('div'))
    // No component renders the menu here, so the ref is set by hand. Without it, every event would
    // count as outside.
    result.current.menuRef.current = menu
    const open = () => act(() => result.current.openMenuAt(300, 200, 'n1', 'note'))

    open()
    // x is 300 - 192 = 108. y would be 200 - 240 = -40, so the margin of 4 is used.
    expect(result.current.menu).toEqual({ isOpen: true, x: 108, y: 4, targetId: 'n1', targetType: 'note' })
    fireEvent.wheel(menu)
    fireEvent.scroll(list)
    fireEvent.mouseDown(menu)
    expect(result.current.menu.isOpen).toBe(true)

    for (const close of [
      () => fireEvent.wheel(list),
      () => fireEvent.mouseDown(list),
      () => fireEvent.keyDown(list, { key: 'Escape' }),
      () => fireEvent(window, new Event('resize')),
    ]) {
      open()
      close()
      expect(result.current.menu).toMatchObject({ isOpen: false, targetId: null })
    }

    // Lifting the finger after the long press isn't a tap. A tap outside closes the menu and does nothing else.
    open()
    // fireEvent returns false if a listener has called preventDefault, and true otherwise.
    expect(fireEvent.touchEnd(list)).toBe(true)
    expect(result.current.menu.isOpen).toBe(true)
    fireEvent.pointerDown(list)
    expect(fireEvent.touchEnd(list)).toBe(false)
    expect(result.current.menu.isOpen).toBe(false)
  })
})
