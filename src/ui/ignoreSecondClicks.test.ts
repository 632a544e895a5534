/*
 * Plays presses in jsdom and checks whether they reach their target and may move the focus. The
 * listeners on the window remember the last press between cases, so each series needs a place of
 * its own. The table covers second presses at the same place, the last test single presses on
 * moved rows.
 */
import { fireEvent } from '@testing-library/react'
import { beforeAll, expect, it, vi } from 'vitest'
import { ignorePressesOnMovingRows, ignoreSecondClicks } from './ignoreSecondClicks'

beforeAll(ignoreSecondClicks)

/**
 * Steps of 100 px exceed the 25 px allowed for touch, so the first press of a case never counts as
 * the second of the previous one.
 */
let place = 0

/** Presses `#a`, then `#b` in its place, if there is one. Tells what the second press may do. */
function pressTwice(html: string, pointerType: string) {
  document.body.innerHTML = `<div>${html}</div>`
  const heard = vi.fn()
  let mayFocus = true
  place += 100
  // Matches come in document order and `#b` follows `#a` or lies inside it, so the last one is
  // `#b` if it exists.
  for (const [index, selector] of ['#a', '#b, #a'].entries()) {
    const target = [...document.querySelectorAll(selector)].at(-1) as Element
    if (index === 1) target.addEventListener('click', heard)
    // Acts as the field that the first click has opened: the button may still be clicked, but must
    // not take the focus.
    if (index === 1) document.querySelector('textarea')?.focus()
    mayFocus = fireEvent.pointerDown(target, { pointerType, clientX: place })
    fireEvent.pointerUp(target)
    // `fireEvent` returns false after `preventDefault`. The call stands before `&&`, or a
    // cancelled pointerdown would skip the mousedown.
    mayFocus = fireEvent.mouseDown(target) && mayFocus
    for (const type of ['mouseUp', 'click'] as const) fireEvent[type](target, { detail: index + 1 })
  }
  return { isHeard: heard.mock.calls.length === 1, mayFocus }
}

it.each([
  ['a button', 'itself', '<button id="a"></button>', true, true],
  ['a button', 'its new icon', '<button id="a"><i id="b"></i></button>', true, true],
  ['a button that opens a field', 'itself', '<button id="a"></button><textarea></textarea>', true, false],
  ['a button', 'a dialog', '<button id="a"></button><div role="dialog"><p id="b"></p></div>', false, false],
  ['a button', 'text that has moved', '<button id="a"></button><p id="b"></p>', false, false],
  ['a button', 'a disabled one', '<button id="a"></button><button disabled id="b"></button>', false, false],
  ['a row', 'a toolbar', '<p role="option" id="a"></p><button id="b"></button>', false, false],
  ['a tab', 'the next tab', '<p data-note-tab="a" id="a"></p><p data-note-tab="b" id="b"></p>', true, true],
  ['a word', 'a link', '<p contenteditable="true"><b id="a"></b><a href="/" id="b"></a></p>', true, true],
  ['a label', 'its box', '<label id="a"><input type="checkbox" id="b" /></label>', true, true],
  ['a button with a menu', 'itself', '<button aria-haspopup="menu" id="a"></button>', false, false],
  ['a button with a panel', 'itself', '<button aria-expanded="false" id="a"></button>', false, false],
  ['a field with suggestions', 'itself', '<input aria-expanded="false" id="a" />', true, true],
  ['"Delete row"', 'itself', '<button data-danger="true" id="a"></button>', false, false],
  ['"Send"', 'itself', '<button type="submit" id="a"></button>', false, false],
])('after a press on %s, another one on %s counts only if it is meant', (_, __, html, isHeard, mayFocus) => {
  for (const pointerType of ['mouse', 'touch']) expect(pressTwice(html, pointerType)).toEqual({ isHeard, mayFocus })
})

it('a press on a row that has just moved by itself does nothing', () => {
  document.body.innerHTML = '<li id="row"><button id="tick"></button></li><li><button id="other"></button></li>'
  const heard: string[] = []
  document.body.onclick = ({ target }) => heard.push((target as Element).id)
  const press = (id: string) => {
    const target = document.getElementById(id) as Element
    place += 100
    fireEvent.pointerDown(target, { clientX: place })
    fireEvent.pointerUp(target)
    for (const type of ['mouseDown', 'mouseUp', 'click'] as const) fireEvent[type](target, { detail: 1 })
  }
  press('tick')
  // In jsdom, the times of events have another origin.
  vi.spyOn(performance, 'now').mockReturnValue(new Event('move').timeStamp)
  ignorePressesOnMovingRows()
  press('tick')
  // jsdom has no layout and reports 0 for every top, which is what was recorded. Now this row
  // reports 50, so its press is dropped, while the other row is still at 0.
  const row = document.getElementById('row') as Element
  vi.spyOn(row, 'getBoundingClientRect').mockReturnValue({ top: 50 } as DOMRect)
  press('tick')
  press('other')
  expect(heard).toEqual(['tick', 'tick', 'other'])
})
