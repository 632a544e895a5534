/*
 * Checks the pure functions for finding and parsing addresses with tables of inputs, and link
 * editing in an editor opened for each case. The link dialog is replaced by a mock, while the rest
 * of its module stays real. A test queues the dialog's answer, calls `editLink`, then compares the
 * document or its HTML. Several steps of a test share one editor, so their order matters: later
 * expectations build on text typed earlier.
 */
import { expect, it, vi } from 'vitest'
import { detectPhoneOrUrl, editLink, parseLinkInput, removeLink } from './links'
import { block, doc, openEditor, outline, p, select, type } from './testEditor'

/**
 * `vi.mock` is moved above the imports, so its factory can use this mock only if it is hoisted
 * too.
 */
const showPromptDialog = vi.hoisted(() => vi.fn())
vi.mock('@/shell/feedback', async (original) => ({ ...(await original<object>()), showPromptDialog }))

// The second column stands for a touch device; without one, numbers are skipped. In the third row
// the digits run on to twelve, so no eleven of them count as a phone number.
it.each([
  ['电话13800138000。', true, 'tel:13800138000'],
  ['电话13800138000。', false, undefined],
  ['138001380001', true, undefined],
  ['a13800138000', true, 'tel:13800138000'],
  ['见https://a.b/c（完）', false, 'https://a.b/c'],
  ['(see www.a.b/c).', false, 'https://www.a.b/c)'],
  ['13800138000 https://a.b.', false, 'https://a.b'],
])('finds a phone number or an address in %j', (text, touch, href) => {
  expect(detectPhoneOrUrl(text, touch)?.href).toBe(href)
})

it.each([
  ['a.b/c "A title"', 'https://a.b/c', 'A title'],
  ['https://http://a.b/c', 'http://a.b/c', null],
  ['two words', 'https://two words', null],
  ['note:1#blk:2', 'note:1#blk:2', null],
  ['SMS:123', 'SMS:123', null],
  ['/here ""', '/here', null],
  ['javascript:alert(1)', 'https://javascript:alert(1)', null],
])('parses the input %j', (answer, href, title) => {
  expect(parseLinkInput(answer)).toMatchObject({ href, title })
})

it('removes class names from links', () => {
  const marks = [{ type: 'link', attrs: { href: 'https://a.b', class: 'fixed inset-0' } }]
  const { editor } = openEditor(doc(block('paragraph', { type: 'text', text: 'x', marks })))
  expect(editor.view.dom.querySelector('a')?.className).toBe('')
})

it.each([
  ['他说“好”', '他说“好”'],
  ['wait…', 'wait…'],
  ['“x” ', '“x”'],
])('a link keeps its final punctuation, but no trailing space: %j', (text, expected) => {
  const { editor } = openEditor(doc(p('one')))
  const marks = [{ type: 'link', attrs: { href: 'https://a.b' } }]
  editor.commands.insertContentAt(4, [{ type: 'text', text, marks }])
  expect(editor.view.dom.querySelector('a')?.textContent).toBe(expected)
})

// `editLink` isn't awaited at first, so the document changes while the dialog is open. Inserting
// four characters moves "two" from 5–8 to 9–12, and the link must follow it although "new" is
// selected by then.
it('sets, changes and removes the link at the position where the dialog was opened', async () => {
  const { editor, session } = openEditor(doc(p('one two')))
  const answer = (text: string) => showPromptDialog.mockResolvedValueOnce(text)
  select(editor, 'two', true)
  answer('a.b "T"')
  const asked = editLink(session)
  editor.view.dispatch(editor.state.tr.insertText('new ', 1))
  select(editor, 'new')
  await asked
  expect(editor.getHTML()).toMatch(/new one <a [^>]*href="https:\/\/a\.b" title="T">two<\/a>/)

  // A caret within the link is enough to change all of it. The new answer has no title, so the old
  // title goes too.
  select(editor, 'tw')
  answer('note:1')
  await editLink(session)
  expect(showPromptDialog).toHaveBeenLastCalledWith(expect.objectContaining({ defaultValue: 'https://a.b "T"' }))
  expect(editor.getHTML()).toMatch(/<a [^>]*href="note:1">two<\/a>/)

  answer(' ')
  await editLink(session)
  expect(editor.getHTML()).not.toContain('<a')
})

// Null is the answer of a cancelled dialog. The typed letter must land behind "two" instead of
// replacing the selection.
it('selected text stays when the user writes on after closing the dialog', async () => {
  const { editor, session } = openEditor(doc(p('one two three')))
  select(editor, 'two', true)
  showPromptDialog.mockResolvedValueOnce(null)
  await editLink(session)
  type(editor, 's')
  expect(editor.getText()).toBe('one twos three')
})

it('text typed after linking is outside of the link, and the caret stays when a link is changed or removed', async () => {
  const { editor, session } = openEditor(doc(p('one two three')))
  select(editor, 'two', true)
  showPromptDialog.mockResolvedValueOnce('a.b')
  await editLink(session)
  type(editor, 's')
  expect(outline(editor)).toBe('paragraph("one ", link("two"), "s three")')

  select(editor, 'tw')
  showPromptDialog.mockResolvedValueOnce('c.d')
  await editLink(session)
  type(editor, 'x')
  removeLink(session)
  type(editor, 'y')
  // By the menu of a hovered link, with the caret elsewhere.
  showPromptDialog.mockResolvedValueOnce('c.d')
  // With a given range, the earlier selection is kept: "one" is linked, but "z" still lands behind
  // the "y" typed before.
  await editLink(session, { from: 1, to: 4 })
  type(editor, 'z')
  expect(outline(editor)).toBe('paragraph(link("one"), " twxyzos three")')
})
