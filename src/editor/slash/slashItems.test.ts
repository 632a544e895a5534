import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Attachment } from '@/api/records'
import { doc, openEditor, outline, p, type } from '../testEditor'
import { buildSlashCommandItems } from './slashItems'

vi.mock('@/platform/pickFile', () => ({ pickFile: async () => new File(['picture'], 'a.png', { type: 'image/png' }) }))
vi.mock('@/shell/feedback', async (importOriginal) => ({
  ...(await importOriginal<typeof import('@/shell/feedback')>()),
  showPromptDialog: async () => 'https://example.com/a.mp4',
}))

const insertedNodes = {
  heading1: 'heading',
  bulletList: 'bulletList',
  orderedList: 'orderedList',
  taskList: 'taskList',
  blockquote: 'blockquote',
  codeBlock: 'codeBlock',
  mermaid: 'codeBlock',
  math: 'mathBlock',
  footnote: 'footnoteDefinition',
  horizontalRule: 'horizontalRule',
  link: 'link',
  image: 'image',
  video: 'video',
  table: 'table',
}

it.each(Object.entries(insertedNodes))('redoes "%s" with the text written after it', async (id, node) => {
  vi.spyOn(api.attachments, 'upload').mockResolvedValue({ url: '/api/attachments/1' } as Attachment)
  const { editor, session } = openEditor(doc(p()))
  type(editor, 'one ')
  buildSlashCommandItems((key) => key)
    .find((item) => item.id === id)
    ?.action(session)
  await vi.waitFor(() => expect(outline(editor)).toContain(node))
  type(editor, 'after\nend')
  const written = editor.getJSON()
  while (editor.commands.undo());
  expect(outline(editor)).toBe('paragraph')
  while (editor.commands.redo());
  expect(editor.getJSON()).toEqual(written)
})
