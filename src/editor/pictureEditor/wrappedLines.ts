/**
 * Splits a textarea's text where the browser wraps it. `getWrappedLines` gives a hidden `div`
 * these styles, which affect how much fits on a line, fills it with the text and compares the tops
 * of its characters: a lower top starts a new part.
 */
const copiedStyles = [
  'width',
  'boxSizing',
  'font',
  'letterSpacing',
  'wordBreak',
  'overflowWrap',
  'textTransform',
  'tabSize',
  'paddingLeft',
  'paddingRight',
  'borderLeftWidth',
  'borderRightWidth',
  'borderStyle',
] as const

/** The field's text, split where it wraps. A textarea doesn't expose that, so a copy in a `div` is measured. */
export function getWrappedLines(field: HTMLTextAreaElement): string[] {
  const copy = document.createElement('div')
  const style = getComputedStyle(field)
  for (const name of copiedStyles) copy.style.setProperty(toKebabCase(name), style.getPropertyValue(toKebabCase(name)))
  Object.assign(copy.style, { position: 'fixed', visibility: 'hidden', whiteSpace: 'pre-wrap', height: 'auto' })
  copy.textContent = field.value
  document.body.append(copy)
  const range = document.createRange()
  function topOf(node: Node, offset: number): number {
    range.setStart(node, offset)
    range.setEnd(node, offset + 1)
    return range.getBoundingClientRect().top
  }
  // Null for an empty field, which then gives one empty line.
  const text = copy.firstChild
  const lines = field.value.split('\n')
  // Offset of the current line in the whole text, which is a single node. The 1 added per line
  // stands for its line break.
  let start = 0
  const wrapped = lines.flatMap((line) => {
    const parts: string[] = []
    let from = 0
    // If `ab cd` wraps before `c`, index 3 lies lower than index 0: `ab` is pushed and `cd`
    // remains for the end.
    for (let index = 1; text && index < line.length; index += 1) {
      // White space at the end of a line doesn't wrap.
      if (/\s/.test(line.charAt(index)) || topOf(text, start + index) <= topOf(text, start + from) + 1) continue
      parts.push(line.slice(from, index).trimEnd())
      from = index
    }
    start += line.length + 1
    return [...parts, line.slice(from).trimEnd()]
  })
  copy.remove()
  return wrapped
}

const toKebabCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
