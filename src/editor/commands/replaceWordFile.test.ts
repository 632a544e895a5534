/*
 * Runs relinkWordFile on small notes and compares the result as one string per top-level block,
 * with text that links to the new file put in brackets. Each case then undoes the change once and
 * expects the original HTML back.
 */
import { expect, it } from 'vitest'
import { openEditor } from '../testEditor'
import { relinkWordFile } from './replaceWordFile'

const old = 'aaaaaaaa-0000-4000-8000-000000000000'
const stored = {
  attachmentId: 'b',
  url: '/api/attachments/b',
  filename: 'Plan 2.docx',
  size: 2048,
  title: 'Plan 2',
}

const link = (text: string) => `<a href="/api/attachments/${old}">${text}</a>`

it.each([
  [
    'keeps the text around the link, and link texts written by the user',
    `<p>before</p><p>see 📎 ${link('Plan.docx (1 KB)')} or ${link('the <strong>plan</strong>')}</p><p>after</p>`,
    ['before', 'see 📎 [Plan 2.docx (2.0 KB)] or [the ][plan]', 'after'],
  ],
  [
    'renames a note that contains only the title and the link',
    `<h1>Plan</h1><p>${link('📎 Plan.docx (1 KB)')}</p>`,
    ['Plan 2', '[📎 Plan 2.docx (2.0 KB)]'],
  ],
  [
    'keeps the title of a note with other text',
    `<h1>Plan</h1><p>My ${link('Plan.docx')}</p>`,
    ['Plan', 'My [Plan 2.docx (2.0 KB)]'],
  ],
])('%s, and one undo restores the old file', (_, html, expected) => {
  const { editor } = openEditor(html)
  const before = editor.getHTML()
  expect(relinkWordFile(editor, old, stored)).toBe(true)
  const blocks: string[] = []
  editor.state.doc.forEach((block) => {
    let text = ''
    block.forEach((node) => {
      const href = node.marks.find(({ type }) => type.name === 'link')?.attrs.href
      // Brackets go around each text node, not each link, so the partly bold link reads [the
      // ][plan]. A link still at the old address gets no brackets and fails the comparison.
      text += href === stored.url ? `[${node.text}]` : node.text
    })
    blocks.push(text)
  })
  expect(blocks).toEqual(expected)
  editor.commands.undo()
  expect(editor.getHTML()).toBe(before)
  // The undo has brought the old link back, so false here comes from the unknown id alone.
  expect(relinkWordFile(editor, 'cccccccc-0000-4000-8000-000000000000', stored)).toBe(false)
})
