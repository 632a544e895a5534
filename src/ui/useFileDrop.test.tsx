/*
 * Sends drag events to a field inside the drop area, from where they bubble to the handlers of the
 * hook. The label of the field shows whether files are over the area.
 */
import { createEvent, fireEvent, render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { useFileDrop } from './useFileDrop'

function Area({ onFiles }: { onFiles(files: readonly File[]): void }) {
  const { isOver, handlers } = useFileDrop(onFiles)
  return (
    <div {...handlers}>
      <input aria-label={isOver ? 'over' : 'idle'} />
    </div>
  )
}

it('takes dropped files, and leaves dropped text to the field', () => {
  const onFiles = vi.fn()
  render(<Area onFiles={onFiles} />)
  const field = screen.getByRole('textbox')
  const isPrevented = (kind: 'dragEnter' | 'dragLeave' | 'drop', types: string[], files: File[] = []) => {
    const event = createEvent[kind](field, { dataTransfer: { types, files } })
    fireEvent(field, event)
    // Tells whether the hook took the event; if not, the browser's default applies.
    return event.defaultPrevented
  }
  expect([isPrevented('drop', ['text/plain']), onFiles.mock.calls]).toEqual([false, []])
  const file = new File(['a'], 'a.png')
  isPrevented('dragEnter', ['Files'])
  isPrevented('dragEnter', ['Files'])
  isPrevented('dragLeave', ['Files'])
  // Two enters and one leave give a depth of 1, so the files are still over the area.
  expect(field.getAttribute('aria-label')).toBe('over')
  expect([isPrevented('drop', ['Files'], [file]), onFiles.mock.calls]).toEqual([true, [[[file], []]]])
  expect(field.getAttribute('aria-label')).toBe('idle')
})
