import { DOMSerializer, DOMParser as DocumentParser, Node, type Schema } from '@tiptap/pm/model'
import { adaptForeignHtml } from './foreignHtml'
import type { RichTextDocument, RichTextNode } from './formats'
import { getHeadlessSchema, getInlineImageSchema } from './headlessExtensions'
import { withHexColors } from './schema/textStyle'

/** By their schema: an import converts thousands of notes. */
const blockTags = new WeakMap<Schema, string>()
let inertDocument: Document | null = null

/**
 * Parsed as a document of its own, where no script runs and nothing loads: on the server, thousands of paragraphs would
 * take minutes to become the content of an element.
 */
export function parseInertHtml(html: string): HTMLElement {
  return new DOMParser().parseFromString(`<!doctype html><body>${html}`, 'text/html').body
}

/** A place in a document of its own, where no script runs and nothing loads. */
function inertElement(): HTMLElement {
  inertDocument ??= document.implementation.createHTMLDocument()
  return inertDocument.createElement('div')
}

/** Throws when the document doesn't fit the schema at all. */
export function richTextToHtml(
  richText: RichTextDocument | RichTextNode,
  schema: Schema = getHeadlessSchema(),
): string {
  const container = inertElement()
  const { content } = Node.fromJSON(schema, withKnownTypes(richText, schema))
  container.append(DOMSerializer.fromSchema(schema).serializeFragment(content, { document: container.ownerDocument }))
  for (const element of container.querySelectorAll('[style]')) {
    element.setAttribute('style', withHexColors(element.getAttribute('style') ?? ''))
  }
  keepBlanks(container)
  return container.innerHTML
}

/** Readers of HTML and Markdown show one blank in place of many, unless these may not break a line. */
function keepBlanks(parent: ChildNode): void {
  for (const child of parent.childNodes) {
    if (child.nodeType === 3 && child.nodeValue?.includes('  ')) {
      child.nodeValue = child.nodeValue.replace(/ {2,}(?=\S)/g, (blanks) => `${'\u00a0'.repeat(blanks.length - 1)} `)
    } else if (!/^(?:PRE|CODE)$/.test(child.nodeName)) keepBlanks(child)
  }
}

/**
 * Marks that the schema lacks go, and text without letters; of nodes that it lacks the content stays: better than losing
 * the note.
 */
export function withKnownTypes(node: RichTextNode, schema: Schema): RichTextNode {
  const known = { ...node }
  if (node.marks) known.marks = node.marks.filter(({ type }) => type in schema.marks)
  if (node.content) {
    known.content = node.content.flatMap((child) => {
      if (child.text === '') return []
      const kept = withKnownTypes(child, schema)
      return child.type in schema.nodes ? [kept] : (kept.content ?? [])
    })
  }
  return known
}

/**
 * Pictures stand in paragraphs, as in the visible editor: there they keep their links. `preserveWhitespace`: for HTML that
 * has no blanks but those that somebody has typed.
 */
export function htmlToRichText(
  html: string,
  schema: Schema = getInlineImageSchema(),
  { preserveWhitespace = false } = {},
): RichTextDocument {
  const body = parseInertHtml(html || '<p></p>')
  closeVideos(body)
  adaptForeignHtml(body)
  dropBoxSigns(body)
  keepLinksOfCode(body)
  openListItems(body, schema)
  return DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace }).toJSON()
}

/** A video that nobody closed holds all that follows it. */
function closeVideos(body: HTMLElement): void {
  for (const video of body.querySelectorAll('video[src]')) video.after(...video.childNodes)
}

/** Markdown has them in place of the boxes of tasks that it holds as tags. */
function dropBoxSigns(body: HTMLElement): void {
  for (const line of body.querySelectorAll('li[data-type="taskItem"] > div:first-child > p:first-child')) {
    const { firstChild } = line
    if (firstChild?.nodeType === 3) firstChild.textContent = (firstChild.textContent ?? '').replace(/^[☐☑] /, '')
  }
}

/** A block of code holds text alone, so its links follow it. */
function keepLinksOfCode(body: HTMLElement): void {
  for (const code of body.querySelectorAll('pre')) {
    const links = [...code.querySelectorAll('a[href]')]
    if (links.length === 0) continue
    const paragraph = body.ownerDocument.createElement('p')
    paragraph.append(...links.flatMap((link) => [link.cloneNode(true), ' ']))
    code.after(paragraph)
  }
}

/** A list item begins with a paragraph. Without one the parser would put the item's content behind the list. */
function openListItems(body: HTMLElement, schema: Schema): void {
  const notFirstInItem = blockTags.get(schema) ?? tagsOfBlocks(schema)
  blockTags.set(schema, notFirstInItem)
  for (const item of body.querySelectorAll('li')) {
    const content = item.querySelector(':scope > label + div') ?? item
    const first = [...content.childNodes].find((node) => node.nodeType === 1 || node.textContent?.trim())
    if (first && 'matches' in first && (first as Element).matches(notFirstInItem)) {
      first.before(body.ownerDocument.createElement('p'))
    }
  }
}

/** How the blocks of a schema are written, except for paragraphs. */
function tagsOfBlocks({ nodes }: Schema): string {
  return Object.values(nodes)
    .filter(({ name, isBlock }) => isBlock && name !== 'paragraph')
    .flatMap(({ spec }) => spec.parseDOM?.flatMap(({ tag }) => tag ?? []) ?? [])
    .join()
}
