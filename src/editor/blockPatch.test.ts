/*
 * Runs edits in a real editor and checks the block patch computed from the serialized note before
 * and after each one. Every row of the case table is one test: the edit runs on a freshly opened
 * copy of the same sample note, and the resulting operations must match the listed ones in order.
 * Where a patch exists, applying it to the old text must also give the new text exactly. A
 * separate test compares the patch code's attribute table with the editor schema, so that the two
 * can't drift apart.
 */
import type { Editor } from '@tiptap/core'
import { describe, expect, it } from 'vitest'
import { applyRichTextPatch, computeBlockPatch } from '@/content/richTextPatch'
import { editorAttributes } from '@/content/richTextPatch/canonicalForm'
import { serializeDocument } from './documentText'
import { block, doc, openEditor, p, press, select, type } from './testEditor'

const item = (text: string, ...more: ReturnType<typeof p>[]) => block('listItem', p(text), ...more)
const bold = { type: 'paragraph', content: [{ type: 'text', text: 'strong', marks: [{ type: 'bold' }] }] }
const table = block(
  'table',
  block('tableRow', block('tableHeader', p('h1')), block('tableHeader', p('h2'))),
  block('tableRow', block('tableCell', p('c1')), block('tableCell', p('c2'))),
)

const list = block('bulletList', item('first'), item('second'), item('third'))
const link = { type: 'link', attrs: { href: 'https://example.org' } }
const linked = { type: 'paragraph', content: [{ type: 'text', text: 'linked', marks: [link] }] }
const heading = { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: 'Title' }] }

/**
 * No text occurs twice, so a case can name its block by text alone. Order matters too: a paragraph
 * added after "four", the last block, needs only a create, while one added after "one" needs a
 * create and a move.
 */
const everything = doc(heading, p('one'), bold, linked, list, p('two'), table, p('three'), p('four'))

/** An edit and the patch operations expected for it; null if the whole note is sent instead. */
const cases: [name: string, edit: (editor: Editor) => void, operations: string[] | null][] = [
  ['a word in a paragraph', (e) => write(e, 'one'), ['update']],
  ['a word in a heading', (e) => write(e, 'Title'), ['update']],
  ['a word next to a bold one', (e) => write(e, 'strong'), ['replace']],
  ['a word in a link', (e) => write(e, 'linked'), ['replace']],
  ['a word in a list item', (e) => write(e, 'second'), ['update']],
  ['a word in a table', (e) => write(e, 'c1'), ['replace']],
  ['a paragraph converted to a heading', (e) => at(e, 'one').setHeading({ level: 3 }), ['replace']],
  ['a new last paragraph', (e) => enter(e, 'four', 'five'), ['create']],
  ['a new paragraph between others', (e) => enter(e, 'one', 'x'), ['create', 'move']],
  ['a deleted paragraph', (e) => remove(e, 'three'), ['delete']],
  ['a new list item', (e) => enter(e, 'second', 'x'), ['create listItem']],
  ['two new list items', (e) => enter(e, 'second', 'x', 'y'), ['create listItem', 'create listItem']],
  ['a list item indented', (e) => at(e, 'second').sinkListItem('listItem'), ['move listItem']],
  ['a list item lifted out', (e) => at(e, 'first').liftListItem('listItem'), ['lift listItem']],
  ['edits in a table and far above it', (e) => write(e, 'c1', 'one'), null],
  ['a list converted to a quote', (e) => at(e, 'one').toggleBlockquote(), null],
]

const at = (editor: Editor, text: string) => {
  select(editor, text)
  return editor.commands
}

function write(editor: Editor, ...texts: string[]): void {
  for (const text of texts) {
    select(editor, text)
    type(editor, '!')
  }
}

/**
 * Selects only once: each further line continues from where the previous one was typed, so "x",
 * "y" after "second" gives two new items.
 */
function enter(editor: Editor, text: string, ...lines: string[]): void {
  select(editor, text)
  for (const line of lines) {
    press(editor, 'Enter')
    type(editor, line)
  }
}

function remove(editor: Editor, text: string): void {
  select(editor, text)
  // Without a depth, before() and after() are the outer bounds of the innermost block, so the
  // paragraph itself goes and not just its text.
  const { $from } = editor.state.selection
  editor.view.dispatch(editor.state.tr.delete($from.before(), $from.after()))
}

describe('a patch of an edited note', () => {
  it.each(cases)('%s', (_, edit, operations) => {
    const { editor } = openEditor(everything)
    const before = serializeDocument(editor.state.doc)
    edit(editor)
    const after = serializeDocument(editor.state.doc)
    // The result of the edit is ignored, so a command that did nothing would otherwise go
    // unnoticed here.
    expect(after).not.toBe(before)
    const plan = computeBlockPatch(before, after)
    // An operation with a scope reads like "create listItem", one without just "create". A missing
    // plan becomes null, as in the table.
    expect(plan?.operations.map(({ type, scope }) => (scope ? `${type} ${scope}` : type)) ?? null).toEqual(operations)
    // Compared as strings: the client recognises its own saves by their exact text.
    if (plan) {
      // The JSON round trip drops undefined properties, so the patch is applied as a receiver
      // would parse it.
      const sent = JSON.parse(JSON.stringify(plan.operations))
      expect(JSON.stringify(applyRichTextPatch(before, sent))).toBe(after)
    }
  })

  it('supports every attribute that the editor writes', () => {
    const { schema } = openEditor('').editor
    const written = Object.values({ ...schema.nodes, ...schema.marks }).flatMap(({ name, spec }) => {
      // An attribute without a default counts as null, because undefined would not equal a null in
      // the table.
      const attributes = Object.entries(spec.attrs ?? {}).map(([key, { default: value }]) => [key, value ?? null])
      return attributes.length > 0 ? [[name, attributes]] : []
    })
    const known = Object.entries(editorAttributes).map(([name, attributes]) => [name, Object.entries(attributes)])
    // The order of types doesn't matter, but attributes are compared as lists of pairs: their
    // order and defaults must match as well.
    expect(Object.fromEntries(known)).toEqual(Object.fromEntries(written))
  })
})
