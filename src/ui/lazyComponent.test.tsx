/*
 * Renders lazy components whose code arrives when the test decides, and checks what is on screen
 * before and after. The cases are a failed first load, a custom loading screen, and code that
 * arrives between rendering and the first effect.
 */
import { cleanup, render, screen } from '@testing-library/react'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { lazyComponent, lazyDialog } from './lazyComponent'

afterEach(cleanup)

it('loads the code of a menu again when it is opened after a failure', async () => {
  await changeLanguage('en')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const fetchCode = vi
    .fn()
    .mockRejectedValueOnce(new TypeError('no line'))
    .mockResolvedValue(({ open }: { open: boolean }) => open && <menu>Rename</menu>)
  const Menu = lazyDialog<{ open: boolean; onClose(): void }>(fetchCode)
  const page = render(<Menu open onClose={() => {}} />)
  await screen.findByText('This screen has not loaded')
  // The error dialog stays mounted while closed. Its effect notes the closing, and on reopening
  // calls `onRetry`, which fetches again because the failure has stored no component.
  page.rerender(<Menu open={false} onClose={() => {}} />)
  page.rerender(<Menu open onClose={() => {}} />)
  await screen.findByText('Rename')
})

const Note = () => <p>Written</p>
const LoadingNote = () => <header>Loading note</header>
const BackHeader = () => <header>Back</header>

it('shows a loading screen that has its own header without a second one', async () => {
  const LazyNote = lazyComponent(async () => Note, { Waiting: LoadingNote, Header: BackHeader })
  const { container } = render(<LazyNote />)
  expect(container.textContent).toBe('Loading note')
  await screen.findByText('Written')
})

it('shows a component whose code arrives right after the first render', async () => {
  let arrive = (_code: typeof Note) => {}
  const LazyNote = lazyComponent(() => new Promise<typeof Note>((resolve) => (arrive = resolve)))
  // Calls the fetch function at once, so that `arrive` is the real `resolve` before anything
  // renders.
  void LazyNote.load()
  // Unlike `render`, this runs effects in a later task, as on a page.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false)
  const container = document.createElement('div')
  const root = createRoot(container)
  // The ref runs on commit, before the component's effect: the first render still finds no code,
  // the effect does and must trigger another render.
  root.render(
    <div ref={() => arrive(Note)}>
      <LazyNote />
    </div>,
  )
  await vi.waitFor(() => expect(container.textContent).toBe('Written'))
  root.unmount()
  vi.unstubAllGlobals()
})
