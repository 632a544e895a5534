/*
 * Formulas of which a page has only the drawing, in elements or in shapes. Each part of it says what it is, and each sign
 * which character it shows; but they stand in the order in which they are drawn.
 */

const signs = '[class*="mjx-c"], [data-c]'
/** Letters of formulas are slanted by themselves. */
const slanted = /[\u{1d434}-\u{1d467}\u{1d6e2}-\u{1d71b}\u210e]/gu

/** As presentation MathML; null when nothing is drawn here. */
export function mathJaxToMathMl(formula: Element): Element | null {
  const drawing = formula.querySelector('mjx-math, [data-mml-node="math"]')
  return drawing && asMathMl(drawing)
}

function asMathMl(part: Element): Element {
  const name = nameOf(part).replace('texatom', 'mrow')
  const element = part.ownerDocument.createElement(name)
  if (/^(?:m[ions]|mtext)$/.test(name)) element.textContent = [...part.children].map(textOf).join('')
  else element.append(...inOrder(part, name))
  return element
}

const nameOf = (part: Element) =>
  (part.getAttribute('data-mml-node') ?? /^mjx-(m[a-z]+|texatom)$/.exec(part.localName)?.[1] ?? '').toLowerCase()

function textOf(part: Element): string {
  const sign = part.matches(signs) ? part : part.querySelector(signs)
  const code = sign?.getAttribute('data-c') ?? /mjx-c([\dA-F]+)/.exec(sign?.className ?? '')?.[1]
  const character = code ? String.fromCodePoint(Number.parseInt(code, 16)) : (part.textContent ?? '')
  return character.replace(slanted, (letter) => letter.normalize('NFKC'))
}

function inOrder(part: Element, name: string): Element[] {
  const [first, second] = part.children
  /** What lies in one place, which may be several parts. */
  function at(place: Element | null | undefined): Element {
    const row = part.ownerDocument.createElement('mrow')
    if (place) row.append(...nearest(place))
    return row
  }
  const root = part.querySelector(':scope > mjx-sqrt > mjx-box')
  if (name === 'msqrt') return [at(root ?? first)]
  if (name === 'mroot') return root ? [at(root), at(first)] : [at(first), at(second)]
  if (first?.matches('mjx-over')) {
    const rows = part.querySelector(':scope > mjx-box > mjx-munder')?.children
    return rows ? [at(rows[0]), at(rows[1]), at(first)] : [at(second), at(first)]
  }
  const parts = [...part.children].flatMap(nearest)
  if (!/^m(?:subsup|underover)$/.test(name)) return parts
  const isUpperFirst = part.querySelector(':scope > mjx-script') || heightOf(second) > heightOf(part.children[2])
  return isUpperFirst ? [...parts.slice(0, 1), ...parts.slice(1).reverse()] : parts
}

const heightOf = (shape?: Element) => Number(/,(-?[\d.]+)\)/.exec(shape?.getAttribute('transform') ?? '')?.[1] ?? 0)

/** The nearest parts, through whatever only holds them in their places. */
const nearest = (place: Element): Element[] =>
  nameOf(place) ? [asMathMl(place)] : [...place.children].flatMap(nearest)
