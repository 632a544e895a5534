import type { Mark, Node } from '@tiptap/pm/model'
import type { Transform } from '@tiptap/pm/transform'
import { isAutoTitleRel, parseNoteLink } from '@/content/noteLink'
import { visitNodesBetween } from '../visitNodesBetween'
import { recordStoredNodes } from './storedForm'

/** A link to a note or block whose text is the current title of its target. */
export interface AutoTitleLinkRange {
  from: number
  to: number
  href: string
  text: string
  /** The text nodes of the link: several if, for example, only a part is bold. */
  parts: readonly Node[]
}

const findAutoTitleMark = ({ marks }: Node): Mark | undefined =>
  marks.find(
    ({ type, attrs }) => type.name === 'link' && isAutoTitleRel(attrs.rel) && parseNoteLink(String(attrs.href)),
  )

export function findAutoTitleLinks(document: Node, from = 0, to = document.content.size): AutoTitleLinkRange[] {
  const links: AutoTitleLinkRange[] = []
  visitNodesBetween(document, from, to, (block, start) => {
    if (!block.isTextblock) return true
    block.forEach((node, offset) => {
      const href = node.isText ? findAutoTitleMark(node)?.attrs.href : undefined
      if (href === undefined) return
      const [pos, last] = [start + 1 + offset, links.at(-1)]
      const continuesLast = last?.to === pos && last.href === href
      if (!continuesLast) links.push({ from: pos, to: pos + node.nodeSize, href, text: node.text ?? '', parts: [node] })
      else Object.assign(last, { to: pos + node.nodeSize, text: last.text + node.text, parts: [...last.parts, node] })
    })
    return false
  })
  return links
}

/** Replaces the text of each link with the known title of its target. The stored text doesn't change. */
export function applyTitles(change: Transform, titles: ReadonlyMap<string, string>): void {
  if (titles.size === 0) return
  const links = findAutoTitleLinks(change.doc).filter(({ href, text }) => (titles.get(href) ?? text) !== text)
  for (const { from, to, href, parts } of links.reverse()) {
    const first = parts[0] as Node
    const marks = first.marks.filter((mark) => parts.every((part) => mark.isInSet(part.marks)))
    const title = first.type.schema.text(titles.get(href) as string, marks)
    change.replaceWith(from, to, recordStoredNodes(title, parts))
  }
}
