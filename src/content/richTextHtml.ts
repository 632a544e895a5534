import { DOMSerializer, DOMParser as DocumentParser, Node, type Schema } from '@tiptap/pm/model'
import { adaptForeignHtml } from './foreignHtml'
import type { RichTextDocument, RichTextNode } from './formats'
import { getHeadlessSchema, getInlineImageSchema } from './headlessExtensions'
import { withHexColors } from './schema/textStyle'

/** Cache by schema, since an import converts thousands of notes. */
const blockSelectors = new WeakMap<Schema, string>()
let inertDocument: Document | null = null

/** No scripts run and nothing is loaded. `innerHTML` would take minutes for long texts on the server. */
export function parseInertHtml(html: string): HTMLElement {
  return new DOMParser().parseFromString(`<!doctype html><body>${html}`, 'text/html').body
}

/** Creates an element in a separate document, in which no scripts run and nothing is loaded. */
function createInertElement(): HTMLElement {
  inertDocument ??= document.implementation.createHTMLDocument()
  return inertDocument.createElement('div')
}

/** Throws if the document doesn't match the schema. */
export function richTextToHtml(
  richText: RichTextDocument | RichTextNode,
  schema: Schema = getHeadlessSchema(),
): string {
  const container = createInertElement()
  const { content } = Node.fromJSON(schema, withKnownTypes(richText, schema))
  container.append(DOMSerializer.fromSchema(schema).serializeFragment(content, { document: container.ownerDocument }))
  for (const element of container.querySelectorAll('[style]')) {
    element.setAttribute('style', withHexColors(element.getAttribute('style') ?? ''))
  }
  preserveBlanks(container)
  return container.innerHTML
}

/** Replaces consecutive blanks with non-breaking ones, since HTML and Markdown display only one otherwise. */
function preserveBlanks(parent: ChildNode): void {
  for (const child of parent.childNodes) {
    if (child.nodeType === 3 && child.nodeValue?.includes('  ')) {
      child.nodeValue = child.nodeValue.replace(/ {2,}(?=\S)/g, (blanks) => `${'\u00a0'.repeat(blanks.length - 1)} `)
    } else if (!/^(?:PRE|CODE)$/.test(child.nodeName)) preserveBlanks(child)
  }
}

/** Removes marks that the schema lacks, and empty text. Unknown nodes are replaced with their content. */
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

/** By default, images are inline, so that they keep their links. `preserveWhitespace`: for HTML without indentation. */
export function htmlToRichText(
  html: string,
  schema: Schema = getInlineImageSchema(),
  { preserveWhitespace = false } = {},
): RichTextDocument {
  const body = parseInertHtml(html || '<p></p>')
  unwrapVideoContent(body)
  adaptForeignHtml(body)
  removeCheckBoxSymbols(body)
  moveLinksOutOfCode(body)
  addFirstParagraphs(body, schema)
  return DocumentParser.fromSchema(schema).parse(body, { preserveWhitespace }).toJSON()
}

/** An unclosed video element contains everything after it. */
function unwrapVideoContent(body: HTMLElement): void {
  for (const video of body.querySelectorAll('video[src]')) video.after(...video.childNodes)
}

/** Removes the symbols that `htmlToMarkdown` writes for check boxes in HTML. */
function removeCheckBoxSymbols(body: HTMLElement): void {
  for (const line of body.querySelectorAll('li[data-type="taskItem"] > div:first-child > p:first-child')) {
    const { firstChild } = line
    if (firstChild?.nodeType === 3) firstChild.textContent = (firstChild.textContent ?? '').replace(/^[☐☑] /, '')
  }
}

/** Code blocks only contain text. Their links are added in a paragraph below. */
function moveLinksOutOfCode(body: HTMLElement): void {
  for (const code of body.querySelectorAll('pre')) {
    const links = [...code.querySelectorAll('a[href]')]
    if (links.length === 0) continue
    const paragraph = body.ownerDocument.createElement('p')
    paragraph.append(...links.flatMap((link) => [link.cloneNode(true), ' ']))
    code.after(paragraph)
  }
}

/** List items must start with a paragraph. The parser would move other content out of the list. */
function addFirstParagraphs(body: HTMLElement, schema: Schema): void {
  const blockSelector = blockSelectors.get(schema) ?? blockSelectorOf(schema)
  blockSelectors.set(schema, blockSelector)
  for (const item of body.querySelectorAll('li')) {
    const content = item.querySelector(':scope > label + div') ?? item
    const first = [...content.childNodes].find((node) => node.nodeType === 1 || node.textContent?.trim())
    if (first && 'matches' in first && (first as Element).matches(blockSelector)) {
      first.before(body.ownerDocument.createElement('p'))
    }
  }
}

/** Selector for all block elements of the schema except paragraphs. */
function blockSelectorOf({ nodes }: Schema): string {
  return Object.values(nodes)
    .filter(({ name, isBlock }) => isBlock && name !== 'paragraph')
    .flatMap(({ spec }) => spec.parseDOM?.flatMap(({ tag }) => tag ?? []) ?? [])
    .join()
}
