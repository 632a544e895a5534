import { fireEvent } from '@testing-library/react'
import { beforeAll, expect, it, vi } from 'vitest'
import { ignoreSecondClicks } from './ignoreSecondClicks'

beforeAll(ignoreSecondClicks)

/** Presses what is there at the first and at the second click of a double click. Returns whether both were heard. */
function doubleClick(html: string, first: string, second: string): boolean {
  document.body.innerHTML = `<div>${html}</div>`
  const heard = vi.fn()
  for (const [index, selector] of [first, second].entries()) {
    const target = document.querySelector(selector) as Element
    target.addEventListener('click', heard, { once: true })
    fireEvent.pointerDown(target)
    fireEvent.pointerUp(target)
    for (const type of ['mouseDown', 'mouseUp', 'click'] as const) fireEvent[type](target, { detail: index + 1 })
  }
  return heard.mock.calls.length === 2
}

it.each([
  ['the same button', '<button><i></i></button>', 'button', 'i', true],
  ['what the first click has opened', '<button></button><div role="dialog"><p></p></div>', 'button', 'p', false],
  ['the text that has moved there', '<button></button><p></p>', 'button', 'p', false],
  ['the next row', '<ul><li><button id="a"></button></li><li><button id="b"></button></li></ul>', '#a', '#b', false],
  ['the next tab', '<p data-note-tab="a"><button></button></p><p data-note-tab="b"><i></i></p>', 'button', 'i', true],
  ['a word of a text', '<div contenteditable="true"><a href="/">a</a> <b>b</b></div>', 'b', 'a', true],
  ['a button that sends a form', '<form><button type="submit"></button></form>', 'button', 'button', false],
])('hears the second click on %s only if it is meant', (_, html, first, second, isHeard) => {
  expect(doubleClick(html, first, second)).toBe(isHeard)
})

it('leaves the focus in the field that the first click has opened', () => {
  document.body.innerHTML = '<button></button><input />'
  const button = document.querySelector('button') as HTMLElement
  fireEvent.mouseDown(button, { detail: 1 })
  expect(fireEvent.mouseDown(button, { detail: 2 })).toBe(false)
})
