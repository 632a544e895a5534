import type { Node } from '@tiptap/pm/model'
import type { RichTextDocument } from '@/content/formats'

const records = new WeakMap<Node, RichTextDocument>()
const texts = new WeakMap<Node, string>()

/** A document as it is stored. Documents never change, so each is written out once, whoever asks. */
export function documentRecord(document: Node): RichTextDocument {
  let record = records.get(document)
  if (!record) {
    record = document.toJSON() as RichTextDocument
    records.set(document, record)
  }
  return record
}

/** Of a long note, only the blocks that have changed are written out anew. */
export function documentText(document: Node): string {
  if (document.childCount === 0) return JSON.stringify(documentRecord(document))
  return `{"type":"${document.type.name}","content":[${document.children.map(blockText).join()}]}`
}

function blockText(block: Node): string {
  let text = texts.get(block)
  if (text === undefined) {
    text = JSON.stringify(block.toJSON())
    texts.set(block, text)
  }
  return text
}
