import { DOMParser, Fragment, type Node, type ParseOptions, type Schema, Slice } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { leafText } from '@/content/nodeKinds'

/** Works on what was inserted, in the same step; `replaced` is the selection that it took the place of. */
export type FinishPaste = (transaction: Transaction, replaced: Selection) => void

const known = new WeakMap<Fragment, string>()

/** One line per block, and a line break for whatever has no words. Fragments never change, so each is read once. */
export function getCachedPlainText(fragment: Fragment): string {
  let text = known.get(fragment)
  if (text === undefined) {
    text = fragment.textBetween(0, fragment.size, '\n', ({ type, attrs }) => leafText(type.name, attrs) || '\n')
    known.set(fragment, text)
  }
  return text
}

/**
 * Content that joins the text around it: its first block the one before the caret, its last the one behind. Tables stay
 * whole, and so does code of several lines.
 */
export function parseOpenSlice(schema: Schema, html: HTMLElement, options?: ParseOptions): Slice {
  const parsed = DOMParser.fromSchema(schema).parseSlice(html, options)
  const { content, openStart, openEnd } = Slice.maxOpen(parsed.content, false)
  return new Slice(content, isLongCode(content.firstChild) ? 0 : openStart, isLongCode(content.lastChild) ? 0 : openEnd)
}

const isLongCode = (node: Node | null) => !!node?.type.spec.code && node.textContent.includes('\n')

/** One paragraph for each line. */
export function paragraphsOf(schema: Schema, text: string): Node[] {
  return text.split(/\r\n?|\n/).map((line) => schema.node('paragraph', null, line ? schema.text(line) : undefined))
}

/** Replaces the selection by text, each line a paragraph of its own. */
export function insertPlainText(view: EditorView, text: string, finish?: FinishPaste): true {
  if (!text) return true
  const { tr, schema, selection } = view.state
  if (/[\r\n]/.test(text)) tr.replaceSelection(Slice.maxOpen(Fragment.from(paragraphsOf(schema, text))))
  else tr.insertText(text)
  finish?.(tr, selection)
  view.dispatch(tr.scrollIntoView())
  return true
}
