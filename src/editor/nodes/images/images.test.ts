/*
 * Checks the image helpers and the image's node view together, through an editor that holds one
 * image in a paragraph. The paragraph opens at position 0, so the image is at position 1, where
 * the cases select it and read its attributes back. Pointer and error events are dispatched by
 * hand and `fetch` is stubbed where an answer matters. Stubs are global, so a case that sets them
 * also removes them at its end.
 */
import { NodeSelection } from '@tiptap/pm/state'
import { expect, it, vi } from 'vitest'
import { imageTransformCss } from '@/content/schema/image'
import { isServerOffline } from '@/lib/serverOffline'
import { doc, openEditor } from '../../testEditor'
import { fetchImageAsLocalUrl, isOwnAttachment } from './imageSource'
import { flipSelectedImage, resizeSelectedImage, rotateSelectedImage } from './imageTransforms'
import { computeDragWidth } from './resizeImage'

/**
 * `attrs` is spread last, so a case can replace the embedded `src` with an address that has to be
 * fetched.
 */
const picture = (attrs = {}) =>
  openEditor(
    doc({ type: 'paragraph', content: [{ type: 'image', attrs: { src: 'data:image/png;base64,AA', ...attrs } }] }),
  )

it('each rotation and resize is a separate undo step, and the image stays selected', () => {
  const { editor, session } = picture()
  editor.commands.setNodeSelection(1)
  // From 0 the two turns give 270 and then 180. The flip negates the angle, and -180 normalizes to
  // 180 again, so only `flipX` changes. The width of 320 is half of the 640 that
  // `resizeSelectedImage` falls back to when the editor has no measured width.
  rotateSelectedImage(session, -90)
  rotateSelectedImage(session, -90)
  flipSelectedImage(session)
  resizeSelectedImage(session, 0.5)
  const attrs = () => editor.state.doc.nodeAt(1)?.attrs
  expect(attrs()).toMatchObject({ rotation: 180, flipX: true, width: 320 })
  expect(editor.state.selection).toBeInstanceOf(NodeSelection)
  // The steps follow each other without a pause, which the history would normally merge into one.
  // Each undo must therefore take back exactly one of them, the latest first.
  editor.commands.undo()
  expect(attrs()).toMatchObject({ rotation: 180, flipX: true, width: null })
  editor.commands.undo()
  expect(attrs()).toMatchObject({ rotation: 180, flipX: false })
  editor.commands.undo()
  expect(attrs()).toMatchObject({ rotation: 270 })
})

it('a rotated image is mirrored as displayed, and two flips restore it', () => {
  const { editor, session } = picture({ rotation: 90 })
  editor.commands.setNodeSelection(1)
  const look = () =>
    imageTransformCss(editor.state.doc.nodeAt(1)?.attrs.rotation, editor.state.doc.nodeAt(1)?.attrs.flipX)
  // The first flip turns 90 into -90, which is 270, and the second turns 270 back into 90 while
  // `flipX` returns to false.
  flipSelectedImage(session)
  expect(look()).toBe('rotate(270deg) scaleX(-1)')
  flipSelectedImage(session)
  expect(look()).toBe('rotate(90deg)')
})

// Each drag starts at x = 10 with a width of 300. An east corner adds the distance and a west
// corner subtracts it, so the last two rows reach 9300 and -8700 and are clamped to 4000 and 40.
it.each([
  ['se', 100, false, 400],
  ['se', 100, true, 500],
  ['nw', 100, false, 200],
  ['ne', 9000, false, 4000],
  ['sw', 9000, false, 40],
] as const)('a corner %s moved by %i gives the width', (corner, way, isSymmetric, width) => {
  expect(computeDragWidth({ startX: 10, startWidth: 300, corner }, 10 + way, isSymmetric)).toBe(width)
})

it('a drag saves the width once, and not at all if the note has become read-only', () => {
  const { editor } = picture({ width: 300, height: 90 })
  editor.commands.setNodeSelection(1)
  // Presses and moves, then returns the release as a function, so that a case can change the
  // editor while the drag is still running.
  const drag = () => {
    const corner = editor.view.dom.querySelector('[data-corner="se"]')
    const at = (type: string, clientX: number) =>
      new PointerEvent(type, { clientX, isPrimary: true, bubbles: true, pointerId: 1 })
    corner?.dispatchEvent(at('pointerdown', 0))
    // The move goes to `window`, where the drag listens after the press. It gives 300 + 50.4 =
    // 350.4, which is rounded to 350 only on release.
    window.dispatchEvent(at('pointermove', 50.4))
    return () => window.dispatchEvent(at('pointerup', 50.4))
  }
  const changed = vi.fn()
  editor.on('update', changed)
  drag()()
  expect(editor.state.doc.nodeAt(1)?.attrs).toMatchObject({ width: 350, height: null })
  expect(changed).toHaveBeenCalledTimes(1)
  const release = drag()
  // The second argument keeps `setEditable` from emitting an update of its own, which `changed`
  // would count as a save.
  editor.setEditable(false, false)
  release()
  expect(changed).toHaveBeenCalledTimes(1)
})

it('the session token is sent only to the own server', () => {
  const path = '/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d'
  // The second address has a valid attachment path but a foreign origin, and the third has no
  // attachment id: either is enough to refuse it.
  expect([path, `https://other.test${path}`, 'https://other.test/a.png'].map(isOwnAttachment)).toEqual([
    true,
    false,
    false,
  ])
})

it('an SVG gets no address at which its scripts could run with the origin of the application', async () => {
  // Builds a new `Response` for each call, because a body can be read only once.
  const answer = (type: string) => async () => new Response('<svg/>', { headers: { 'Content-Type': type } })
  const addressOf = async (type: string) => {
    vi.stubGlobal('fetch', answer(type))
    return (await fetchImageAsLocalUrl('/picture')).slice(0, 5)
  }
  expect([await addressOf('image/png'), await addressOf('image/svg+xml')]).toEqual(['blob:', 'data:'])
  vi.unstubAllGlobals()
})

it.each([
  ['its description', { src: '/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d', alt: 'Barrel' }, 'Barrel'],
  [
    'no address for an attachment',
    { src: 'https://notes.test/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d' },
    undefined,
  ],
  ['its address for a web image', { src: 'https://other.test/barel.png' }, 'https://other.test/barel.png'],
])('the placeholder of a missing image shows %s', async (_, attrs, message) => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.stubGlobal('fetch', async () => new Response('', { status: 404 }))
  const { editor } = picture(attrs)
  // Starts the failure path directly, whether or not the test's DOM loads images.
  editor.view.dom.querySelector('.resizable-image-wrapper > img')?.dispatchEvent(new Event('error'))
  const note = await vi.waitUntil(() => editor.view.dom.querySelector('.image-node-failed'))
  // `undefined` means that there is no `small` element at all, not that it is empty.
  expect(note.querySelector('small')?.textContent).toBe(message)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('an image that failed to load is requested again once the server is reachable', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const fetchImage = vi.fn(async () => new Response('', { status: 502 }))
  vi.stubGlobal('fetch', fetchImage)
  // Set before the editor opens, so the image already fails while the server counts as offline.
  isServerOffline.set(true)
  const { editor } = picture({ src: '/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d' })
  const findNotice = () => editor.view.dom.querySelector('.image-node-failed')
  await vi.waitUntil(findNotice)
  // The number of requests made so far is not fixed, so the case only waits for it to grow.
  const requestCount = fetchImage.mock.calls.length
  isServerOffline.set(false)
  // The notice must go as soon as the store changes, without waiting for the new request to be
  // answered.
  expect(findNotice()).toBeNull()
  await vi.waitUntil(() => fetchImage.mock.calls.length > requestCount)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('an image that fails after its note was closed is not waiting for the server', () => {
  const { editor } = picture({ src: 'https://example.com/late.png' })
  // Found before `destroy`, since the case still needs the detached element to send it a late
  // error.
  const wrapper = editor.view.dom.querySelector('.resizable-image-wrapper')
  editor.destroy()
  wrapper?.querySelector('img')?.dispatchEvent(new Event('error'))
  expect(wrapper?.querySelector('.image-node-failed')).toBeNull()
})
