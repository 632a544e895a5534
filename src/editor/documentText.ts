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

export function documentText(document: Node): string {
  let text = texts.get(document)
  if (text === undefined) {
    text = JSON.stringify(documentRecord(document))
    texts.set(document, text)
  }
  return text
}
