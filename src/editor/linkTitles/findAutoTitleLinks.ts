import type { Mark, Node } from '@tiptap/pm/model'
import type { Transform } from '@tiptap/pm/transform'
import { isAutoTitleRel, parseNoteLink } from '@/content/noteLink'
import { nodesNear } from '../nodesNear'
import { standIn } from './storedForm'

/** A link to a note or one of its blocks that reads as its target's title does. */
export interface AutoTitleLinkRange {
  from: number
  to: number
  href: string
  text: string
  /** More than one where only half of it is bold. */
  parts: readonly Node[]
}

const linkOf = ({ marks }: Node): Mark | undefined =>
  marks.find(
    ({ type, attrs }) => type.name === 'link' && isAutoTitleRel(attrs.rel) && parseNoteLink(String(attrs.href)),
  )

/** Those in the blocks of text between two places, or all of them. */
export function findAutoTitleLinks(document: Node, from = 0, to = document.content.size): AutoTitleLinkRange[] {
  const links: AutoTitleLinkRange[] = []
  nodesNear(document, from, to, (block, start) => {
    if (!block.isTextblock) return true
    block.forEach((node, offset) => {
      const href = node.isText ? linkOf(node)?.attrs.href : undefined
      if (href === undefined) return
      const [at, last] = [start + 1 + offset, links.at(-1)]
      const isRest = last?.to === at && last.href === href
      if (!isRest) links.push({ from: at, to: at + node.nodeSize, href, text: node.text ?? '', parts: [node] })
      else Object.assign(last, { to: at + node.nodeSize, text: last.text + node.text, parts: [...last.parts, node] })
    })
    return false
  })
  return links
}

/** Lets each link say its title, as far as that is known. It stays stored as it was. */
export function showTitles(change: Transform, titles: ReadonlyMap<string, string>): void {
  if (titles.size === 0) return
  const links = findAutoTitleLinks(change.doc).filter(({ href, text }) => (titles.get(href) ?? text) !== text)
  for (const { from, to, href, parts } of links.reverse()) {
    const first = parts[0] as Node
    const marks = first.marks.filter((mark) => parts.every((part) => mark.isInSet(part.marks)))
    const title = first.type.schema.text(titles.get(href) as string, marks)
    change.replaceWith(from, to, standIn(title, parts))
  }
}
