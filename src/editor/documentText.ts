import type { Node } from '@tiptap/pm/model'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { storedForm } from './linkTitles/storedForm'

const records = new WeakMap<Node, RichTextNode>()
const texts = new WeakMap<Node, string>()

/** The document as stored JSON. The JSON of each block is cached: ProseMirror nodes are immutable. */
export const toStoredJson = (document: Node): RichTextDocument => toDisplayedJson(storedForm(document))

/** The same with link titles as displayed, so that positions match the editor. */
export function toDisplayedJson(document: Node): RichTextDocument {
  if (document.childCount === 0) return document.toJSON() as RichTextDocument
  return { type: 'doc', content: document.children.map(blockRecord) }
}

function blockRecord(block: Node): RichTextNode {
  let record = records.get(block)
  if (!record) {
    record = block.toJSON() as RichTextNode
    records.set(block, record)
  }
  return record
}

/** Serializes the document. Only blocks that have changed since the last call are serialized again. */
export function documentText(document: Node): string {
  if (document.childCount === 0) return JSON.stringify(toStoredJson(document))
  return `{"type":"${document.type.name}","content":[${storedForm(document).children.map(blockText).join()}]}`
}

function blockText(block: Node): string {
  let text = texts.get(block)
  if (text === undefined) {
    text = JSON.stringify(block.toJSON())
    texts.set(block, text)
  }
  return text
}
