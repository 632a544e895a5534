/*
 * Runs the presence hook and the avatars together, feeding them messages through
 * `realtimeClient.emit` instead of a server.
 */
import { act, render, renderHook, screen } from '@testing-library/react'
import { beforeAll, expect, it } from 'vitest'
import { type PresenceUser, realtimeClient } from '@/api/realtime'
import { startI18n } from '@/i18n'
import { PresenceAvatars } from './PresenceAvatars'
import { useNotePresence } from './useNotePresence'

beforeAll(() => startI18n())

const user = (name: string, fields: Partial<PresenceUser> = {}): PresenceUser => ({
  userId: name,
  username: name,
  connectionId: `${name}-page`,
  editing: false,
  ...fields,
})

it('shows each other user once, those who are typing first', () => {
  // The user's own id, so that the entry from their phone is left out as well.
  localStorage.setItem('sorna-self-userid', 'me')
  const { result } = renderHook(() => useNotePresence('n'))
  const users = [
    user('me', { connectionId: 'me-phone' }),
    user('ann'),
    user('ann', { connectionId: 'ann-phone', editing: true }),
    user('cid'),
    user('ben'),
    user('dan'),
  ]
  act(() => {
    // Must be ignored, as it belongs to another note.
    realtimeClient.emit('presence', { noteId: 'other', users: [user('stranger')] })
    realtimeClient.emit('presence', { noteId: 'n', users })
    // Carries no user list; treating it as one would empty the avatars.
    realtimeClient.emit('presence', { noteId: 'n', cursorUpdate: true })
  })
  render(<PresenceAvatars {...result.current} />)
  const names = screen.getAllByRole('img').map((avatar) => avatar.getAttribute('aria-label'))
  // Typing puts "ann" first and adds a suffix to her label; the others follow by name. Four people
  // for three places leave "dan" to the counter.
  expect(names).toEqual([expect.stringMatching(/^ann./), 'ben', 'cid'])
  expect(screen.getByText('+1')).toBeTruthy()

  // After a disconnection, the known users may be out of date, so none are kept.
  act(() => realtimeClient.emit('close', {}))
  expect(result.current.users).toEqual([])
})

it('reports missing presence data only while disconnected', () => {
  // An empty list renders nothing while connected.
  const { container, rerender } = render(<PresenceAvatars users={[]} isConnected />)
  expect(container.textContent).toBe('')
  rerender(<PresenceAvatars users={[]} isConnected={false} />)
  expect(container.textContent).toMatch(/离线|Offline/)
})
