const tagPattern = /<(\/?)([a-z][\w-]*)((?:\s+[^\s=<>"'/]+(?:="[^"]*")?)*)\s*(\/?)>/gi
const voidElementPattern = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** Whether a copied text is well-formed HTML. Plain text with a single "<p>" or "<ann@example.com>" isn't. */
export function isMarkup(text: string): boolean {
  const openTags: string[] = []
  let count = 0
  let isBalanced = true
  const rest = removeComments(text).replace(
    tagPattern,
    (_, closingSlash: string, name: string, __, selfClosingSlash: string) => {
      count += 1
      if (closingSlash) isBalanced &&= openTags.pop() === name.toLowerCase()
      else if (!selfClosingSlash && !voidElementPattern.test(name)) openTags.push(name.toLowerCase())
      return ''
    },
  )
  return isBalanced && count > 0 && openTags.length === 0 && !rest.includes('<')
}

/** A loop, since a regular expression would take quadratic time for comments without an end. */
function removeComments(text: string): string {
  let result = ''
  let position = 0
  for (;;) {
    const from = text.indexOf('<!--', position)
    const to = from === -1 ? -1 : text.indexOf('-->', from)
    if (to === -1) return result + text.slice(position)
    result += text.slice(position, from)
    position = to + 3
  }
}
