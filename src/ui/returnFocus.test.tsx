/*
 * Checks where the focus goes after dialogs, menus and popovers close, and after rows are deleted.
 * Small components set up the situations, and the tests drive them with simulated clicks and keys,
 * then compare `document.activeElement`. Most expectations wait, because the focus moves only
 * after React has rendered.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useEffect, useState } from 'react'
import { afterEach, beforeAll, expect, it } from 'vitest'
import { Button } from './Button'
import { ContextMenu } from './ContextMenu'
import { Dialog } from './Dialog'
import { IconButton } from './IconButton'
import { Menu, MenuItem } from './Menu'
import { Popover } from './Popover'
import { captureFocus, releaseFocus, trackLastTextField } from './returnFocus'

// Adds listeners to `document` that stay for all tests, so once is enough.
beforeAll(trackLastTextField)
// Also separates the tests: the last text field is kept in a module variable, but
// `getLastTextField` ignores it once it has left the document.
afterEach(cleanup)

/**
 * `open` is a stack written as a string: '1' shows the first dialog, '12' both, as it starts with
 * either title. Closing cuts off the last character, so '12' becomes '1' and only the upper dialog
 * goes. 'menu' matches neither title and opens the context menu, whose item has the id '1' to lead
 * to the first dialog.
 */
function Page() {
  const [open, setOpen] = useState('')
  const dialog = (title: string, text: string) => (
    <Dialog open={open.startsWith(title)} onOpenChange={() => setOpen(open.slice(0, -1))} title={title}>
      <button type="button" onClick={() => setOpen(`${title}2`)}>
        {text}
      </button>
    </Dialog>
  )
  return (
    <>
      <textarea aria-label="Text" defaultValue="word" />
      <button type="button" onClick={() => setOpen('1')} onContextMenu={() => setOpen('menu')}>
        Share
      </button>
      <Menu trigger={<button type="button">More</button>}>
        <MenuItem onSelect={() => setOpen('1')}>History</MenuItem>
        <MenuItem onSelect={() => document.querySelector('textarea')?.focus()}>Write</MenuItem>
        <MenuItem onSelect={releaseFocus}>New note</MenuItem>
      </Menu>
      <ContextMenu open={open === 'menu'} x={0} y={0} items={[{ id: '1', label: 'Move' }]} onAction={setOpen} />
      {dialog('1', 'Stop sharing')}
      {dialog('12', 'Sure')}
    </>
  )
}

/**
 * One state for both, so choosing "Templates" closes the popover as the dialog opens. The element
 * that had the focus is then gone, and the way back leads through `openers` to the "Tools" button.
 */
function Tools() {
  const [open, setOpen] = useState<'panel' | 'dialog' | null>(null)
  const [isBusy, setBusy] = useState(false)
  return (
    <>
      <Popover
        open={open === 'panel'}
        onOpenChange={(next) => setOpen(next ? 'panel' : null)}
        label="Tools"
        trigger={<button type="button">Tools</button>}
      >
        <button type="button" onClick={() => setOpen('dialog')}>
          Templates
        </button>
      </Popover>
      {open === 'dialog' && <Dialog open onOpenChange={() => setOpen(null)} title="Templates" />}
      <Button busy={isBusy} onClick={() => setBusy(true)} onBlur={() => setBusy(false)}>
        Save
      </Button>
    </>
  )
}

function Rows() {
  const [names, setNames] = useState(['One', 'Two', 'Three', 'Four'])
  const [menu, setMenu] = useState('')
  const [archiving, setArchiving] = useState('')
  // A passive effect runs after layout effects. `useFocusAfterRemoval` needs that order, as it
  // looks for a disabled button that still has the focus.
  useEffect(() => {
    if (!archiving) return
    // Browsers remove the focus from disabled elements.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    // Filters the current list, not `names`, which would be the list from the render in which
    // `archiving` changed.
    const timer = setTimeout(() => setNames((before) => before.filter((one) => one !== archiving)), 20)
    return () => clearTimeout(timer)
  }, [archiving])
  const remove = (name: string) => setNames(names.filter((one) => one !== name))
  return (
    <>
      <ul>
        {names.map((name) => (
          <li key={name}>
            <Button onClick={() => remove(name)} onContextMenu={() => setMenu(name)}>
              Delete {name}
            </Button>
            <IconButton label={`Archive ${name}`} disabled={archiving === name} onClick={() => setArchiving(name)} />
          </li>
        ))}
      </ul>
      <ContextMenu
        open={menu !== ''}
        x={0}
        y={0}
        items={[{ id: 'trash', label: 'Trash' }]}
        onAction={() => {
          remove(menu)
          setMenu('')
        }}
      />
    </>
  )
}

/**
 * Opens from a key in the text, without a trigger, and can close by Escape, by Enter in the field
 * or by the button.
 */
function Question() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <textarea aria-label="Text" onKeyDown={(event) => event.key === 'F2' && setOpen(true)} />
      <Dialog
        open={open}
        onOpenChange={setOpen}
        title="Name"
        footer={<Button onClick={() => setOpen(false)}>OK</Button>}
      >
        <input onKeyDown={(event) => event.key === 'Enter' && setOpen(false)} />
      </Dialog>
    </>
  )
}

const press = (name: string) => async () => userEvent.click(await screen.findByText(name))
const key = (text: string) => () => userEvent.keyboard(text)
const pressRight = async () => userEvent.pointer({ target: screen.getByText('Share'), keys: '[MouseRight]' })

// A click keeps the text field as the target, because `pointerdown` remembers it before the focus
// moves. With Tab and Enter, the second key is pressed on "Share", which clears the remembered
// field, so "Share" is expected. In the last case the text lies outside the dialog that stays open
// and is passed over.
it.each([
  ['a button', [press('Share')], 'Text'],
  ['a menu', [press('More'), press('History')], 'Text'],
  ['a menu at the pointer', [pressRight, press('Move')], 'Text'],
  ['a button, by keyboard', [key('{Tab}{Enter}')], 'Share'],
  ['a dialog that stays open', [press('Share'), press('Stop sharing')], 'Stop sharing'],
])('restores the focus after a dialog that was opened by %s', async (_, steps, expected) => {
  render(<Page />)
  await userEvent.click(screen.getByRole('textbox'))
  for (const step of steps) await step()
  // Escape must not be pressed before the dialog has the focus.
  await waitFor(() => expect(document.activeElement?.closest('[role=dialog]')).not.toBeNull())
  await key('{Escape}')()
  const origin = expected === 'Text' ? screen.getByLabelText(expected) : screen.getByText(expected)
  await waitFor(() => expect(document.activeElement).toBe(origin))
})

it.each([
  ['set', 'Write', 'textarea'],
  ['released', 'New note', 'body'],
])('leaves the focus as a menu item has %s it', async (_, item, expected) => {
  render(<Page />)
  // Opening the menu by keyboard from the button leaves no remembered text field that could take
  // the focus instead.
  screen.getByText('More').focus()
  await key('{Enter}')()
  await press(item)()
  await waitFor(() => expect(screen.queryByText(item)).toBeNull())
  // Gives a late restoration time to happen; otherwise the check could pass just before the focus
  // moves.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(document.activeElement).toBe(document.querySelector(expected))
})

it.each([
  ['Escape', '{Escape}'],
  ['Enter in a field', '{Enter}'],
  ['Enter on "OK"', '{Tab}{Enter}'],
])('lets the user write on right after %s, before any timer runs', async (_, keys) => {
  render(<Question />)
  await userEvent.type(screen.getByLabelText('Text'), 'words{F2}')
  await screen.findByRole('dialog')
  // With `delay: null`, no timer runs between the keys, so a focus restored by `setTimeout` would
  // lose letters. The exact value 'wordsnow' also shows that the closing Enter adds no line break
  // to the text.
  await userEvent.setup({ document, delay: null }).keyboard(`${keys}now`)
  expect(screen.getByLabelText('Text')).toHaveProperty('value', 'wordsnow')
})

it('restores the focus to the button of a closed panel, and to a button after its work', async () => {
  render(<Tools />)
  await key('{Tab}{Enter}')()
  ;(await screen.findByText('Templates')).focus()
  await key('{Enter}')()
  await screen.findByRole('dialog')
  await key('{Escape}')()
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('Tools')))

  // Blurring also ends the busy state through `onBlur`, so the button is enabled again and should
  // get its focus back.
  const save = screen.getByText('Save')
  save.focus()
  await key('{Enter}')()
  // Browsers remove the focus from disabled elements.
  save.blur()
  await waitFor(() => expect(document.activeElement).toBe(save))
})

it('moves the focus to the next row after a deletion, or to the last one', async () => {
  render(<Rows />)
  // Expects the `li` itself, not its button, since the next key press could otherwise delete
  // another row.
  const expectRow = (name: string) =>
    waitFor(() => expect(document.activeElement).toBe(screen.getByText(`Delete ${name}`).closest('li')))
  await userEvent.click(screen.getByLabelText('Archive One'))
  await expectRow('Two')
  await press('Delete Two')()
  await expectRow('Three')
  await userEvent.pointer({ target: screen.getByText('Delete Three'), keys: '[MouseRight]' })
  await press('Trash')()
  await expectRow('Four')
})

it('returns to the open dialog, not to the text behind it, if a disabled button has lost the focus', async () => {
  render(<Page />)
  // Typing makes the textarea the last text field, the wrong candidate that `captureFocus` has to
  // reject here.
  await userEvent.type(screen.getByRole('textbox'), 's')
  await userEvent.click(screen.getByRole('button', { name: 'Share' }))
  const dialog = await screen.findByRole('dialog')
  ;(document.activeElement as HTMLElement).blur()
  expect(captureFocus()).toBe(dialog)
})
