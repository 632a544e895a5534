import { fireEvent, render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import { importNotes } from '@/import/importService'
import { AppProvider } from '@/shell/store'
import { FileImportPanel } from './FileImportPanel'

vi.mock('@/import/importService', async (original) => ({
  ...(await original<typeof import('@/import/importService')>()),
  importNotes: vi.fn(),
}))

it('after an import that broke off, sends only what is missing', async () => {
  await changeLanguage('en')
  const target = { workspaceId: 'other', name: 'Team' } as Parameters<typeof FileImportPanel>[0]['target']
  const { container } = render(<FileImportPanel method="generic" target={target} />, { wrapper: AppProvider })
  const files = ['a', 'b'].map((name) => new File([`# ${name}`], `${name}.md`))
  fireEvent.change(container.querySelector('input[type=file]') as Element, { target: { files } })
  const run = vi.mocked(importNotes)
  run.mockImplementationOnce(async ([first]) => ({ success: false, count: 1, lost: [], stored: [first] }) as never)
  run.mockResolvedValueOnce({ success: true, count: 1, lost: ['a picture'], stored: [] } as never)

  fireEvent.click(await screen.findByRole('button', { name: /Import 2/ }))
  fireEvent.click(await screen.findByRole('button', { name: /Import 1/ }))
  await screen.findByText(/Team/)
  await screen.findByText(/a picture/)
  const sent = run.mock.calls.map(([records]) => records.filter(({ selected }) => selected).map(({ title }) => title))
  expect(sent).toEqual([['a', 'b'], ['b']])
  expect(run.mock.calls[0]?.[3]).toMatchObject({ perFileNotebook: true, workspaceId: 'other' })
})
