import { cleanup, render, screen } from '@testing-library/react'
import { afterEach, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { lazyDialog } from './lazyComponent'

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
  page.rerender(<Menu open={false} onClose={() => {}} />)
  page.rerender(<Menu open onClose={() => {}} />)
  await screen.findByText('Rename')
})
