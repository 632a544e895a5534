/* Reads rendered formulas without a source. Nodes have their MathML names, but are in drawing order. */

const glyphSelector = '[class*="mjx-c"], [data-c]'
/** Italic letters, which MathML uses by default for variables. */
const italicLetters = /[\u{1d434}-\u{1d467}\u{1d6e2}-\u{1d71b}\u210e]/gu

/** Returns presentation MathML, or null if there is no rendered formula. */
export function mathJaxToMathMl(formula: Element): Element | null {
  const rendered = formula.querySelector('mjx-math, [data-mml-node="math"]')
  return rendered && toMathMl(rendered)
}

function toMathMl(part: Element): Element {
  // `nameOf` returns lower case, so this also catches names written as `TeXAtom`. The name must
  // not be empty, because `createElement` would throw; both callers pass only named nodes.
  const name = nameOf(part).replace('texatom', 'mrow')
  const element = part.ownerDocument.createElement(name)
  // A token may consist of several glyphs, one per child, so the glyphs of s, i and n are joined
  // to `sin`. Other nodes recurse through their children instead.
  if (/^(?:m[ions]|mtext)$/.test(name)) element.textContent = [...part.children].map(textOf).join('')
  else element.append(...childrenInMathMlOrder(part, name))
  return element
}

/**
 * SVG nodes carry the name in an attribute, HTML nodes in their tag: `mjx-mfrac` gives `mfrac`.
 * Layout containers such as `mjx-box` give an empty string, which `nearestNodes` takes as the sign
 * to look inside them.
 */
const nameOf = (part: Element) =>
  (part.getAttribute('data-mml-node') ?? /^mjx-(m[a-z]+|texatom)$/.exec(part.localName)?.[1] ?? '').toLowerCase()

function textOf(part: Element): string {
  const glyph = part.matches(glyphSelector) ? part : part.querySelector(glyphSelector)
  // The hexadecimal code point is in `data-c` or in the class: `mjx-c1D465` gives 1D465, an italic
  // x, which the last line turns into a plain `x`. Without a code, the text of the node is used.
  const code = glyph?.getAttribute('data-c') ?? /mjx-c([\dA-F]+)/.exec(glyph?.className ?? '')?.[1]
  const character = code ? String.fromCodePoint(Number.parseInt(code, 16)) : (part.textContent ?? '')
  // Only italic letters are normalized. Applied to the whole text, NFKC would also turn ℝ into R
  // and lose its meaning.
  return character.replace(italicLetters, (letter) => letter.normalize('NFKC'))
}

function childrenInMathMlOrder(part: Element, name: string): Element[] {
  const [first, second] = part.children
  /** Wraps the nodes inside a container in one row. */
  function rowOf(container: Element | null | undefined): Element {
    const row = part.ownerDocument.createElement('mrow')
    if (container) row.append(...nearestNodes(container))
    return row
  }
  // Only the HTML form has this box, which leaves out the root sign beside it. In SVG it is null
  // and the first group holds the radicand.
  const radicand = part.querySelector(':scope > mjx-sqrt > mjx-box')
  if (name === 'msqrt') return [rowOf(radicand ?? first)]
  // MathML expects the radicand before the degree. HTML draws the degree first, SVG draws it
  // second.
  if (name === 'mroot') return radicand ? [rowOf(radicand), rowOf(first)] : [rowOf(first), rowOf(second)]
  if (first?.matches('mjx-over')) {
    // HTML draws the upper limit first. With a lower limit too, the base and that limit are the
    // two rows of the inner `mjx-munder`; otherwise the second child is the base.
    const baseAndUnder = part.querySelector(':scope > mjx-box > mjx-munder')?.children
    return baseAndUnder ? [rowOf(baseAndUnder[0]), rowOf(baseAndUnder[1]), rowOf(first)] : [rowOf(second), rowOf(first)]
  }
  // Fraction bars and spacers have neither a name nor children, so they vanish here.
  const parts = [...part.children].flatMap(nearestNodes)
  if (!/^m(?:subsup|underover)$/.test(name)) return parts
  // MathML wants the lower script before the upper one. HTML stacks the upper one first; in SVG
  // the larger offset is higher, so 363 before -247 means that the two must be swapped.
  const isUpperFirst = part.querySelector(':scope > mjx-script') || offsetYOf(second) > offsetYOf(part.children[2])
  return isUpperFirst ? [...parts.slice(0, 1), ...parts.slice(1).reverse()] : parts
}

const offsetYOf = (shape?: Element) => Number(/,(-?[\d.]+)\)/.exec(shape?.getAttribute('transform') ?? '')?.[1] ?? 0)

/** Returns the nearest MathML nodes, skipping layout containers. */
const nearestNodes = (container: Element): Element[] =>
  nameOf(container) ? [toMathMl(container)] : [...container.children].flatMap(nearestNodes)
