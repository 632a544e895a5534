const pattern = /<(\/?)([a-z][\w-]*)((?:\s+[^\s=<>"'/]+(?:="[^"]*")?)*)\s*(\/?)>/gi
const empty = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** Whether a copied text is well-formed HTML. Plain text with a single "<p>" or "<ann@example.com>" isn't. */
export function isMarkup(text: string): boolean {
  const open: string[] = []
  let count = 0
  let isWhole = true
  const rest = withoutComments(text).replace(pattern, (_, end: string, name: string, __, isClosed: string) => {
    count += 1
    if (end) isWhole &&= open.pop() === name.toLowerCase()
    else if (!isClosed && !empty.test(name)) open.push(name.toLowerCase())
    return ''
  })
  return isWhole && count > 0 && open.length === 0 && !rest.includes('<')
}

/** A loop, since a regular expression would take quadratic time for comments without an end. */
function withoutComments(text: string): string {
  let rest = ''
  let at = 0
  for (;;) {
    const from = text.indexOf('<!--', at)
    const to = from === -1 ? -1 : text.indexOf('-->', from)
    if (to === -1) return rest + text.slice(at)
    rest += text.slice(at, from)
    at = to + 3
  }
}
