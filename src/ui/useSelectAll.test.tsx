/*
 * Presses Ctrl+A on various elements and compares the text that is selected afterwards. Each
 * `Text` registers itself with the hook, so several of them compete for the same key.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { useRef } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { useSelectAll } from './useSelectAll'

function Text({ children, isMain = false }: { children: string; isMain?: boolean }) {
  const text = useRef<HTMLParagraphElement>(null)
  useSelectAll(() => text.current, { isMain })
  return <p ref={text}>{children}</p>
}

beforeEach(() => {
  // jsdom has no layout and returns no rectangles, so the hook would take every text for hidden.
  vi.spyOn(Element.prototype, 'getClientRects').mockReturnValue([{}] as unknown as DOMRectList)
  // The selection belongs to the document and would carry over into the next test.
  getSelection()?.removeAllRanges()
})

const pressSelectAll = (target: Element) => {
  fireEvent.keyDown(target, { key: 'a', ctrlKey: true })
  return getSelection()?.toString()
}

it('selects the text that contains the selection, else the main one', () => {
  render(
    <>
      <Text isMain>note</Text>
      <Text>reference</Text>
      <input />
      <button type="button">Pin</button>
    </>,
  )
  expect(pressSelectAll(screen.getByRole('textbox'))).toBe('')
  expect(pressSelectAll(screen.getByRole('button'))).toBe('note')
  // With the caret in this text, the main one gives way.
  getSelection()?.collapse(screen.getByText('reference'), 0)
  expect(pressSelectAll(document.body)).toBe('reference')
})

it('selects no text behind a dialog', () => {
  const { rerender } = render(<Text isMain>note</Text>)
  rerender(
    <>
      <Text isMain>note</Text>
      <div role="dialog">
        <Text isMain>old version</Text>
      </div>
    </>,
  )
  // Both texts are main ones, but the first is outside of the dialog.
  expect(pressSelectAll(document.body)).toBe('old version')
  rerender(
    <>
      <Text isMain>note</Text>
      <div role="dialog" />
    </>,
  )
  getSelection()?.removeAllRanges()
  // The dialog has no text of its own, and the note behind it still isn't selected.
  expect(pressSelectAll(document.body)).toBe('')
})
