/*
 * Checks that renaming a folder saves only what the user typed, even if the folder's name changes
 * while the field is open. The first case types nothing and expects no call, the second expects
 * the typed name.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { MindMapListPanel } from './MindMapListPanel'
import type { MindMapList } from './useMindMapList'

afterEach(cleanup)

it.each([
  [null, []],
  ['Mine', [['f', 'Mine']]],
])('a folder that others rename meanwhile gets only the name that was typed (%s)', (typed, saved) => {
  const renameFolder = vi.fn()
  const nothing = () => {}
  const panel = (name: string) => {
    const list = { maps: [], folders: [{ id: 'f', name, parentId: null }], mayWrite: true, renameFolder }
    const commands = { onOpen: nothing, onClose: nothing, onCreate: nothing, onMenu: nothing }
    const props = { query: '', isStarredOnly: false, openId: null, ...commands }
    return <MindMapListPanel list={list as unknown as MindMapList} {...props} />
  }
  const { rerender } = render(panel('Before'))
  fireEvent.contextMenu(screen.getByText('Before'))
  fireEvent.click(screen.getByRole('menuitem', { name: 'mindMap.renameFolder' }))
  // The new name arrives while the field is open. As nothing has been typed yet, the field has to
  // show it.
  rerender(panel('Theirs'))
  const field = screen.getByRole<HTMLInputElement>('textbox')
  expect(field.value).toBe('Theirs')
  if (typed) fireEvent.change(field, { target: { value: typed } })
  // Leaving the field ends the renaming, which is when a name would be saved.
  fireEvent.blur(field)
  expect(renameFolder.mock.calls).toEqual(saved)
})
