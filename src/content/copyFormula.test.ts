/*
 * Selects parts of a small list, dispatches a copy event for each selection and compares what the
 * installed handler writes to the clipboard, by data type.
 */
import { expect, it } from 'vitest'
import { installFormulaCopyHandler } from './copyFormula'

it('copies formulas as LaTeX, alone and within a text', () => {
  installFormulaCopyHandler()
  // The visible digits read 3, then 500, so the expected fraction can only come from `data-latex`.
  document.body.innerHTML =
    '<ul><li>So <span class="math-view-inline" data-latex="\\frac{500}{3}"><i>3</i><i>500</i></span> is</li><li>a <mark>part</mark></li><li>other</li></ul>'
  function copied(select: (range: Range) => void): Record<string, string> {
    const range = document.createRange()
    select(range)
    getSelection()?.removeAllRanges()
    getSelection()?.addRange(range)
    const data = new Map<string, string>()
    const clipboardData = { setData: (type: string, text: string) => void data.set(type, text) }
    // The handler listens on the document, so the event has to bubble; without `clipboardData` it
    // would return early.
    document.body.dispatchEvent(Object.assign(new Event('copy', { bubbles: true }), { clipboardData }))
    return Object.fromEntries(data)
  }
  const [list, line, other, part] = ['ul', 'li', 'li:last-child', 'i'].map(
    (tag) => document.querySelector(tag) as Element,
  ) as [Element, Element, Element, Element]
  const formula = '<span data-math-inline="true" data-latex="\\frac{500}{3}">$\\frac{500}{3}$</span>'
  const whole = { 'text/plain': '$\\frac{500}{3}$', 'text/html': formula }
  expect(copied((range) => range.selectNodeContents(part))).toEqual(whole)
  expect(copied((range) => range.selectNode(part.parentElement as Element))).toEqual(whole)
  expect(copied((range) => range.selectNodeContents(line))).toEqual({
    'text/plain': 'So $\\frac{500}{3}$ is',
    'text/html': `So ${formula} is`,
  })
  // The common ancestor `ul` is wrapped around the copied items again. An `li` isn't, so the line
  // above came without one.
  expect(copied((range) => range.selectNodeContents(list))['text/html']).toBe(
    `<ul><li>So ${formula} is</li><li>a <mark><font style="background-color: rgb(254, 240, 138);">part</font></mark></li><li>other</li></ul>`,
  )
  // With neither formula nor `mark`, the handler sets no data and leaves copying to the browser.
  expect(copied((range) => range.selectNodeContents(other))).toEqual({})
})
