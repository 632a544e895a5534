/*
 * Visits the links of a Markdown tree and changes those written as bare addresses, in place. A
 * link that runs too far is split into texts and links; otherwise characters that belong to it are
 * moved over from the following text, and then its protocol is corrected.
 */
import type { PhrasingContent, Root } from 'mdast'
import { visit } from 'unist-util-visit'
import { findUrlEnd, splitAtUrls, trailingUrlCharacters } from './linkUrls'

/** Remark plugin that corrects bare URLs: they end before Chinese punctuation, and `www.…` uses https. */
export function remarkAddresses() {
  return (tree: Root, file: { toString(): string }): void => {
    const source = String(file)
    visit(tree, 'link', (link, index, parent) => {
      const [label] = link.children
      // Links written as `<…>` or `[…](…)` were delimited by hand and stay as they are.
      const isBare = !/[<[]/.test(source.charAt(link.position?.start.offset ?? source.length))
      if (!isBare || label?.type !== 'text' || !link.url.endsWith(label.value) || !parent || index === undefined) return
      const text = label.value
      if (findUrlEnd(text) < text.length) {
        const parts = splitAtUrls(text).map(toTextOrLink)
        parent.children.splice(index, 1, ...parts)
        // Continues behind the inserted parts, so they aren't visited again.
        return index + parts.length
      }
      const next = parent.children[index + 1]
      const before = source.slice(parent.position?.start.offset, link.position?.start.offset)
      const trailing = next?.type === 'text' ? trailingUrlCharacters(before, next.value) : ''
      if (trailing && next?.type === 'text') {
        next.value = next.value.slice(trailing.length)
        link.url += trailing
        label.value += trailing
      }
      if (link.url.startsWith('http://www.') && label.value === link.url.slice(7)) link.url = `https://${label.value}`
    })
  }
}

/** Every second part is a URL. */
function toTextOrLink(value: string, index: number): PhrasingContent {
  const text = { type: 'text', value } as const
  if (index % 2 === 0) return text
  return { type: 'link', url: value.replace(/^(?=www\.)/i, 'https://'), children: [text] }
}
