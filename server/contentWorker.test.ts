/*
 * Sends texts through the worker from Markdown to editor JSON and back, then from HTML to
 * Markdown, and ends with JSON that must be refused.
 */
import { expect, test } from 'vitest'
import { convertText } from './contentWorker'

test('texts change their format beside the server', async () => {
  const markdown = '# 计划\n\n- [x] **bold** and $x^2$\n\n```ts\nconst a = 1\n```'
  const rich = await convertText({ text: markdown, to: 'tiptap-json' })
  expect(JSON.parse(rich.content).content.map(({ type }: { type: string }) => type)).toEqual([
    'heading',
    'taskList',
    'codeBlock',
  ])
  // `from` is left out, so the format has to be recognized from the text itself.
  const back = await convertText({ text: rich.content, to: 'markdown' })
  expect(back.content.trim()).toBe(markdown)
  const page = '<p onclick="x()">a <img src="/api/attachments/a.png" onerror="x()"><script>x()</script></p>'
  expect((await convertText({ text: page, from: 'html', to: 'markdown' })).content.trim()).toBe(
    'a ![](/api/attachments/a.png)',
  )
  await expect(convertText({ text: '{"type":"nothing"}', from: 'tiptap-json', to: 'markdown' })).rejects.toThrow()
})
