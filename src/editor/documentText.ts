import type { Node } from '@tiptap/pm/model'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { toStoredForm } from './linkTitles/storedForm'

const jsonCache = new WeakMap<Node, RichTextNode>()
const textCache = new WeakMap<Node, string>()

/** The document as stored JSON. The JSON of each block is cached: ProseMirror nodes are immutable. */
export const toStoredJson = (document: Node): RichTextDocument => toDisplayedJson(toStoredForm(document))

/** The same with link titles as displayed, so that positions match the editor. */
export function toDisplayedJson(document: Node): RichTextDocument {
  if (document.childCount === 0) return document.toJSON() as RichTextDocument
  return { type: 'doc', content: document.children.map(getBlockJson) }
}

function getBlockJson(block: Node): RichTextNode {
  let record = jsonCache.get(block)
  if (!record) {
    record = block.toJSON() as RichTextNode
    jsonCache.set(block, record)
  }
  return record
}

/** Serializes the document. Only blocks that have changed since the last call are serialized again. */
export function serializeDocument(document: Node): string {
  if (document.childCount === 0) return JSON.stringify(toStoredJson(document))
  return `{"type":"${document.type.name}","content":[${toStoredForm(document).children.map(serializeBlock).join()}]}`
}

function serializeBlock(block: Node): string {
  let text = textCache.get(block)
  if (text === undefined) {
    text = JSON.stringify(block.toJSON())
    textCache.set(block, text)
  }
  return text
}
