/*
 * Checks that loading and an empty result look different: neither component may show its empty
 * text before a request has succeeded. The first profile request is rejected, so the empty state
 * can come only from a repeated one.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { aiProfilesApi } from '@/api/aiProviders'
import { changeLanguage } from '@/i18n'
import { AiProfileSwitcher } from './AiProfileSwitcher'
import { ConversationList } from './ConversationList'

afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('shows the empty state only after loading, and retries', async () => {
  vi.useFakeTimers()
  await changeLanguage('en')
  const list = vi.spyOn(aiProfilesApi, 'list').mockRejectedValueOnce(new Error('away'))
  list.mockResolvedValue({ profiles: [], activeProfileId: '' })
  const rest = { activeId: undefined, isAnswering: false, onOpen() {}, onRename: async () => true, onDelete() {} }
  const { rerender } = render(
    <>
      <AiProfileSwitcher />
      <ConversationList conversations={null} {...rest} />
    </>,
  )
  // Lets the rejected request settle. The `null` list still counts as loading, so no text may
  // begin with "No ".
  await act(async () => {})
  expect(screen.queryByText(/^No /)).toBeNull()
  // One second of fake time must suffice for the retry.
  await act(() => vi.advanceTimersByTimeAsync(1000))
  expect(screen.getByText('No AI profiles')).toBeDefined()
  rerender(<ConversationList conversations={[]} {...rest} />)
  expect(screen.getByText('No chats yet')).toBeDefined()
})
