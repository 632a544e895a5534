import type { Node } from '@tiptap/pm/model'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { storedForm } from './linkTitles/storedForm'

const records = new WeakMap<Node, RichTextNode>()
const texts = new WeakMap<Node, string>()

/** A document as it is stored. Blocks never change, so each is written out once, whoever asks. */
export const toStoredJson = (document: Node): RichTextDocument => toDisplayedJson(storedForm(document))

/** The same with all words as they are shown, and so with the editor's own positions. */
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

/** Of a long note, only the blocks that have changed are written out anew. */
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
