/**
 * Word copies lists as paragraphs that merely look like items: the bullet or number is text, the level a style of its
 * own. Here they become lists, whose items have the numbers that they had there: after a remark the steps go on.
 */
export function buildWordLists(root: Element): void {
  /** The list being filled, and those it stands in, outermost first. */
  let lists: { element: Element; level: number }[] = []
  for (const paragraph of root.querySelectorAll('p[style*="mso-list"]')) {
    const level = Number(/mso-list:[^;]*\blevel(\d)/i.exec(paragraph.getAttribute('style') ?? '')?.[1])
    if (!level) continue
    const marker = paragraph.querySelector('[style*="mso-list"]')
    const label = marker?.textContent ?? ''
    const kind = /^\W*[\da-z]+[.)]/i.test(label) ? 'ol' : 'ul'
    const numbers = kind === 'ol' ? readNumbers(label) : []
    marker?.remove()
    if (paragraph.previousElementSibling !== lists[0]?.element) lists = []
    lists = lists.filter((list) => list.level < level || (list.level === level && goesOn(list.element, kind, numbers)))
    if (lists.at(-1)?.level !== level) {
      const element = root.ownerDocument.createElement(kind)
      const [number = 1] = numbers
      if (number !== 1) element.setAttribute('start', String(number))
      const around = lists.at(-1)?.element.lastElementChild
      if (around) around.append(element)
      else paragraph.before(element)
      lists.push({ element, level })
    }
    const item = root.ownerDocument.createElement('li')
    lists.at(-1)?.element.append(item)
    paragraph.removeAttribute('style')
    item.append(paragraph)
  }
}

function goesOn(list: Element, kind: string, numbers: readonly number[]): boolean {
  const next = Number(list.getAttribute('start') ?? 1) + list.childElementCount
  return list.localName === kind && (numbers.length === 0 || numbers.includes(next))
}

/** What "5.", "1.5." and "e)" may mean, the likeliest first: "i" is one or nine. */
function readNumbers(label: string): number[] {
  const sign = /(\d+|[a-z]+)\W*$/i.exec(label)?.[1]?.toLowerCase() ?? ''
  if (/^\d/.test(sign)) return [Number(sign)]
  const letter = sign.length === 1 ? [sign.charCodeAt(0) - 96] : []
  return /^[ivx]+$/.test(sign) ? [readRoman(sign), ...letter] : letter
}

function readRoman(sign: string): number {
  const values = [...sign].map((letter) => ({ i: 1, v: 5, x: 10 })[letter] ?? 0)
  return values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
}
