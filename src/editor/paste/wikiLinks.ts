/*
 * Turns note links in pasted text into anchors, turns an editor document back into text with such
 * markup, and later fills in the titles of pasted links. Links without an alias first show a
 * placeholder label. The title step finds them by that label together with the automatic `rel`, so
 * it must be given the same label.
 */
import type { Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { readLinkTitles } from '@/content/linkTitles'
import { findNoteLinkMarkup, formatNoteLink, noteLinkRel, parseNoteLink, titleModeFor } from '@/content/noteLink'
import { parseInertHtml } from '@/content/richTextHtml'
import { markAsTitleUpdate } from '../linkTitles/keepEditedLinkText'

/** Converts text with note links to HTML, one paragraph per line; null if it has no note links. */
export function wikiLinksToAnchors(text: string, untitledLabel: string): HTMLElement | null {
  const links = findNoteLinkMarkup(text)
  if (links.length === 0) return null
  const container = parseInertHtml('')
  const page = container.ownerDocument
  // Only breaks inside the trimmed text count: "a\n" stays inline in the container, and
  // `startLine` then does nothing.
  const hasLines = /[\r\n]/.test(text.trim())
  let line: HTMLElement = container

  function startLine(): void {
    if (hasLines) line = container.appendChild(page.createElement('p'))
  }

  function appendText(part: string): void {
    for (const [index, piece] of part.split(/\r\n?|\n/).entries()) {
      if (index > 0) startLine()
      if (piece) line.append(piece)
    }
  }

  startLine()
  let position = 0
  for (const { from, to, href, alias, isEmbed } of links) {
    // An embed keeps its first character as plain text in front of the anchor.
    appendText(text.slice(position, isEmbed ? from + 1 : from))
    const anchor = page.createElement('a')
    anchor.href = href
    anchor.rel = noteLinkRel(titleModeFor(alias))
    anchor.textContent = alias || untitledLabel
    line.append(anchor)
    position = to
  }
  appendText(text.slice(position))
  return container
}

/** `autoTitles`: the displayed titles of links with an automatic title, which the Markdown doesn't contain. */
export function anchorsToWikiLinks(document: Node): { markdown: string; autoTitles: ReadonlyMap<string, string> } {
  const lines: string[] = []
  const autoTitles = new Map<string, string>()

  function toMarkdown({ text, marks }: Node): string {
    const link = marks.find(({ type }) => type.name === 'link')?.attrs
    const target = link && parseNoteLink(link.href)
    // Nodes without text, such as hard breaks, become a newline.
    if (!target || !text) return text ?? '\n'
    const isAuto = link.rel === noteLinkRel('auto')
    // If the same address occurs twice, the last text wins.
    if (isAuto) autoTitles.set(link.href, text)
    return formatNoteLink(target.noteId, target.blockId, isAuto ? null : text)
  }

  document.descendants((block) => {
    if (block.isTextblock) lines.push(block.children.map(toMarkdown).join(''))
    // The children of a text block were converted with it, so they aren't visited again.
    return !block.isTextblock
  })
  return { markdown: lines.join('\n'), autoTitles }
}

/** Replaces the placeholder text of pasted links with their targets' titles, unless it was edited in the meantime. */
export async function insertLinkTitles(view: EditorView, untitledLabel: string): Promise<void> {
  const titles = await readLinkTitles(
    findUntitledLinks(view, untitledLabel).map(({ href }) => href),
    { isUnnamed: true },
  )
  // The editor may have been closed or locked while the titles were read.
  if (view.isDestroyed || !view.editable) return
  const { schema, storedMarks, tr } = view.state
  // Searched again, because positions may have changed during the wait and edited links no longer
  // match the label.
  for (const { node, position, href } of findUntitledLinks(view, untitledLabel)) {
    const title = titles.get(href)
    if (!title) continue
    // Positions refer to the document before this transaction. If a 4-character label became a
    // 10-character title, later links lie 6 further on.
    const from = tr.mapping.map(position)
    tr.replaceWith(from, from + node.nodeSize, schema.text(title, node.marks))
  }
  // Text typed next still isn't part of the link.
  if (tr.docChanged) view.dispatch(markAsTitleUpdate(tr).setStoredMarks(storedMarks))
}

function findUntitledLinks({ state }: EditorView, label: string): { node: Node; position: number; href: string }[] {
  const found: { node: Node; position: number; href: string }[] = []
  state.doc.descendants((node, position) => {
    if (node.text !== label) return
    const link = node.marks.find(({ type, attrs }) => type.name === 'link' && attrs.rel === noteLinkRel('auto'))
    if (link) found.push({ node, position, href: link.attrs.href })
  })
  return found
}
