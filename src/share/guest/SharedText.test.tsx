/*
 * Tests the rendered text of a shared note through the DOM: completeness of long Markdown, jumps
 * to headings, and links to other notes. The cases render `SharedText` directly with small inline
 * notes and no server.
 */
import { cleanup, fireEvent, render, waitFor } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { SharedText } from './SharedText'
import { LinkTitles } from './text/SharedMarkdown'

afterEach(cleanup)

// Each row pairs a word for the test name with the event that must bring in the rest of the text.
it.each([
  ['printed', () => fireEvent(window, new Event('beforeprint'))],
  ['selected', () => fireEvent.keyDown(document.body, { key: 'a', ctrlKey: true })],
])('a long Markdown text is complete when it is %s right after its beginning appeared', (_, act) => {
  // Gives every element one box, because a test DOM without layout reports none.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList)
  const content = Array.from({ length: 1500 }, (_, index) => `Line ${index}`).join('\n\n')
  const page = render(<SharedText note={{ content, contentFormat: 'markdown' }} onRendered={() => {}} />)
  expect(page.queryByText('Line 1499')).toBeNull()
  act()
  // Throws if the line is missing. There is no waiting here on purpose: printing and selecting
  // take the page as it is right after the event.
  page.getByText('Line 1499')
})

it('scrolls to the heading of a link, even if the page has another element with its id', async () => {
  // The first link is the percent-encoded form of 结尾, so it has to be decoded. The second shares
  // its id with the wrapping `div`, which must not be chosen.
  const content = '[go](#%E7%BB%93%E5%B0%BE) [up](#root)\n\n# Root\n\n## 结尾'
  const page = render(
    <div id="root">
      <SharedText note={{ content, contentFormat: 'markdown' }} onRendered={() => {}} />
    </div>,
  )
  const reached: (string | null)[] = []
  // Records the text of the element that is scrolled to. A regular function is needed, since
  // `this` is that element.
  Element.prototype.scrollIntoView = function (this: Element) {
    reached.push(this.textContent)
  }
  for (const name of ['go', 'up']) (await page.findByText(name)).click()
  expect(reached).toEqual(['结尾', 'Root'])
})

it.each(['markdown', 'tiptap-json'] as const)('links only to notes that the reader may open: %s', async (format) => {
  // Only the first id is put into `LinkTitles` below, so only its link may keep an address.
  const [own, other] = ['11111111-1111-4111-8111-111111111111', '22222222-2222-4222-8222-222222222222']
  const link = (id: string, text: string) => ({
    type: 'text',
    text,
    marks: [{ type: 'link', attrs: { href: `note:${id}` } }],
  })
  const content = [{ type: 'paragraph', content: [link(own, 'here'), link(other, 'elsewhere')] }]
  const text = { markdown: `[here](note:${own})[elsewhere](note:${other})`, 'tiptap-json': { type: 'doc', content } }
  const copy = { content: format === 'markdown' ? text.markdown : JSON.stringify(text[format]), contentFormat: format }
  const page = render(
    <LinkTitles value={new Map([[own, 'This note']])}>
      <SharedText note={copy} onRendered={() => {}} />
    </LinkTitles>,
  )
  const here = await page.findByText('here')
  // Waits, because links are disabled in an effect after the text appears.
  await waitFor(() => expect(page.getByText('elsewhere').closest('[href]')).toBeNull())
  expect(here.closest('[href]')).not.toBeNull()
  // Must be cancelable, or `defaultPrevented` would stay false whatever the handler does.
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  here.dispatchEvent(click)
  expect(click.defaultPrevented).toBe(true)
})
