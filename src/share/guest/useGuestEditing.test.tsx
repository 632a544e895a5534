/*
 * Runs the guest editing hook together with the real shared-note hook on a mocked API.
 * `permission` and `isLocked` stand for the owner's settings: the mocks read them at each call, so
 * a test changes them and then lets a save fail or moves the clock on to the next poll.
 * `startWriting` opens a session, and the tests check whether it lasts, which message appears and
 * whether unsaved text ends up in `aside`.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { User } from '@/api/records'
import { ApiError } from '@/api/request'
import type { SharedNoteContent, SharePermission } from '@/api/routes/sharing'
import { useGuestEditing } from './useGuestEditing'
import { useSharedNote } from './useSharedNote'

/**
 * Has to be hoisted, since `vi.mock` is moved above the imports and its factory uses this
 * function. It resolves only after the server has answered, so no session can open before that.
 */
const fetchEditor = vi.hoisted(() =>
  vi.fn(async (_format: string, waitForServer: () => Promise<boolean>) => void (await waitForServer())),
)
// With `isEditorLoaded` false, opening takes the long way: wait for the server, then load the
// latest text.
vi.mock('./guestEditors', () => ({ isEditorLoaded: () => false, fetchEditor }))

let permission: SharePermission
let isLocked: 0 | 1

beforeEach(() => {
  // The fake clock also advances with real time, which lets `waitFor` work as usual while tests
  // can still jump ahead.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  permission = 'edit'
  isLocked = 0
  const text = {
    title: 'Barrel',
    content: 'Water',
    contentText: 'Water',
    contentFormat: 'markdown',
    version: 1,
  } as const
  vi.spyOn(api, 'getShareInfo').mockImplementation(async () => ({
    needPassword: false,
    permission,
    ownerName: 'ann',
    noteTitle: 'Barrel',
  }))
  vi.spyOn(api, 'getSharedContent').mockImplementation(
    async () => ({ ...text, updatedAt: '', isLocked, permission }) as SharedNoteContent,
  )
  vi.spyOn(api, 'getSharedComments').mockResolvedValue([])
  vi.spyOn(api, 'pollSharedNote').mockImplementation(async () => ({ version: 1, permission, isLocked }))
  // Saves are refused unless a test replaces this mock.
  vi.spyOn(api, 'updateSharedContent').mockImplementation(async () => {
    throw new ApiError('No', { status: 403, code: 'FORBIDDEN' })
  })
})

afterEach(() => {
  // Unmounting comes first, so that the hooks clean up while the fake timers and the mocked API
  // are still in place.
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function startWriting() {
  const { result } = renderHook(() => {
    const shared = useSharedNote('token')
    return { shared, editing: useGuestEditing('token', shared, null, async () => 'Jonas') }
  })
  // Without a note, `startGuestEditing` would return without opening anything.
  await waitFor(() => expect(result.current.shared.note).not.toBeNull())
  await act(() => result.current.editing.startGuestEditing())
  expect(result.current.editing.session).not.toBeNull()
  return result
}

it('keeps unsaved text and shows a message when the link becomes read-only', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const page = await startWriting()
  permission = 'view'
  // Session keys start at 1, so the fallback 0 below matches no session, and such a save would be
  // ignored.
  const { session, saveGuestEdit } = page.current.editing
  await act(async () =>
    saveGuestEdit(session?.key ?? 0, { title: 'Barrel', content: 'Water it', contentText: 'Water it', _noteId: '' }),
  )
  // The refused save ends the session, turns the text into a draft and loads the note again, which
  // brings the new permission.
  await waitFor(() => expect(page.current.shared.note?.permission).toBe('view'))
  expect(page.current.editing).toMatchObject({
    session: null,
    message: 'This link no longer allows editing',
    aside: [{ content: 'Water it' }],
  })
})

it('shows the saved text after editing, even if the note can’t be loaded again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.mocked(api.updateSharedContent).mockResolvedValue({ version: 2, updatedAt: '' })
  const page = await startWriting()
  const { session, saveGuestEdit } = page.current.editing
  const update = { title: 'Barrel and hose', content: 'Water it', contentText: 'Water it' }
  await act(async () => saveGuestEdit(session?.key ?? 0, { ...update, _noteId: '' }))
  expect(page.current.shared.note).toMatchObject({ ...update, version: 2 })
  // From here on, loading fails, so the text shown after editing can only be what the successful
  // save wrote into the shared note.
  vi.mocked(api.getSharedContent).mockRejectedValue(new TypeError('no network'))
  permission = 'view'
  // Enough time for a poll, which reports the new permission and thereby ends the session.
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(page.current.editing.session).toBeNull()
  expect(page.current.shared.note).toMatchObject(update)
})

it('ends editing while the link is read-only, and clears the message afterwards', async () => {
  const page = await startWriting()
  permission = 'comment'
  await act(() => vi.advanceTimersByTimeAsync(5000))
  // `aside` is empty because nothing was typed, so ending the session leaves no draft.
  expect(page.current.editing).toMatchObject({
    session: null,
    message: 'This link no longer allows editing',
    aside: [],
  })
  permission = 'edit'
  // The next poll lifts the refusal, which clears the message. The editor stays closed until the
  // guest starts it again.
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(page.current.editing.message).toBe('')
  expect(page.current.shared.note?.permission).toBe('edit')
})

it('continues the unsaved draft once the owner has unlocked the note', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.mocked(api.updateSharedContent).mockRejectedValue(new ApiError('No', { status: 409, code: 'NOTE_LOCKED' }))
  const page = await startWriting()
  // Has to agree with the NOTE_LOCKED error, since the note is loaded again after the refusal and
  // must then show the lock.
  isLocked = 1
  const { session, saveGuestEdit } = page.current.editing
  await act(async () =>
    saveGuestEdit(session?.key ?? 0, { title: 'Barrel', content: 'Water it', contentText: 'Water it', _noteId: '' }),
  )
  await waitFor(() => expect(page.current.shared.note?.isLocked).toBe(1))
  expect(page.current.editing).toMatchObject({ session: null, aside: [{ content: 'Water it' }] })
  expect(page.current.editing.message).toMatch(/locked/)
  isLocked = 0
  await act(() => vi.advanceTimersByTimeAsync(5000))
  const { message, aside, isContinuable } = page.current.editing
  // The draft can be continued because the note still has the version, 1, and the format that the
  // draft was based on.
  expect([message, aside.map(isContinuable)]).toEqual(['', [true]])
})

it('asks for the new password as soon as the link’s password has changed', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const page = await startWriting()
  const guarded = { needPassword: true, permission, ownerName: 'ann', noteTitle: 'Barrel' }
  // The refused save makes the hook load the link again, and this answer then leads to the
  // password form.
  vi.mocked(api.getShareInfo).mockResolvedValue(guarded)
  vi.mocked(api.updateSharedContent).mockRejectedValue(
    new ApiError('The password, please', { status: 403, code: 'SHARE_PASSWORD_REQUIRED' }),
  )
  vi.spyOn(api, 'verifySharePassword').mockResolvedValue({ accessToken: 'key' })
  const { session, saveGuestEdit } = page.current.editing
  await act(async () =>
    saveGuestEdit(session?.key ?? 0, { title: 'Barrel', content: 'Water it', contentText: 'Water it', _noteId: '' }),
  )
  expect(page.current.shared.needsPassword).toBe(true)
  await act(() => page.current.shared.submitSharePassword('tulip'))
  // Asking for the password closed the session. Its unsaved text became a draft, which is still
  // there once the password is accepted.
  expect(page.current.editing).toMatchObject({ session: null, message: '', aside: [{ content: 'Water it' }] })
})

it('shows a message while the server is away, then loads and opens the editor by itself', async () => {
  const { result } = renderHook(() => {
    const shared = useSharedNote('token')
    return { shared, editing: useGuestEditing('token', shared, null, async () => 'Jonas') }
  })
  await waitFor(() => expect(result.current.shared.note).not.toBeNull())
  const poll = vi.mocked(api.pollSharedNote)
  // Kept so that the server can come back later in the test.
  const answer = poll.getMockImplementation()!
  // Counts as no answer, so the hook shows its message and tries again every 2 seconds.
  poll.mockRejectedValue(new DOMException('no answer', 'AbortError'))
  // The promise is dropped on purpose: it settles only once the server answers, so awaiting it
  // here would block the test.
  await act(async () => void result.current.editing.startGuestEditing())
  await act(() => vi.advanceTimersByTimeAsync(6000))
  expect(result.current.editing).toMatchObject({ session: null, isOpening: true })
  expect(result.current.editing.message).toMatch(/opens as soon as/)
  poll.mockImplementation(answer)
  // 3 seconds cover the pause of 2 seconds between two attempts, so one of them reaches the
  // server, and the editor opens without another click.
  await act(() => vi.advanceTimersByTimeAsync(3000))
  expect(result.current.editing).toMatchObject({
    isOpening: false,
    message: '',
    session: { note: { title: 'Barrel' } },
  })
})

it('goes on after each renewal of an expired session', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  localStorage.setItem('sorna-token', 'token')
  vi.spyOn(api, 'getMe').mockResolvedValue({ id: 'u1', username: 'jonas' } as User)
  const page = await startWriting()
  // Two rounds are needed because the hook retries only once until a save succeeds. If the save of
  // version 2 didn't reset that, the second expiry would end the session.
  for (const version of [2, 3]) {
    vi.mocked(api.updateSharedContent)
      .mockRejectedValueOnce(new ApiError('Expired', { status: 401, code: 'LOGIN_REQUIRED' }))
      .mockResolvedValueOnce({ version, updatedAt: '' })
    const update = { title: 'Barrel', content: `Water ${version}`, contentText: '', _noteId: '' }
    await act(async () => page.current.editing.saveGuestEdit(page.current.editing.session?.key ?? 0, update))
    await waitFor(() => expect(page.current.shared.note?.version).toBe(version))
  }
  expect(page.current.editing.session).not.toBeNull()
})
