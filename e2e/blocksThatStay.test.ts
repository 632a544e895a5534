/*
 * Clicks blocks that aren't ordinary text in a note, then types, pastes and presses Shift+Enter,
 * and checks that the input lands below the block and replaces nothing. The note is created
 * through the API, with a numbered paragraph after each block. These paragraphs serve to find the
 * blocks and to prove that the text below survived.
 */
import type { Editor } from '@tiptap/core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { createWorld, editor, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const paragraph = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
const blocks = [
  { type: 'mathBlock', attrs: { latex: 'a^2' } },
  { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'a note' } },
  { type: 'horizontalRule' },
  { type: 'video', attrs: { src: '/api/attachments/none.mp4', kind: 'file' } },
]

it('keeps a clicked formula, footnote, divider or video, and the text below, on any following input', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const content = JSON.stringify({
    type: 'doc',
    content: [paragraph('First'), ...blocks.flatMap((block, index) => [block, paragraph(`below ${index}`)])],
  })
  const body = {
    notebookId: notebook?.id,
    title: 'Full of them',
    content,
    contentText: '',
    contentFormat: 'tiptap-json',
  }
  await world.request('/notes', { method: 'POST', body })
  const page = await world.open()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.locator('[role=option][data-note-id]', { hasText: 'Full of them' }).click()
  await editor(page).click()

  await page.evaluate(() => navigator.clipboard.writeText('pasted'))
  /** Input without key events, as from emoji panels and dictation; from the clipboard; and with Enter. */
  const ways = [
    () => page.keyboard.insertText('said'),
    () => page.keyboard.press('Control+v'),
    () => page.keyboard.press('Shift+Enter'),
  ]
  // Finds each block as the element directly before its numbered paragraph. The handles are taken
  // before any input, because new paragraphs will come between the two and the selector would then
  // find those.
  const found = await Promise.all(
    blocks.map((_, at) => page.locator(`.ProseMirror > :has(+ p:text-is("below ${at}"))`).elementHandle()),
  )
  // Two clicks on the same block would count as a double click.
  for (const write of ways) {
    for (const block of found) {
      await block?.click()
      await write()
    }
  }
  const names = () =>
    page.evaluate(() => {
      const surface = document.querySelector('.ProseMirror') as unknown as { editor: Editor }
      // Blocks without text appear under their type name, so empty paragraphs become "paragraph"
      // and are dropped below.
      return surface.editor.state.doc.children.map(({ type, textContent }) => textContent || type.name)
    })
  const written = (await names()).filter((name) => name !== 'paragraph')
  // "pasted" stands above "said" although it came later, since each input goes directly below the
  // clicked block.
  expect(written).toEqual([
    'First',
    ...blocks.flatMap(({ type }, index) => [
      type,
      expect.stringMatching(/pasted/),
      expect.stringMatching(/said/),
      `below ${index}`,
    ]),
  ])
})
