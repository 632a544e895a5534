/*
 * Opens dialogs, menus, fields and bare layers, sends them keys, and checks which one reacts. Open
 * layers are kept in sets shared by the whole module, so what one test leaves mounted would take
 * part in the next. Most tests depend on which element has the focus, since keys are sent there.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { type ReactNode, StrictMode, useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { Dialog } from './Dialog'
import { closeTopLayer, useFieldLayer, useLayer } from './layers'
import { Menu, MenuItem, MenuSub } from './Menu'

// Unmounting is what removes a bare layer from the shared sets: calling its `close` only notifies
// the test.
afterEach(cleanup)

const pressEscape = () => userEvent.keyboard('{Escape}')

function Layer({ close, kind, children }: { close(): void; kind?: 'page'; children?: ReactNode }) {
  useLayer(true, close, kind)
  return children
}

/**
 * Its layer exists only while the field has both focus and text, so once Escape has cleared it,
 * the next Escape reaches the dialog.
 */
function Filter() {
  const [text, setText] = useState('')
  const clearing = useFieldLayer(text !== '', () => setText(''))
  return <input {...clearing} value={text} onChange={(event) => setText(event.target.value)} />
}

function Page() {
  const [isOpen, setOpen] = useState(true)
  return (
    <Dialog open={isOpen} onOpenChange={setOpen} title="Dialog">
      <Filter />
      <Menu trigger={<button type="button">More</button>}>
        <MenuSub label="Sort">
          <MenuItem>Title</MenuItem>
        </MenuSub>
      </Menu>
    </Dialog>
  )
}

it('closes one layer per Escape, from the top: a menu, a field with text, the dialog around them', async () => {
  render(<Page />, { wrapper: StrictMode })
  const field = screen.getByRole<HTMLInputElement>('textbox')
  await userEvent.type(field, 'word')
  await userEvent.click(screen.getByRole('button', { name: 'More' }))
  await screen.findByRole('menu')

  await pressEscape()
  expect(screen.queryByRole('menu')).toBeNull()
  expect(field.value).toBe('word')

  // Opening the menu took the focus and with it the field's layer. Focusing again registers it
  // with a new, higher order than the dialog's.
  act(() => field.focus())
  await pressEscape()
  expect(field.value).toBe('')
  expect(screen.queryByRole('dialog')).not.toBeNull()

  await pressEscape()
  expect(screen.queryByRole('dialog')).toBeNull()
})

// Effects run for the inner layer first, so it registers first. It still wins, because the order
// is assigned during rendering, where the outer layer comes first.
it('orders layers that open together by nesting', async () => {
  const ended: string[] = []
  const view = render(
    <Layer close={() => ended.push('outer')}>
      <Layer close={() => ended.push('inner')} />
    </Layer>,
    { wrapper: StrictMode },
  )
  await pressEscape()
  expect(ended).toEqual(['inner'])
  view.unmount()
  expect(closeTopLayer()).toBe(false)
})

it('ignores Escape during IME composition and while the key is held', () => {
  const close = vi.fn()
  render(<Layer close={close} />)
  fireEvent.keyDown(document.body, { key: 'Escape', keyCode: 229 })
  fireEvent.keyDown(document.body, { key: 'Escape', isComposing: true })
  // A held key is still consumed by the layer, but closes nothing.
  fireEvent.keyDown(document.body, { key: 'Escape', repeat: true })
  expect(close).not.toHaveBeenCalled()
  fireEvent.keyDown(document.body, { key: 'Escape' })
  expect(close).toHaveBeenCalledOnce()
})

it('closes a page only if no overlay and no focused element uses Escape', () => {
  const ended: string[] = []
  const page = <Layer key="page" kind="page" close={() => ended.push('page')} />
  // Uses Escape only while `ended` has one entry, which is during the second press. React handles
  // the key below the window, so the page's listener then finds it already prevented.
  const field = <input key="field" onKeyDown={(event) => ended.length === 1 && event.preventDefault()} />
  const view = render([<Layer key="layer" close={() => ended.push('layer')} />, page, field])
  const press = () => fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Escape' })
  press()
  view.rerender([page, field])
  press()
  expect(ended).toEqual(['layer'])
  ended.push('used by the field')
  press()
  expect(ended.at(-1)).toBe('page')
})

it('presses nothing in a dialog while Enter is held, but keeps new lines', () => {
  render(
    <Dialog open onOpenChange={vi.fn()} title="Form">
      <button type="submit">Create</button>
      <textarea />
    </Dialog>,
  )
  const hold = (role: string, name?: string) =>
    fireEvent.keyDown(screen.getByRole(role, { name }), { key: 'Enter', repeat: true })
  // false means that the default action was prevented. The textarea is neither a button nor an
  // input, so its held Enter passes.
  expect([hold('button', 'Create'), hold('textbox')]).toEqual([false, true])
})
