import type { Node, Schema } from '@tiptap/pm/model'
import { detectFormat, type RichTextDocument, type RichTextNode } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { markdownToHtml } from '@/content/markdownToHtml'
import { htmlToRichText, withKnownTypes } from '@/content/richTextHtml'
import { tiptapSchemaRepair } from '@/content/schemaRepair'
import { paragraphsOf } from './plainText'

/**
 * A stored text as a document of the editor. It always gives one: what can't be understood is shown as it is written,
 * since an empty page would be saved over it.
 */
export function parseRichTextContent(content: string | null | undefined, schema: Schema): Node {
  const text = content ?? ''
  const format = detectFormat(text)
  if (format === 'empty') return emptyDocument(schema)
  for (const read of readers(text, format, schema)) {
    try {
      const document = schema.nodeFromJSON(read())
      checkDocument(document)
      if (format === 'tiptap-json' || holdsSomething(document)) return document
    } catch {
      // The next reader takes more liberties.
    }
  }
  return schema.topNodeType.create(null, paragraphsOf(schema, text))
}

/** Throws where the document breaks the schema's rules. Lines of plain text, of which a long note has thousands, can't. */
function checkDocument(document: Node): void {
  if (!document.type.validContent(document.content)) throw new RangeError('These blocks can’t follow each other')
  for (const block of document.children) if (!isPlainLine(block)) block.check()
}

function isPlainLine({ type, marks, childCount, firstChild }: Node): boolean {
  const isPlain = type.name === 'paragraph' || type.name === 'heading'
  return isPlain && marks.length === 0 && childCount === 1 && !!firstChild?.isText && firstChild.marks.length === 0
}

function readers(text: string, format: 'tiptap-json' | 'html' | 'md', schema: Schema): (() => RichTextNode)[] {
  const fromHtml = (html: string) => htmlToRichText(html, getInlineImageSchema())
  if (format === 'html') return [() => fromHtml(text)]
  // Broken JSON looks like Markdown, and would lose its signs to it.
  if (format === 'md') return /^\s*[{[]/.test(text) ? [] : [() => fromHtml(markdownToHtml(text, 'document'))]
  const stored = () => asDocument(JSON.parse(text) as RichTextNode)
  // The repair goes through HTML, which has no place for all that blocks may say of themselves.
  return [stored, () => tidy(stored()), () => withKnownTypes(tidy(stored()), schema), () => repaired(stored())]
}

const asDocument = (node: RichTextNode) => (node.type === 'doc' ? node : { type: 'doc', content: [node] })

/** Other programs write text without letters, and have pictures as blocks; here those stand in paragraphs. */
function tidy(node: RichTextNode): RichTextNode {
  if (!Array.isArray(node.content)) return node
  const isText = node.type === 'paragraph' || node.type === 'heading'
  const content = node.content.filter(({ text }) => text !== '')
  if (isText) return { ...node, content }
  return {
    ...node,
    content: content.map((child) => (child.type === 'image' ? { type: 'paragraph', content: [child] } : tidy(child))),
  }
}

function repaired(document: RichTextNode): RichTextNode {
  const result = tiptapSchemaRepair(tidy(document) as RichTextDocument)
  if (isBlank(result) && !isBlank(document)) throw new Error('The repair lost everything')
  return result
}

/** No text, and nothing but paragraphs. */
function isBlank(node: RichTextNode): boolean {
  if (node.text) return false
  return ['doc', 'paragraph', 'text'].includes(node.type) && (node.content ?? []).every(isBlank)
}

const holdsSomething = (document: Node) => !isBlank(document.toJSON() as RichTextNode)

const emptyDocument = (schema: Schema) => schema.topNodeType.createAndFill() as Node
