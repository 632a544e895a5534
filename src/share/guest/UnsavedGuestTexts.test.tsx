/*
 * Checks what the copy button of an unsaved text puts on the clipboard, with the clipboard
 * function replaced by a mock that reports success.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { startI18n, t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { UnsavedGuestTexts } from './UnsavedGuestTexts'

vi.mock('@/platform/clipboard', () => ({ copyTextToClipboard: vi.fn(async () => true) }))

afterEach(cleanup)

it('copies the title with the text only if the title is unsaved', () => {
  startI18n()
  const draft = { content: 'Water it', contentText: 'Water it', contentFormat: 'markdown' } as const
  // The index serves as `writtenAt`, giving 0 and 1, so the two drafts have different keys.
  const drafts = ['Barrel', 'Barrel and hose'].map((title, writtenAt) => ({ ...draft, title, writtenAt }))
  render(
    <UnsavedGuestTexts
      drafts={drafts}
      savedTitle="Barrel"
      isContinuable={() => false}
      onContinue={vi.fn()}
      onDrop={vi.fn()}
    />,
  )
  for (const button of screen.getAllByText(t('guestPage.copyText'))) fireEvent.click(button)
  // The first title equals the saved one and is left out. The second differs, so it precedes the
  // text.
  expect(vi.mocked(copyTextToClipboard).mock.calls).toEqual([['Water it'], ['Barrel and hose\n\nWater it']])
})
