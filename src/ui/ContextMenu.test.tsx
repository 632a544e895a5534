/*
 * Checks the placement functions with plain numbers, then drives a rendered menu by mouse,
 * keyboard and touch. The second part is about order and focus: when an item acts, and which
 * element has the focus at that moment.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { ContextMenu, type ContextMenuItem } from './ContextMenu'
import { placeFlyout, placeMenu, placeTooltip, type Side } from './menuPlacement'

// Unmounting also removes the listeners that the menu has put on `window`, which would otherwise
// react in the next test.
afterEach(cleanup)

const view = { width: 1000, height: 600 }

describe('placement', () => {
  // A margin of 8 stays free. In the corner, x is 1000 - 192 - 8 = 800 and y is 600 - 300 - 8 =
  // 292. For the tall menu, 600 - 700 - 8 is negative, so the top margin wins.
  it.each([
    ['where it was asked for', { x: 300, y: 200 }, { width: 192, height: 300 }, { x: 300, y: 200 }],
    ['within the bottom right corner', { x: 990, y: 590 }, { width: 192, height: 300 }, { x: 800, y: 292 }],
    ['away from the top left edge', { x: -5, y: 2 }, { width: 192, height: 300 }, { x: 8, y: 8 }],
    ['at the top when too tall', { x: 300, y: 200 }, { width: 192, height: 700 }, { x: 300, y: 8 }],
  ])('puts the menu %s', (_, requested, menu, expected) => {
    expect(placeMenu(requested, menu, view)).toEqual(expected)
  })

  // The gap to the entry is 4: 492 + 4 = 496 on the right, 700 - 160 - 4 = 536 on the left. With
  // 100 free on both sides, the right one is kept although the flyout does not fit there.
  it.each([
    ['right', { left: 300, right: 492, top: 100 }, { width: 160, height: 100 }, { x: 496, y: 100 }],
    [
      'left if there is no space on the right',
      { left: 700, right: 892, top: 100 },
      { width: 160, height: 100 },
      { x: 536, y: 100 },
    ],
    [
      'right if both sides have the same space',
      { left: 100, right: 900, top: 100 },
      { width: 160, height: 100 },
      { x: 904, y: 100 },
    ],
    [
      'higher at the bottom of the window',
      { left: 300, right: 492, top: 550 },
      { width: 160, height: 100 },
      { x: 496, y: 492 },
    ],
  ])('opens the flyout %s', (_, entry, flyout, expected) => {
    expect(placeFlyout(entry, flyout, view)).toEqual(expected)
  })

  // Centered on an anchor of 20 by 20 at a distance of 6: x is 310 - 40 = 270, y is 120 + 6 = 126.
  // Above, y is 575 - 6 - 20 = 549.
  it.each<[string, Side, number, number, object]>([
    ['below', 'bottom', 300, 100, { x: 270, y: 126 }],
    ['above if there is no space below', 'bottom', 300, 575, { x: 270, y: 549 }],
    ['beside', 'right', 10, 100, { x: 36, y: 100 }],
    ['within the window', 'bottom', 980, 100, { x: 912, y: 126 }],
  ])('puts the tooltip %s', (_, side, left, top, expected) => {
    const anchor = { left, right: left + 20, top, bottom: top + 20 }
    expect(placeTooltip(anchor, side, { width: 80, height: 20 }, view)).toEqual(expected)
  })
})

/**
 * The keyboard test needs the item with the submenu to be last, where the first ArrowUp leads.
 */
const items: ContextMenuItem[] = [
  { id: 'open', label: 'Open' },
  { id: 'move', label: 'Move', disabled: true },
  { id: 'line', label: '', separator: true },
  { id: 'export', label: 'Export', children: [{ id: 'pdf', label: 'PDF' }] },
]

/**
 * `open` stays set whatever is selected, so one test can select several items in turn.
 */
function renderMenu() {
  const onAction = vi.fn()
  render(
    <>
      <input aria-label="editor" />
      <ContextMenu open x={10} y={10} items={items} onAction={onAction} header="Note" />
    </>,
  )
  return onAction
}

describe('selecting an item', () => {
  it('selects on mouse down without moving the focus; disabled items do nothing', async () => {
    const onAction = renderMenu()
    screen.getByRole('textbox').focus()
    // The button is pressed but not released, so no click follows.
    await userEvent.pointer({ keys: '[MouseLeft>]', target: screen.getByText('Move') })
    expect(onAction).not.toHaveBeenCalled()
    await userEvent.pointer({ keys: '[MouseLeft>]', target: screen.getByText('Open') })
    expect(onAction).toHaveBeenCalledExactlyOnceWith('open')
    expect(document.activeElement).toBe(screen.getByRole('textbox'))
    await userEvent.click(screen.getByText('Export'))
    await userEvent.click(screen.getByText('PDF'))
    // A full click sends mouse down and click, yet 'pdf' is reported once.
    expect(onAction.mock.calls).toEqual([['open'], ['pdf']])
  })

  it('can be used by keyboard, and restores the focus before the action', async () => {
    const onAction = renderMenu()
    screen.getByRole('textbox').focus()
    await userEvent.keyboard('{ArrowUp}{ArrowRight}')
    // The menu focuses the first item of the submenu in an animation frame. This callback is
    // requested later, so it runs after that.
    await act(() => new Promise((resolve) => requestAnimationFrame(resolve)))
    expect(document.activeElement?.textContent).toBe('PDF')
    // Checked inside the callback, to see the focus at the moment of the action.
    onAction.mockImplementation(() => expect(document.activeElement).toBe(screen.getByRole('textbox')))
    await userEvent.keyboard('{Enter}')
    expect(onAction).toHaveBeenCalledExactlyOnceWith('pdf')
  })

  it('ignores the end of the touch that opened it, but not the next touch', () => {
    renderMenu()
    // Preventing the default of touchend suppresses the click.
    expect(fireEvent.touchEnd(screen.getByRole('textbox'))).toBe(false)
    // The first `touchend` has already removed the listeners, so this touch is left alone.
    fireEvent.touchStart(screen.getByText('Open'))
    expect(fireEvent.touchEnd(screen.getByText('Open'))).toBe(true)
  })
})
