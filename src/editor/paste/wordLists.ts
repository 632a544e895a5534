/**
 * Word copies lists as paragraphs that merely look like items: the bullet or number is text, the level a style of its
 * own. Here they become lists.
 */
export function buildWordLists(root: Element): void {
  /** The list being filled, and those it stands in, outermost first. */
  let lists: Element[] = []
  for (const paragraph of root.querySelectorAll('p[style*="mso-list"]')) {
    const level = Number(/mso-list:[^;]*\blevel(\d)/i.exec(paragraph.getAttribute('style') ?? '')?.[1])
    if (!level) continue
    const marker = paragraph.querySelector('[style*="mso-list"]')
    const kind = /^\W*[\da-z]+[.)]/i.test(marker?.textContent ?? '') ? 'ol' : 'ul'
    marker?.remove()
    if (paragraph.previousElementSibling !== lists[0]) lists = []
    lists = lists.slice(0, level)
    if (lists.length === level && lists.at(-1)?.localName !== kind) lists.pop()
    if (lists.length < level) {
      const list = root.ownerDocument.createElement(kind)
      const around = lists.at(-1)?.lastElementChild
      if (around) around.append(list)
      else paragraph.before(list)
      lists.push(list)
    }
    const item = root.ownerDocument.createElement('li')
    lists.at(-1)?.append(item)
    paragraph.removeAttribute('style')
    item.append(paragraph)
  }
}
