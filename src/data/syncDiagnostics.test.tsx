/*
 * Checks the diagnostics download from the button to the JSON content. The save function is
 * mocked, so the test can read the blob that would have been saved.
 */
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, vi } from 'vitest'
import { saveBlobLocally } from '@/files/download'
import { startI18n, t } from '@/i18n'
import { traceStep } from '@/offline'
import { LocalFirstSyncCard } from './LocalFirstSyncCard'

vi.mock('@/files/download', () => ({ saveBlobLocally: vi.fn(async () => {}) }))

it('saves diagnostics with the history of the last texts, even without unsent changes', async () => {
  await startI18n()
  traceStep('n1', 'save.confirmed', { sent: { version: 2, content: 'a text' } })
  render(<LocalFirstSyncCard />)
  await userEvent.click(screen.getByRole('button', { name: t('localFirst.diagnostics') }))
  // The click doesn't wait for the report to be built, so the test waits for the save.
  await vi.waitFor(() => expect(saveBlobLocally).toHaveBeenCalled())
  const [blob, name] = vi.mocked(saveBlobLocally).mock.calls[0]!
  expect(name).toMatch(/^sorna-sync-diagnostics-[\dTZ-]+\.json$/)
  const report = JSON.parse(await blob.text())
  expect(Object.keys(report)).toEqual(['generatedAt', 'storageKey', 'pending', 'items', 'trace'])
  // `version: 2` is traced as `v2`, and the 6 characters of `a text` as `text:6:`.
  expect(report.trace.n1).toEqual([expect.stringContaining('save.confirmed sent=v2,text:6:')])
})
