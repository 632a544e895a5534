/*
 * Checks that a saved picture replaces the right image even if the note changed in the meantime,
 * and tests the pure functions for history, coordinates and file names. The replacement tests run
 * on a real editor: they select an image, create its anchor, change the document and then replace.
 * The other tests need no editor or canvas, as they work on plain values.
 */
import type { Editor } from '@tiptap/core'
import type { NodeSelection } from '@tiptap/pm/state'
import { describe, expect, it } from 'vitest'
import { createPictureAnchor, replacePicture } from '../commands/replacePicture'
import { block, doc, openEditor, p } from '../testEditor'
import { isSvgImageSource, toEditedImageFile } from './editedFile'
import {
  clipRect,
  createDraftOperation,
  createEditHistory,
  type EditOperation,
  extendDraftOperation,
  isOperationMeaningful,
  normalizeCropRect,
  pointerToCanvasPoint,
  pushEditOperation,
  redoEditOperation,
  screenToCanvasLength,
  undoEditOperation,
} from './operations'

const picture = (src: string) => block('paragraph', { type: 'image', attrs: { src, width: 300, rotation: 90 } })
const pictures = ({ state }: Editor) => {
  const found: string[] = []
  // `void` makes the callback return undefined. Returning false would tell ProseMirror not to
  // visit the children of a node, and the images are inside paragraphs.
  state.doc.descendants((node) => void (node.type.name === 'image' && found.push(node.attrs.src)))
  return found.join(' ')
}

describe('replacing an image', () => {
  const begin = () => {
    const { editor, session } = openEditor(doc(p('text'), picture('/a'), picture('/b')))
    // The text paragraph takes positions 0 to 6 and the next one starts at 6, so the image "/a" is
    // at 7. Its paragraph ends at 9, which is the range deleted below.
    editor.commands.setNodeSelection(7)
    return {
      editor,
      session,
      anchor: createPictureAnchor(session),
      place: (editor.state.selection as NodeSelection).node,
    }
  }

  // Columns: name, change made after the anchor was created, whether the replacement should
  // succeed, and the image sources expected afterwards in document order.
  it.each<[string, (editor: Editor) => unknown, boolean, string]>([
    ['the note is unchanged', () => {}, true, '/new /b'],
    [
      'another image was added above',
      (editor) => editor.commands.insertContentAt(7, picture('/c')),
      true,
      '/c /new /b',
    ],
    ['the image was deleted', (editor) => editor.commands.deleteRange({ from: 6, to: 9 }), false, '/b'],
    [
      'the image was moved',
      (editor) =>
        editor.commands.deleteRange({ from: 6, to: 9 }) &&
        editor.commands.insertContentAt(editor.state.doc.content.size, picture('/a')),
      true,
      '/b /new',
    ],
    [
      'the image was replaced by another one',
      (editor) => editor.view.dispatch(editor.state.tr.setNodeAttribute(7, 'src', '/d')),
      false,
      '/d /b',
    ],
  ])('when %s', (_, change, isReplaced, expected) => {
    const { editor, session, anchor, place } = begin()
    // Makes sure that position 7 really is the first image, since the changes rely on these
    // positions.
    expect(place.attrs.src).toBe('/a')
    change(editor)
    expect(replacePicture(session, anchor, '/a', '/new')).toBe(isReplaced)
    expect(pictures(editor)).toBe(expected)
    // Where nothing was replaced, undo would revert the change made by the test instead.
    if (!isReplaced) return
    editor.commands.undo()
    expect(pictures(editor)).toContain('/a')
  })
})

it('operations can be undone and redone until something new is drawn', () => {
  const turn: EditOperation = { kind: 'rotate', degrees: 90 }
  const flip: EditOperation = { kind: 'flip', axis: 'vertical' }
  // reduce also passes an index and the array, which pushEditOperation ignores.
  let history = [turn, turn, flip].reduce(pushEditOperation, createEditHistory())
  history = undoEditOperation(undoEditOperation(history))
  // The flip was undone first, so it is at the bottom of the stack and the second turn is redone
  // before it.
  expect(history).toEqual({ operations: [turn], redoStack: [flip, turn] })
  expect(redoEditOperation(history).operations).toEqual([turn, turn])
  expect(pushEditOperation(history, flip).redoStack).toEqual([])
})

it('screen coordinates are converted to image pixels', () => {
  // The image is displayed at half its size, so screen lengths are doubled. The offset of `shown`
  // has to be subtracted first.
  const canvas = { width: 2000, height: 1000 }
  const shown = { left: 10, top: 20, width: 1000, height: 500 }
  // x is (260 - 10) × 2 = 500. y would be (2000 - 20) × 2 = 3960 and is limited to the image
  // height.
  expect(pointerToCanvasPoint({ clientX: 260, clientY: 2000 }, shown, canvas)).toEqual({ x: 500, y: 1000 })
  const mosaicWidth = screenToCanvasLength(36, canvas, shown)
  const draft = createDraftOperation('mosaic', { x: 0, y: 0 }, { color: '', lineWidth: 0, mosaicWidth })
  expect(draft).toMatchObject({ lineWidth: 72, blockSize: 24 })
  // A move of 0.3 pixels is below the threshold of 0.5, so no point is added.
  extendDraftOperation(draft, { x: 0.3, y: 0 })
  expect(draft).toMatchObject({ points: [{ x: 0, y: 0 }] })
  const arrow = createDraftOperation('arrow', { x: 0, y: 0 }, { color: '', lineWidth: 6, mosaicWidth })
  // The ends are about 1.41 pixels apart, less than the required 2.
  expect(isOperationMeaningful(extendDraftOperation(arrow, { x: 1, y: 1 }))).toBe(false)
  // The right edge is limited from 2500 to 2000, which leaves a width of 100. The next rectangle
  // is just 1 pixel wide and is rejected.
  expect(normalizeCropRect({ x: 1900, y: 5 }, { x: 2500, y: 50 }, canvas)).toMatchObject({ x: 1900, width: 100 })
  expect(normalizeCropRect({ x: 5, y: 5 }, { x: 6, y: 50 }, canvas)).toBeNull()
  expect(clipRect({ x: 1999, y: 0, width: 0, height: 9999 }, canvas)).toMatchObject({ width: 1, height: 1000 })
})

it('the edited image keeps name and type of its file; SVG is not supported', () => {
  const png = new Blob([''], { type: 'image/png' })
  expect(toEditedImageFile(png, ' photo.jpeg ').name).toBe('photo.png')
  expect(toEditedImageFile(png, '').name).toMatch(/^edited-image-\d+\.png$/)
  // Spaces, capitals and a query after the extension don't matter. A name inside the query or a
  // path without a dot doesn't count as SVG.
  expect([' /a/B.SVG?x=1', 'data:image/svg+xml,x', '/a.png?name=b.svg', '/svg'].map(isSvgImageSource)).toEqual([
    true,
    true,
    false,
    false,
  ])
})
