import { cleanup, render, waitFor } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { SharedText } from './SharedText'
import { LinkTitles } from './text/SharedMarkdown'

afterEach(cleanup)

it('renders the beginning of a long text first, with its formulas, then the rest', async () => {
  const paragraph = (...content: object[]) => ({ type: 'paragraph', content })
  const lines = Array.from({ length: 1000 }, (_, index) => paragraph({ type: 'text', text: `Line ${index}` }))
  const formula = paragraph({ type: 'mathInline', attrs: { latex: 'a^2' } })
  const copy = { content: JSON.stringify({ type: 'doc', content: [formula, ...lines] }), contentFormat: 'tiptap-json' }
  const counts: number[] = []
  const onDrawn = vi.fn((text: HTMLElement) => void counts.push(text.childElementCount))
  const { container } = render(<SharedText note={copy as never} onRendered={onDrawn} />)

  await waitFor(() => expect(onDrawn).toHaveBeenCalledTimes(2))
  expect(counts[0]).toBeLessThan(900)
  expect(counts[1]).toBe(1001)
  expect(container.querySelector('.shared-note-content')?.lastChild?.textContent).toBe('Line 999')
  await waitFor(() => expect(container.querySelector('.katex')).not.toBeNull())
})

it('scrolls to the heading of a link, even if the page has another element with its id', async () => {
  const content = '[go](#%E7%BB%93%E5%B0%BE) [up](#root)\n\n# Root\n\n## 结尾'
  const page = render(
    <div id="root">
      <SharedText note={{ content, contentFormat: 'markdown' }} onRendered={() => {}} />
    </div>,
  )
  const reached: (string | null)[] = []
  Element.prototype.scrollIntoView = function (this: Element) {
    reached.push(this.textContent)
  }
  for (const name of ['go', 'up']) (await page.findByText(name)).click()
  expect(reached).toEqual(['结尾', 'Root'])
})

it.each(['markdown', 'tiptap-json'] as const)('links only to notes that the reader may open: %s', async (format) => {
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
  await waitFor(() => expect(page.getByText('elsewhere').closest('[href]')).toBeNull())
  expect(here.closest('[href]')).not.toBeNull()
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  here.dispatchEvent(click)
  expect(click.defaultPrevented).toBe(true)
})
