/*
 * Tests the viewer through its visible texts, buttons and pointer events, and the swipe detection
 * directly as a function. The viewer tests cover the zoom limits, the rotation of each image and
 * what a click or tap does in and outside of a gallery.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { noteZoom, PictureViewer } from './PictureViewer'
import { detectHorizontalSwipe } from './pictureGestures'

afterEach(cleanup)

/**
 * The viewer's image is found by `draggable="false"`, so this attribute must stay on it.
 */
const shown = () => document.querySelector<HTMLImageElement>('img[draggable="false"]') as HTMLImageElement
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }))

it('limits the zoom, switches images, and rotates each image separately', async () => {
  // The buttons are found by their English names.
  await changeLanguage('en')
  // The first and last image share a URL, to show that rotations belong to the position and not to
  // the URL.
  const pictures = [{ src: '/a.png' }, { src: '/b.png', rotation: 90, flipX: true }, { src: '/a.png' }]
  render(<PictureViewer pictures={pictures} zoom={noteZoom} onClose={() => {}} />)

  // From 100%, 16 steps of 25% reach 500%, and the other 4 must have no effect.
  for (let times = 0; times < 20; times += 1) await press('Zoom in')
  expect(screen.getByText('500%')).toBeTruthy()
  // 22 steps would go down by 550%, more than the 490% between the limits.
  for (let times = 0; times < 22; times += 1) await press('Zoom out')
  expect(screen.getByText('10%')).toBeTruthy()

  await press('Rotate left')
  expect(screen.getByText('270°')).toBeTruthy()
  // The step also resets the zoom from 10% to 100%.
  await userEvent.keyboard('{ArrowRight}')
  expect(screen.getByText('2 / 3')).toBeTruthy()
  expect(screen.getByText('100%')).toBeTruthy()
  expect(shown().style.transform).toContain('rotate(90deg) scaleX(-1)')
  await press('Next image')
  // The same URL as the first image, which was turned to 270°, but with no rotation added here.
  expect(screen.getByText('0°')).toBeTruthy()
  expect(screen.getByRole('button', { name: 'Next image' })).toHaveProperty('disabled', true)
})

it('stays open on a click on the image, closes on a click beside it or a tap, and toggles the controls of a gallery on a tap', async () => {
  const onClose = vi.fn()
  const { unmount } = render(<PictureViewer pictures={[{ src: '/a.png' }]} zoom={noteZoom} onClose={onClose} />)
  await userEvent.click(shown())
  // A wrong close would be reported with a delay, so checking at once would prove nothing.
  await new Promise((done) => setTimeout(done, 20))
  expect(onClose).not.toHaveBeenCalled()
  await userEvent.click(shown().parentElement as HTMLElement)
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  unmount()

  render(<PictureViewer pictures={[{ src: '/a.png' }]} zoom={noteZoom} onClose={onClose} />)
  const finger = { pointerId: 3, pointerType: 'touch' }
  // A finger that moves 20 px no longer taps, one that moves 10 px still does.
  for (const [distance, closes] of [
    [20, false],
    [10, true],
  ] as const) {
    fireEvent.pointerDown(shown(), { ...finger, clientX: 100, clientY: 100 })
    fireEvent.pointerMove(shown(), { ...finger, clientX: 100 + distance, clientY: 100 })
    fireEvent.pointerUp(shown(), { ...finger, clientX: 100 + distance, clientY: 100 })
    fireEvent.click(shown())
    // The count includes the call from the mouse test above, as the mock is shared.
    if (closes) await waitFor(() => expect(onClose).toHaveBeenCalledTimes(2))
    else expect(onClose).toHaveBeenCalledOnce()
  }
  cleanup()

  render(<PictureViewer pictures={[{ src: '/a.png' }]} zoom={noteZoom} isGallery onClose={onClose} />)
  const close = screen.getByRole('button', { name: 'Close' })
  fireEvent.pointerDown(shown(), finger)
  fireEvent.pointerUp(shown(), finger)
  fireEvent.click(shown())
  // In a gallery the tap hides the controls instead of closing the viewer.
  expect(close.closest('[inert]')).toBeTruthy()
})

// A movement to the left steps forward. 47 px are too short, and 60 px count only if the vertical
// part is smaller, as 50 is.
it.each([
  [-47, 0, 0],
  [-60, 60, 0],
  [-60, 50, 1],
  [60, 10, -1],
])('detects a swipe by %d, %d as step %d', (x, y, step) => {
  expect(detectHorizontalSwipe({ x: 0, y: 0 }, { x, y })).toBe(step)
})
