/*
 * Checks the size of nodes, both while a text is being typed and with markers. The first test
 * renders a node from the real layout with mocked actions, then reads its inline styles and the
 * calls that typing causes. The second asks the size function directly.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import type { TFunction } from 'i18next'
import { afterEach, expect, it, vi } from 'vitest'
import { createDocument } from '../document'
import { computeMindMapLayout, mindMapNodeSize } from '../layout/layout'
import { MindMapNodeView, type NodeActions } from './MindMapNodeView'

afterEach(cleanup)

// The box grows from 80 to 260 pixels. To the left of its parent, it has to start at -180, so that
// its right edge stays at -180 + 260 = 80.
it.each([
  ['to the right', false, 0],
  ['away from its parent', true, -180],
])('a node grows %s with what is typed, as wide as it will be, and no other one moves', (_, isLeftOfParent, left) => {
  const [node] = computeMindMapLayout(createDocument('Hi'), null, 'right').nodes
  if (!node) throw new Error('no node')
  // Only these three actions exist, so a call of another one would make the test fail.
  const actions = { changeText: vi.fn(), bringInSight: vi.fn(), commit: vi.fn() }
  const flags = {
    selected: true,
    isEditing: true,
    match: undefined,
    isDropTarget: false,
    canWrite: true,
    isLeftOfParent,
  }
  render(
    <MindMapNodeView
      node={node}
      {...flags}
      actions={actions as unknown as NodeActions}
      t={((key: string) => key) as TFunction}
    />,
  )
  const field = screen.getByRole('textbox')
  const box = field.closest<HTMLElement>('[data-mindmap-node-id]')
  expect(box?.style).toMatchObject({ left: '0px', width: '80px' })
  fireEvent.change(field, { target: { value: 'Quite a lot of words, and more of them' } })
  // An empty height means that no inline height is set during editing.
  expect(box?.style).toMatchObject({ left: `${left}px`, width: '260px', height: '' })
  expect(actions.bringInSight).toHaveBeenCalledWith(expect.objectContaining({ x: left, width: 260 }))
  expect(actions.changeText).toHaveBeenLastCalledWith(node.id, 'Quite a lot of words, and more of them')
})

it('reserves space for markers beside short text', () => {
  // Comparing two widths of the same text leaves only the space for the marks. The last marker
  // name has no icon in the marker table.
  const widthOf = (marks: object) => mindMapNodeSize({ text: 'Doing', ...marks }).width
  expect(widthOf({ markers: ['done', 'pin', 'of another program'], note: 'Soon' }) - widthOf({})).toBe(48)
})
