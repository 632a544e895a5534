/*
 * Plays whole conflicts through against a simulated server and checks which window shows the
 * notice about the resulting copy, how often, and for how long. A conflict arises the same way in
 * each test: a window loads the note, the server's text changes behind its back, and the window
 * then types on the old version. The windows of a test run in one process and share localStorage,
 * through which a notice can pass from one that leaves to the next. The waits are chosen to fall
 * just beyond the delays in notifyConflictCopies.ts.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Toast } from '@/shell/feedback'
import { closeAllPages, openPage, signIn, TestServer } from '../testBench'

let server: TestServer
beforeEach(() => {
  localStorage.clear()
  server = new TestServer()
  signIn('u1')
})
afterEach(() => {
  // The last test installs fake timers and doesn't remove them itself.
  vi.useRealTimers()
  closeAllPages()
  vi.unstubAllGlobals()
})

/** A page with a signed-in user, and the messages shown on it. */
async function openWindow() {
  const page = await openPage()
  const { subscribeToasts } = await import('@/shell/feedback')
  let toasts: Toast[] = []
  subscribeToasts((list) => {
    toasts = list
  })
  // Stopped before the page leaves, so that a check still pending in this window can't show a
  // notice after it has gone.
  const stop = page.startCopyNotices()
  const leave = () => {
    stop()
    page.leave()
  }
  return { ...page, leave, toasts: () => toasts }
}

const moment = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

it('shows the notice once, with a link to the copy, if the page was reloaded before the copy was created', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const writer = await openWindow()
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  writer.leave()

  const next = await openWindow()
  await next.syncNow()
  await vi.waitFor(() => expect(next.toasts()).toHaveLength(1))
  next.leave()
  // The message was not shown long enough to be read.
  const last = await openWindow()
  await vi.waitFor(() => expect(last.toasts()).toMatchObject([{ message: expect.stringContaining('Plan') }]))

  const opened = vi.fn()
  window.addEventListener('sorna:open-note', (event) => opened((event as CustomEvent).detail), { once: true })
  last.toasts()[0]?.action?.run()
  const copy = [...server.notes.values()].find(({ content }) => content === 'mine')
  expect(opened).toHaveBeenCalledWith({ noteId: copy?.id })
  // Just over `minDisplayTime` (2000 ms): only then is the stored notice deleted. Leaving earlier,
  // as `next` does, hands it on to the following window.
  await moment(2100)
  last.leave()
  const later = await openWindow()
  // Twice the `checkDelay` of 300 ms, so a notice that was still stored would have appeared by
  // now.
  await moment(600)
  expect(later.toasts()).toEqual([])
  later.leave()
})

it('shows the notice in the window that wrote the text, and keeps the offer to add it after that closes', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const other = await openWindow()
  const writer = await openWindow()
  // A user who may edit only one shared note can't create another one beside it.
  server.beforeRequest = ({ method, path, body }) =>
    method === 'POST' && path === '/notes' && body.notebookId ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await other.syncNow()
  // Browsers send storage events only to other windows. These windows share one `window` object,
  // so the event is dispatched by hand.
  window.dispatchEvent(new StorageEvent('storage', { key: null }))
  const offer = [{ duration: 0, message: expect.stringContaining('Plan') }]
  await vi.waitFor(() => expect(writer.toasts()).toMatchObject(offer), 3000)
  // This window ran the sync, but the notice names the writer's page, which is still open.
  expect(other.toasts()).toEqual([])
  writer.leave()
  await vi.waitFor(() => expect(other.toasts()).toMatchObject(offer), 3000)
  other.toasts()[0]?.action?.run()
  await vi.waitFor(() => expect(server.notes.get('n1')?.content).toBe('theirs\n\nmine'))
})

it('notifies a user who keeps typing as soon as the copy is created, and only once', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const writer = await openWindow()
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await writer.syncNow()
  await writer.type(note, 'mine, and more')
  expect(writer.hasOpenConflict('n1')).toBe(true)
  await vi.waitFor(() => expect(writer.toasts()).toHaveLength(1))

  // More text is still queued when the message is closed, so the copy's id goes into
  // `dismissedCopies`. The next sync extends the same copy and must not bring the message back.
  const { toast } = await import('@/shell/feedback')
  toast.dismiss(writer.toasts()[0]!.id)
  await writer.syncNow()
  await moment(600)
  expect(writer.toasts()).toEqual([])
  writer.leave()
})

it('shows one message until the copy has all of the text, however slow the connection is', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const writer = await openWindow()
  // Wait for work that was scheduled at startup.
  await moment(400)
  // `shouldAdvanceTime` lets the fake clock also move with real time, so that code waiting on
  // timers doesn't hang between the explicit jumps.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await writer.syncNow()
  await writer.type(note, 'mine, and more')
  server.isDown = true
  // Far longer than the 12 s display time: the toast survives because its timer restarts while
  // text of the note is still queued.
  await vi.advanceTimersByTimeAsync(30_000)
  const [message] = writer.toasts()
  expect(message).toMatchObject({ message: expect.stringContaining('Plan') })
  server.isDown = false
  await writer.syncNow()
  await vi.advanceTimersByTimeAsync(1000)
  expect(writer.toasts()).toEqual([message])
  // With the 1000 ms above this makes 13 s, more than the check delay and display time together
  // (300 + 12,000 ms), so a timer restarted after the sync has run out too.
  await vi.advanceTimersByTimeAsync(12_000)
  expect(writer.toasts()).toEqual([])
  writer.leave()
})
