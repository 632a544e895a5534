/*
 * Runs real conversions through the worker queue and checks their results, and that one busy
 * account doesn't hold up another.
 */
import { expect, test } from 'vitest'
import { convertText } from './contentWorker'
import { currentClient } from './scheduler'

test('converts texts between formats in a worker thread', async () => {
  const markdown = '# 计划\n\n- [x] **bold** and $x^2$\n\n```ts\nconst a = 1\n```'
  const rich = await convertText({ text: markdown, to: 'tiptap-json' })
  expect(JSON.parse(rich.content).content.map(({ type }: { type: string }) => type)).toEqual([
    'heading',
    'taskList',
    'codeBlock',
  ])
  const back = await convertText({ text: rich.content, to: 'markdown' })
  expect(back.content.trim()).toBe(markdown)
  // The picture must survive, while the script and the event handlers must not.
  const page = '<p onclick="x()">a <img src="/api/attachments/a.png" onerror="x()"><script>x()</script></p>'
  expect((await convertText({ text: page, from: 'html', to: 'markdown' })).content.trim()).toBe(
    'a ![](/api/attachments/a.png)',
  )
  const video = '<p>a</p><iframe src="https://vimeo.com/12"></iframe>'
  expect((await convertText({ text: video, from: 'html', to: 'markdown' })).content).toContain('vimeo.com/12')
  // An unknown node type has to fail rather than give an empty text.
  await expect(convertText({ text: '{"type":"nothing"}', from: 'tiptap-json', to: 'markdown' })).rejects.toThrow()
})

test('takes the jobs of several accounts in turns', async () => {
  const order: string[] = []
  const convert = (userId: string) =>
    currentClient.run(userId, () =>
      convertText({ text: '<p>x</p>', from: 'html', to: 'markdown' }).then(() => order.push(userId)),
    )
  // Ten jobs are queued before alice's. In order of arrival she would finish at index 10; taking
  // turns lets at most two others finish first.
  const many = Array.from({ length: 10 }, () => convert('mallory'))
  await Promise.all([...many, convert('alice')])
  expect(order.indexOf('alice')).toBeLessThan(3)
})
