/*
 * Tests renaming in the outline and the handling of held keys, using a real editor with a mocked
 * save function. `openEditor` builds a small map and returns `texts`, which reads the root's
 * children afresh at each call. Tests that press keys on the page must first call `listenToKeys`,
 * since the outline and the node field don't install those shortcuts.
 */
import { cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import type { MindMap } from '@/api/records'
import { createDocument } from './document'
import { createMindMapEditor, type MindMapEditor } from './editor/createEditor'
import * as act from './editor/operations'
import { useMindMapKeys } from './keys'
import { MindMapOutline } from './MindMapOutline'
import { NodeField } from './nodes/NodeField'

afterEach(cleanup)

function openEditor() {
  const { root } = createDocument('Garden')
  // Each id equals its text, so the tests can select and compare nodes by name.
  const children = ['Soil', 'Seeds', 'Tools'].map((text) => ({ id: text, text, children: [] }))
  const save = vi.fn()
  const data = JSON.stringify({ root: { ...root, children } })
  const editor = createMindMapEditor({ title: 'Garden', data } as MindMap, save)
  return { editor, save, texts: () => editor.getState().document.root.children.map(({ text }) => text) }
}

function listenToKeys(editor: MindMapEditor) {
  const place = { area: { current: null }, isSpaceHeld: { current: false }, openSearch: vi.fn() }
  renderHook(() => useMindMapKeys({ editor, ...place }))
}

it('renames a node in the outline', () => {
  const { editor, save, texts } = openEditor()
  render(<MindMapOutline editor={editor} />)
  fireEvent.doubleClick(screen.getByRole('button', { name: 'Seeds' }))
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Bulbs' } })
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' })
  expect(texts()).toEqual(['Soil', 'Bulbs', 'Tools'])
  expect(save).toHaveBeenCalled()
  screen.getByRole('button', { name: 'Bulbs' })
})

it('deletes only one node while the key is held', () => {
  const { editor, texts } = openEditor()
  listenToKeys(editor)
  editor.run(act.select('Soil'))
  // One real key press followed by two automatic repeats. Deleting 'Soil' moves the selection to
  // 'Seeds', so a repeat that was obeyed would delete that node too.
  for (const repeat of [false, true, true]) fireEvent.keyDown(document.body, { key: 'Delete', repeat })
  expect([texts(), editor.getState().selection]).toEqual([['Seeds', 'Tools'], ['Seeds']])
})

it('adds no further nodes while Enter or Tab is held', () => {
  const { editor, texts } = openEditor()
  listenToKeys(editor)
  editor.run(act.select('Soil'))
  const onChild = vi.fn()
  // Tab is checked twice: on the page, and inside a text field, which reports a new child through
  // `onAddChild`.
  render(<NodeField text="Soil" onType={vi.fn()} onEnd={vi.fn()} onAddChild={onChild} className="" />)
  for (const key of ['Enter', 'Tab']) fireEvent.keyDown(document.body, { key, repeat: true })
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Tab', repeat: true })
  expect(texts()).toEqual(['Soil', 'Seeds', 'Tools'])
  expect(onChild).not.toHaveBeenCalled()
})
