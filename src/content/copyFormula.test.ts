import { expect, it } from 'vitest'
import { installFormulaCopyHandler } from './copyFormula'

it('copies a single formula as LaTeX, but does not change the copy of a longer selection', () => {
  installFormulaCopyHandler()
  document.body.innerHTML =
    '<p>So <span class="math-view-inline" data-latex="\\frac{500}{3}"><i>3</i><i>500</i></span> is</p>'
  function copied(select: (range: Range) => void): Record<string, string> {
    const range = document.createRange()
    select(range)
    getSelection()?.removeAllRanges()
    getSelection()?.addRange(range)
    const data = new Map<string, string>()
    const clipboardData = { setData: (type: string, text: string) => void data.set(type, text) }
    document.body.dispatchEvent(Object.assign(new Event('copy', { bubbles: true }), { clipboardData }))
    return Object.fromEntries(data)
  }
  const [line, part] = ['p', 'i'].map((tag) => document.querySelector(tag) as Element) as [Element, Element]
  const whole = {
    'text/plain': '$\\frac{500}{3}$',
    'text/html': expect.stringContaining('data-latex="\\frac{500}{3}"'),
  }
  expect(copied((range) => range.selectNodeContents(part))).toEqual(whole)
  expect(copied((range) => range.selectNode(part.parentElement as Element))).toEqual(whole)
  expect(copied((range) => range.selectNodeContents(line))).toEqual({})
})
