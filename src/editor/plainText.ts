import { DOMParser, Fragment, type Node, type ParseOptions, type Schema, Slice } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { leafText } from '@/content/nodeKinds'

/** Modifies the pasted content in the same transaction. `replaced`: the selection before the paste. */
export type FinishPaste = (transaction: Transaction, replaced: Selection) => void

const textCache = new WeakMap<Fragment, string>()

/** Plain text with one line per block; nodes without text become line breaks. Cached, as fragments are immutable. */
export function getCachedPlainText(fragment: Fragment): string {
  let text = textCache.get(fragment)
  if (text === undefined) {
    text = fragment.textBetween(0, fragment.size, '\n', ({ type, attrs }) => leafText(type.name, attrs) || '\n')
    textCache.set(fragment, text)
  }
  return text
}

/** An open slice merges with the text around the caret. Tables and multi-line code blocks stay separate. */
export function parseOpenSlice(schema: Schema, html: HTMLElement, options?: ParseOptions): Slice {
  const parsed = DOMParser.fromSchema(schema).parseSlice(html, options)
  const { content, openStart, openEnd } = Slice.maxOpen(parsed.content, false)
  return new Slice(content, isLongCode(content.firstChild) ? 0 : openStart, isLongCode(content.lastChild) ? 0 : openEnd)
}

const isLongCode = (node: Node | null) => !!node?.type.spec.code && node.textContent.includes('\n')

export function paragraphsOf(schema: Schema, text: string): Node[] {
  return text.split(/\r\n?|\n/).map((line) => schema.node('paragraph', null, line ? schema.text(line) : undefined))
}

export function insertPlainText(view: EditorView, text: string, finish?: FinishPaste): true {
  if (!text) return true
  const { tr, schema, selection } = view.state
  if (/[\r\n]/.test(text)) tr.replaceSelection(Slice.maxOpen(Fragment.from(paragraphsOf(schema, text))))
  else tr.insertText(text)
  finish?.(tr, selection)
  view.dispatch(tr.scrollIntoView())
  return true
}
