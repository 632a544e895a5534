/*
 * Checks that a dropped tab inserts nothing, while text from elsewhere is inserted by the editor
 * itself, and that the browser's default is prevented in both cases.
 */
import { EditorView } from '@codemirror/view'
import { expect, it, vi } from 'vitest'
import { fileHandlers } from './fileInput'

it.each([
  ['a tab let go before any dragover', 'application/x-sorna-tab', ''],
  ['words from another program', 'text/html', 'dropped'],
])('drops %s', (_, type, inserted) => {
  const view = new EditorView({ extensions: fileHandlers(vi.fn()) })
  // Fixes the drop position at 0, so the test needs no layout.
  vi.spyOn(view, 'posAtCoords').mockReturnValue(0)
  const dataTransfer = { types: [type, 'text/plain'], files: [], getData: () => 'dropped' }
  const event = new MouseEvent('drop', { bubbles: true, cancelable: true })
  view.contentDOM.dispatchEvent(Object.assign(event, { dataTransfer }))
  expect([view.state.doc.toString(), event.defaultPrevented]).toEqual([inserted, true])
  view.destroy()
})
