import { findNoteLinkMarkup, noteLinkRel, titleModeFor } from '@/content/noteLink'
import { parseInertHtml } from '@/content/richTextHtml'

/** The text as HTML, a paragraph for each of several lines, with its note links as links; null when it has none. */
export function wikiLinksToAnchors(text: string, untitledLabel: string): HTMLElement | null {
  const links = findNoteLinkMarkup(text)
  if (links.length === 0) return null
  const container = parseInertHtml('')
  const page = container.ownerDocument
  const hasLines = /[\r\n]/.test(text.trim())
  let line: HTMLElement = container

  function startLine(): void {
    if (hasLines) line = container.appendChild(page.createElement('p'))
  }

  function write(part: string): void {
    for (const [index, piece] of part.split(/\r\n?|\n/).entries()) {
      if (index > 0) startLine()
      if (piece) line.append(piece)
    }
  }

  startLine()
  let position = 0
  for (const { from, to, href, alias, isEmbed } of links) {
    write(text.slice(position, isEmbed ? from + 1 : from))
    const anchor = page.createElement('a')
    anchor.href = href
    anchor.rel = noteLinkRel(titleModeFor(alias))
    anchor.textContent = alias || untitledLabel
    line.append(anchor)
    position = to
  }
  write(text.slice(position))
  return container
}
