/*
 * Drives the palette through its text field, with a mocked `api` and fake timers, and reads the
 * outcome from the real store. `Page` runs inside `AppProvider` and hands the actions and the
 * state out to the tests at each render. Tests type and press keys, then call `settle` before they
 * look at what a search has led to.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note, Notebook, SearchHit } from '@/api/records'
import { changeLanguage } from '@/i18n'
import { type AppActions, AppProvider, type AppState, useApp, useAppActions } from '@/shell/store'
import { CommandPalette } from './CommandPalette'

let app: AppActions
let state: AppState
const onClose = vi.fn()

function Page() {
  app = useAppActions()
  state = useApp().state
  return <CommandPalette onClose={onClose} />
}

const hit = (id: string, notebookId: string) => ({ id, title: `Plan ${id}`, notebookId, updatedAt: '' }) as SearchHit
const type = (value: string) => fireEvent.change(screen.getByRole('combobox'), { target: { value } })
const press = (key: string, more = {}) => fireEvent.keyDown(screen.getByRole('combobox'), { key, ...more })
/**
 * The asynchronous variant also lets promises settle between timers, and `act` applies the state
 * changes that follow.
 */
const settle = () => act(() => vi.advanceTimersByTimeAsync(1000))

beforeEach(async () => {
  vi.useFakeTimers()
  // For DOM implementations without this method, which `select` calls; an existing one is kept.
  Element.prototype.scrollIntoView ??= () => {}
  await changeLanguage('en')
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => ({ id, title: id, notebookId: 'open' }) as Note)
  // The locked hit comes first on purpose: without the filter, Enter would open "secret" instead
  // of "a".
  vi.spyOn(api, 'search').mockResolvedValue([hit('secret', 'locked'), hit('a', 'open'), hit('b', 'open')])
  render(<Page />, { wrapper: AppProvider })
  act(() => {
    app.setNotebooks([{ id: 'open' }, { id: 'locked', isPasswordProtected: 1 }] as Notebook[])
    app.setActiveNote({ id: 'first', title: 'first' } as Note)
  })
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
  // The mock is shared by all tests here, so its calls must not carry over.
  onClose.mockClear()
})

it('opens the first result for an Enter before the response, and no notes of locked folders', async () => {
  type('plan')
  press('Enter')
  expect(onClose).not.toHaveBeenCalled()
  await settle()
  expect(onClose).toHaveBeenCalledOnce()
  expect(state.activeNote?.id).toBe('a')
})

it('never opens a result of the previous query', async () => {
  type('plan')
  await settle()
  press('ArrowDown')
  vi.mocked(api.search).mockResolvedValue([hit('c', 'open')])
  // Without running effects in between, as on a slow machine.
  act(() => {
    type('other')
    press('ArrowDown')
    press('Enter')
  })
  // Enter has to wait, although the hits of "plan" may still be listed. Opening one now would give
  // "a" or "b" instead of "c".
  expect(onClose).not.toHaveBeenCalled()
  await settle()
  expect(state.activeNote?.id).toBe('c')
})

it('ignores Enter during IME composition, and selects with the arrow keys', async () => {
  type('plan')
  await settle()
  // Composition shows itself in two ways, by the flag or by key code 229, and both have to be
  // respected.
  press('Enter', { isComposing: true })
  press('Enter', { keyCode: 229 })
  expect(onClose).not.toHaveBeenCalled()
  // The selection starts at "a", the first hit outside the locked folder, so one step down reaches
  // "b".
  press('ArrowDown')
  press('Enter')
  await settle()
  expect(state.activeNote?.id).toBe('b')
})

it('reports a failed search, while commands still work', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.mocked(api.search).mockRejectedValue(new Error('away'))
  type('full')
  await settle()
  expect(screen.getByRole('alert').textContent).toMatch(/^Search failed/)
  // The failed search leaves no notes, and "full" matches just the full-screen command.
  expect(screen.getAllByRole('option')).toHaveLength(1)
  // The sign switches to commands, so the failure of the note search no longer concerns the user.
  type('> focus')
  expect(screen.queryByRole('alert')).toBeNull()
  press('Enter')
  expect(state.editorFullscreen).toBe(true)
})
