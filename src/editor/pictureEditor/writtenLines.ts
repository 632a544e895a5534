const looks = [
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

/**
 * The text of a field, split where it wraps. A textarea doesn't expose its line breaks, so a copy in a `div` is
 * measured.
 */
export function linesAsShown(field: HTMLTextAreaElement): string[] {
  const copy = document.createElement('div')
  const style = getComputedStyle(field)
  for (const look of looks) copy.style.setProperty(kebab(look), style.getPropertyValue(kebab(look)))
  Object.assign(copy.style, { position: 'fixed', visibility: 'hidden', whiteSpace: 'pre-wrap', height: 'auto' })
  copy.textContent = field.value
  document.body.append(copy)
  const range = document.createRange()
  function topOf(node: Node, at: number): number {
    range.setStart(node, at)
    range.setEnd(node, at + 1)
    return range.getBoundingClientRect().top
  }
  const text = copy.firstChild
  const lines = field.value.split('\n')
  let start = 0
  const shown = lines.flatMap((line) => {
    const parts: string[] = []
    let from = 0
    for (let at = 1; text && at < line.length; at += 1) {
      // White space at the end of a line doesn't wrap.
      if (/\s/.test(line.charAt(at)) || topOf(text, start + at) <= topOf(text, start + from) + 1) continue
      parts.push(line.slice(from, at).trimEnd())
      from = at
    }
    start += line.length + 1
    return [...parts, line.slice(from).trimEnd()]
  })
  copy.remove()
  return shown
}

const kebab = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
