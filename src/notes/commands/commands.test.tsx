/*
 * Tests note commands against the real app store, with API calls replaced by spies. show() renders
 * the store with notes a and b listed and a open; the tests then run commands on the context and
 * read the resulting state. The `heard` list records hand-overs of text and note loads in order,
 * so a test can check the sequence and also that a load did not happen. Commands that aren't
 * awaited get time to finish through settle().
 */
import { act, fireEvent, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import type { Workspace } from '@/api/routes/accounts'
import { clearCurrentWorkspace, setCurrentWorkspace } from '@/api/session'
import { on, type SornaEvents } from '@/lib/events'
import { ancestryOf, descendsFrom } from '@/offline/mergeBase/ancestry'
import { setEditedInDocument } from '@/offline/openNote'
import { AppProvider, useApp, useAppActions } from '@/shell/store'
import { putWorkspace } from '@/workspace/workspaces'
import { importDroppedFiles } from '../importFiles'
import { getInitialCaretTarget } from '../newNote'
import { getNoteCommandItems, runNoteCommand, useNoteContext } from '.'
import { createNote } from './createNote'
import { closeNote, openNote } from './openNote'
import { renameNote } from './renameNote'

/**
 * Holds just the fields these tests need, hence the cast. `more` overrides the defaults.
 */
const note = (id: string, more: Partial<Note> = {}) =>
  ({
    id,
    title: id,
    content: 'text',
    notebookId: 'nb',
    version: 1,
    isPinned: 0,
    isLocked: 0,
    isTrashed: 0,
    ...more,
  }) as Note

// Tabs are switched on for all tests here; the expectations about `openNoteTabs` depend on it.
vi.mock('@/auth/UserPreferencesProvider', () => ({ useUserPreferences: () => ({ prefs: { enableNoteTabs: true } }) }))
// Vitest moves this call above the imports. `note` is still usable, because it is read only when
// the import runs, not when the mock is set up.
vi.mock('@/import/importService', () => ({
  importMarkdownAsNote: async () => ({ note: note('new'), missingFiles: [] }),
}))

const heard: string[] = []
let stop: () => void
beforeEach(() => {
  stop = on('sorna:before-note-switch', () => heard.push('hand over'))
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  // Each load leaves a trace in `heard`, so a missing entry shows that the note was not fetched.
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => {
    heard.push(`load ${id}`)
    return note(id)
  })
})
afterEach(() => {
  stop()
  // Emptied in place, because the listener and the spy hold on to this same array.
  heard.length = 0
  vi.restoreAllMocks()
})

function show() {
  const { result } = renderHook(() => ({ context: useNoteContext(), app: useAppActions(), state: useApp().state }), {
    wrapper: ({ children }: { children: ReactNode }) => <AppProvider>{children}</AppProvider>,
  })
  // Note a becomes active without a tab, so the tests start with an empty tab list.
  act(() => {
    result.current.app.setNotes([note('a'), note('b')] as NoteListItem[])
    result.current.app.setActiveNote(note('a'))
  })
  // Returns the holder rather than its `current`, which is replaced on each render.
  return result
}

/**
 * A timer fires after the pending promise callbacks, so chains of already resolved promises are
 * through by then, and `act` applies their state updates.
 */
const settle = () => act(() => new Promise((resolve) => setTimeout(resolve)))

it('opens a note in its tab after the previous one has saved its text, and does not reload an open note', async () => {
  const page = show()
  openNote(page.current.context, 'b')
  await settle()
  // The order matters: the old note has to hand over its text before the next one loads.
  expect(heard).toEqual(['hand over', 'load b'])
  expect(page.current.state.activeNote?.id).toBe('b')
  expect(page.current.state.openNoteTabs.map(({ id }) => id)).toEqual(['b'])
  openNote(page.current.context, 'b')
  await settle()
  // Still the two entries from before, so opening the same note again caused neither a hand-over
  // nor a load.
  expect(heard).toHaveLength(2)
  act(() => closeNote(page.current.context))
  expect([heard.at(-1), page.current.state.activeNote]).toEqual(['hand over', null])
})

it('opens a note in a locked folder only after the folder password was entered', async () => {
  const page = show()
  // The note's own folder has no password. The protection comes from its parent, so this also
  // covers the search through the ancestors.
  const folders = [
    { id: 'safe', name: 'Safe', parentId: null, isPasswordProtected: 1 },
    { id: 'nb', name: 'Letters', parentId: 'safe' },
  ] as Notebook[]
  act(() => page.current.app.setNotebooks(folders))
  const asked: SornaEvents['sorna:unlock-folder'][] = []
  const stopAsking = on('sorna:unlock-folder', (folder) => folder && asked.push(folder))
  openNote(page.current.context, 'b')
  await settle()
  expect(asked).toMatchObject([{ id: 'safe', name: 'Safe' }])
  expect(page.current.state).toMatchObject({ activeNote: { id: 'a' }, openNoteTabs: [] })
  // Stands in for the unlocking. The callback from the event then continues the opening that was
  // held back.
  act(() => page.current.app.setNotebooks(folders.map((folder) => ({ ...folder, isPasswordProtected: 0 }))))
  asked[0]?.onUnlocked()
  await settle()
  expect(page.current.state.activeNote?.id).toBe('b')
  stopAsking()
})

it('creates a note and opens it in a tab without loading it again', async () => {
  vi.spyOn(api, 'createNote').mockImplementation(async (fields) => note('new', fields as Partial<Note>))
  const page = show()
  await act(() => createNote(page.current.context, { id: 'new', notebookId: 'nb', title: 'New' }))
  await settle()
  // There is no "load new" entry: the note returned by the creation is shown directly.
  expect(heard).toEqual(['hand over'])
  expect(page.current.state).toMatchObject({ activeNote: { title: 'New' }, openNoteTabs: [{ id: 'new' }] })
  expect(page.current.state.notes[0]?.id).toBe('new')
  const { version, content } = page.current.state.activeNote as Note
  // The text and version from the creation must be on record as a starting point for later edits.
  expect(descendsFrom(ancestryOf('new', version), 'content', content), 'first words have a beginning').toBe(true)
})

it('creates one note if the user presses again before it opens, and another one afterwards', async () => {
  const create = vi.spyOn(api, 'createNote').mockImplementation(async (fields) => note('new', fields as Partial<Note>))
  const page = show()
  const press = () => createNote(page.current.context, { notebookId: 'nb', title: 'New' })
  // The second press comes while the first creation is pending and gets the same promise, so the
  // API is called once.
  await act(() => Promise.all([press(), press()]))
  expect(create).toHaveBeenCalledOnce()
  // The pending creation is cleared once it settles, so this press creates a second note.
  await act(press)
  expect(create).toHaveBeenCalledTimes(2)
})

it('leaves the focus in a field where the user has begun to type before the new note opens', async () => {
  vi.spyOn(api, 'createNote').mockImplementation(async (fields) => note('new', fields as Partial<Note>))
  const page = show()
  const field = document.body.appendChild(document.createElement('input'))
  await act(async () => {
    const created = createNote(page.current.context, { id: 'new', notebookId: 'nb', title: 'New' })
    // createNote has already released the focus when this runs, so the field counts as a place the
    // user chose meanwhile. No caret target is then registered for the note.
    field.focus()
    await created
  })
  field.remove()
  expect(getInitialCaretTarget('new')).toBeUndefined()
})

it('opens a dropped file as a note, but only lists it if the user writes on meanwhile', async () => {
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([{ id: 'nb', name: 'Letters' }] as Notebook[])
  const page = show()
  const drop = (writesOn: boolean) =>
    act(async () => {
      const imported = importDroppedFiles(page.current.context, [new File(['text'], 'new.md')])
      // A key press during the import counts as writing on, so the note is added to the list while
      // a stays open.
      if (writesOn) fireEvent.keyDown(document.body)
      await imported
    })
  await drop(true)
  expect(page.current.state).toMatchObject({ activeNote: { id: 'a' }, notes: [{ id: 'new' }, {}, {}] })
  await drop(false)
  await settle()
  expect(page.current.state.activeNote?.id).toBe('new')
})

it('leaves readers of a team where they are, and creates nothing', async () => {
  putWorkspace({ id: 'team', role: 'viewer' } as Workspace)
  setCurrentWorkspace('team')
  const page = show()
  act(() => page.current.app.setViewMode('tasks'))
  const row = document.body.appendChild(document.createElement('button'))
  row.focus()
  // Without a known notebook, createNote depends on the right to write. For a reader it neither
  // releases the focus nor shows the loading pane, so view and focus stay as they were.
  expect(await act(() => createNote(page.current.context, { title: 'New' }))).toBeNull()
  expect(page.current.state.viewMode).toBe('tasks')
  expect(document.activeElement).toBe(row)
  row.remove()
  // The current workspace is kept outside the store and would carry over into later tests.
  clearCurrentWorkspace()
})

it('shows a changed flag and title everywhere, and no refused change', async () => {
  const update = vi
    .spyOn(api, 'updateNote')
    .mockImplementation(async (id, change) => note(id, { ...change, version: 2 }))
  const page = show()
  // Gives note a a tab, so that list row, open note and tab can all be compared.
  act(() => page.current.app.openNoteTab({ id: 'a', title: 'a' }))
  const told: unknown[] = []
  const stopListening = on('sorna:note-changed', (change) => told.push(change))
  const row = () => page.current.state.notes.find(({ id }) => id === 'a')
  await act(async () => void runNoteCommand('toggle_lock', page.current.context, [note('a')]))
  await settle()
  expect([
    row()?.isLocked,
    page.current.state.activeNote?.isLocked,
    page.current.state.openNoteTabs[0]?.isLocked,
  ]).toEqual([1, 1, 1])
  await act(() => renameNote(page.current.context, note('a'), 'Renamed'))
  const { activeNote, openNoteTabs } = page.current.state
  expect([row()?.title, activeNote?.title, activeNote?.version, openNoteTabs[0]?.title]).toEqual([
    'Renamed',
    'Renamed',
    2,
    'Renamed',
  ])
  // Renaming is announced twice, first with the title alone and then with the version from the
  // server.
  expect(told).toMatchObject([
    { id: 'a', isLocked: 1 },
    { id: 'a', title: 'Renamed' },
    { id: 'a', title: 'Renamed', version: 2 },
  ])
  // The text of a note that is edited together comes from its shared document, which may not have arrived yet.
  setEditedInDocument('a', true)
  // The server answers with version 3, but the open note keeps 2 while it is edited in a shared
  // document; only the title is taken over.
  update.mockResolvedValue(note('a', { title: 'Again', version: 3 }))
  await act(() => renameNote(page.current.context, note('a'), 'Again'))
  setEditedInDocument('a', false)
  expect(page.current.state.activeNote).toMatchObject({ title: 'Again', version: 2 })
  // From here on saving fails, so the pin must not show in the row. The logged error is silenced.
  update.mockRejectedValue(new Error('no'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await act(async () => void runNoteCommand('toggle_pin', page.current.context, [note('a')]))
  await settle()
  expect(row()?.isPinned).toBe(0)
  stopListening()
})

it('offers only commands that the notes allow', () => {
  const ids = ['toggle_pin', 'convert_format', 'unknown']
  // Puts the ids of disabled commands in parentheses, so one list shows both what is offered and
  // what can be chosen.
  const offered = (more: Partial<Note>) =>
    getNoteCommandItems(ids, [note('a', more)]).map(({ id, disabled }) => (disabled ? `(${id})` : id))
  expect(offered({})).toEqual(['toggle_pin', 'convert_format'])
  expect(offered({ isLocked: 1 })).toEqual(['toggle_pin', '(convert_format)'])
  // An unknown id is reported by `false` before the context is used, so an empty object will do.
  expect(runNoteCommand('unknown', {} as never, [])).toBe(false)
})
