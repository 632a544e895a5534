/*
 * Checks that a draft survives a change of item, the closing of its window and a late edit, and
 * that clearing it leaves no entry in the store.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { pageId } from './device/page'
import { openUnsentStore } from './device/unsentStore'
import { usePersistedDraft } from './usePersistedDraft'

afterEach(() => localStorage.clear())

const open = (first: string) =>
  renderHook(({ id }) => usePersistedDraft<string>('boxes', id), { initialProps: { id: first } })

it('restores text when its dialog opens again, also that of a closed window, until it is cleared', () => {
  const box = open('one')
  act(() => box.result.current[1]('Half a'))
  act(() => box.result.current[1]('Half a line'))
  // Keeps the setter of the render for "one", so that it can be called after the switch to "two".
  const [, keepOfOne] = box.result.current
  box.rerender({ id: 'two' })
  expect(box.result.current[0]).toBeNull()
  // A late change belongs to the item that it was typed for.
  act(() => keepOfOne('Half a line, and more'))
  expect(box.result.current[0]).toBeNull()
  box.unmount()

  // Puts the entries under the id of another window, so that "one" can only be restored by taking
  // over an orphaned draft.
  for (const key of Object.keys(localStorage)) {
    localStorage.setItem(key.replace(pageId, 'a-closed-window'), localStorage.getItem(key) ?? '')
    localStorage.removeItem(key)
  }
  const again = open('one')
  expect(again.result.current[0]).toBe('Half a line, and more')
  act(() => again.result.current[1](null))
  again.unmount()
  expect(open('one').result.current[0]).toBeNull()
  expect(openUnsentStore('boxes').list()).toEqual([])
})
