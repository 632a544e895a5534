const lineSelector = 'div, p, li, [style*="display: block"], [style*="display:block"]'

/** Joins lines of code that are separate block elements, as on some web pages: they would become paragraphs. */
export function joinCodeLines(body: Element): void {
  for (const block of body.querySelectorAll('pre')) if (block.querySelector(lineSelector)) joinLines(block)
}

function joinLines(block: Element): void {
  const code = block.querySelector('code') ?? block.ownerDocument.createElement('code')
  const text = textOfLines([block])
  code.removeAttribute('style')
  code.textContent = text
  block.replaceChildren(code)
}

const isLine = (node: Node | null) => node?.nodeType === 1 && (node as Element).matches(lineSelector)

/** Text of these nodes, with each block element on its own line. */
export function textOfLines(nodes: readonly Node[]): string {
  let text = ''
  const endLine = () => {
    if (text && !text.endsWith('\n')) text += '\n'
  }
  function read(node: Node): void {
    const isBlock = isLine(node)
    if (isBlock) endLine()
    if (node.nodeName === 'BR') text += '\n'
    else if (node.nodeValue === '\n' && (isLine(node.previousSibling) || isLine(node.nextSibling))) return
    else if (node.nodeType === 3) text += node.nodeValue ?? ''
    else node.childNodes.forEach(read)
    if (isBlock) endLine()
  }
  // Text between the top-level blocks is whitespace of the page source.
  for (const node of nodes) if (node.nodeType !== 3) read(node)
  return text.replace(/\u00a0/g, ' ').replace(/\n$/, '')
}
