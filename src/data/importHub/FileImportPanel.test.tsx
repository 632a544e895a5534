import { fireEvent, render, screen } from '@testing-library/react'
import { strToU8, zipSync } from 'fflate'
import { useEffect } from 'react'
import { expect, it, vi } from 'vitest'
import type { Notebook } from '@/api/records'
import { changeLanguage } from '@/i18n'
import { importNotes } from '@/import/importService'
import { AppProvider, useAppActions } from '@/shell/store'
import { FileImportPanel } from './FileImportPanel'

vi.mock('@/import/importService', async (original) => ({
  ...(await original<typeof import('@/import/importService')>()),
  importNotes: vi.fn(),
}))

it('only sends missing files after an interrupted import', async () => {
  await changeLanguage('en')
  const target = { workspaceId: 'other', name: 'Team' } as Parameters<typeof FileImportPanel>[0]['target']
  const { container } = render(<FileImportPanel method="generic" target={target} />, { wrapper: AppProvider })
  const files = ['a', 'b'].map((name) => new File([`# ${name}`], `${name}.md`))
  fireEvent.change(container.querySelector('input[type=file]') as Element, { target: { files } })
  const run = vi.mocked(importNotes)
  run.mockImplementationOnce(async ([first]) => ({ success: false, count: 1, problems: [], stored: [first] }) as never)
  run.mockResolvedValueOnce({ success: true, count: 1, problems: ['a picture'], stored: [] } as never)

  fireEvent.click(await screen.findByRole('button', { name: /Import 2/ }))
  fireEvent.click(await screen.findByRole('button', { name: /Import 1/ }))
  await screen.findByText(/Team/)
  await screen.findByText(/a picture/)
  const sent = run.mock.calls.map(([records]) => records.filter(({ selected }) => selected).map(({ title }) => title))
  expect(sent).toEqual([['a', 'b'], ['b']])
  expect(run.mock.calls[0]?.[3]).toMatchObject({ perFileNotebook: true, workspaceId: 'other' })
})

function SpaceWithFolder() {
  const { setNotebooks } = useAppActions()
  useEffect(() => setNotebooks([{ id: 'trip', name: 'Trip' } as Notebook]), [setNotebooks])
  const target = { workspaceId: 'personal' } as Parameters<typeof FileImportPanel>[0]['target']
  return <FileImportPanel method="generic" target={target} />
}

it('selects the original folder of an archive, and shows a hint if it is from another space', async () => {
  await changeLanguage('en')
  const { container } = render(<SpaceWithFolder />, { wrapper: AppProvider })
  const pick = (rootNotebookId: string, rootNotebookName: string) => {
    const metadata = JSON.stringify({ app: 'sorna-note', rootNotebookId, rootNotebookName })
    const packed = zipSync({ 'metadata.json': strToU8(metadata), 'a.md': strToU8('# A') })
    const files = [new File([packed as BlobPart], 'a.zip')]
    fireEvent.change(container.querySelector('input[type=file]') as Element, { target: { files } })
  }
  pick('trip', 'Trip')
  await screen.findByText('✓ Trip')
  const folder = screen.getByRole('combobox')
  expect(folder.textContent).toBe('Trip')
  pick('far', 'Far away')
  await screen.findByText(/another server or space, from the folder “Far away”/)
  expect(screen.getByRole('combobox').textContent).not.toBe('Trip')
})
