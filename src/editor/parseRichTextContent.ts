import type { Node, Schema } from '@tiptap/pm/model'
import { detectFormat, type RichTextDocument, type RichTextNode } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { markdownToHtml } from '@/content/markdownToHtml'
import { htmlToRichText, withKnownTypes } from '@/content/richTextHtml'
import { tiptapSchemaRepair } from '@/content/schemaRepair'
import { paragraphsOf } from './plainText'

/** Never throws. Text that can't be parsed is shown as plain text: saving an empty document would overwrite it. */
export function parseRichTextContent(content: string | null | undefined, schema: Schema): Node {
  const text = content ?? ''
  const format = detectFormat(text)
  if (format === 'empty') return emptyDocument(schema)
  for (const parse of createParsers(text, format, schema)) {
    try {
      const document = schema.nodeFromJSON(parse())
      checkDocument(document)
      if (format === 'tiptap-json' || hasContent(document)) return document
    } catch {
      // Tries the next parser, which is more tolerant.
    }
  }
  return schema.topNodeType.create(null, paragraphsOf(schema, text))
}

/** Throws if the document violates the schema. Skips plain paragraphs, which are always valid, for speed. */
function checkDocument(document: Node): void {
  if (!document.type.validContent(document.content)) throw new RangeError('These blocks can’t follow each other')
  for (const block of document.children) if (!isPlainLine(block)) block.check()
}

function isPlainLine({ type, marks, childCount, firstChild }: Node): boolean {
  const isPlain = type.name === 'paragraph' || type.name === 'heading'
  return isPlain && marks.length === 0 && childCount === 1 && !!firstChild?.isText && firstChild.marks.length === 0
}

function createParsers(text: string, format: 'tiptap-json' | 'html' | 'md', schema: Schema): (() => RichTextNode)[] {
  const fromHtml = (html: string) => htmlToRichText(html, getInlineImageSchema())
  if (format === 'html') return [() => fromHtml(text)]
  // Broken JSON is detected as Markdown, which would remove some of its characters.
  if (format === 'md') return /^\s*[{[]/.test(text) ? [] : [() => fromHtml(markdownToHtml(text, 'document'))]
  const parseStored = () => asDocument(JSON.parse(text) as RichTextNode)
  // The last resort is a conversion through HTML, which loses some block attributes.
  return [
    parseStored,
    () => clean(parseStored()),
    () => withKnownTypes(clean(parseStored()), schema),
    () => repair(parseStored()),
  ]
}

const asDocument = (node: RichTextNode) => (node.type === 'doc' ? node : { type: 'doc', content: [node] })

/** Removes empty text nodes, and wraps block images in paragraphs: other programs create both. */
function clean(node: RichTextNode): RichTextNode {
  if (!Array.isArray(node.content)) return node
  const isText = node.type === 'paragraph' || node.type === 'heading'
  const content = node.content.filter(({ text }) => text !== '')
  if (isText) return { ...node, content }
  return {
    ...node,
    content: content.map((child) => (child.type === 'image' ? { type: 'paragraph', content: [child] } : clean(child))),
  }
}

function repair(document: RichTextNode): RichTextNode {
  const result = tiptapSchemaRepair(clean(document) as RichTextDocument)
  if (isBlank(result) && !isBlank(document)) throw new Error('The repair lost everything')
  return result
}

/** true if the node contains only empty paragraphs. */
function isBlank(node: RichTextNode): boolean {
  if (node.text) return false
  return ['doc', 'paragraph', 'text'].includes(node.type) && (node.content ?? []).every(isBlank)
}

const hasContent = (document: Node) => !isBlank(document.toJSON() as RichTextNode)

const emptyDocument = (schema: Schema) => schema.topNodeType.createAndFill() as Node
