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
  vi.useRealTimers()
  closeAllPages()
  vi.unstubAllGlobals()
})

/** A page on which somebody is signed in, and what stands on it. */
async function openWindow() {
  const page = await openPage()
  const { subscribeToasts } = await import('@/shell/feedback')
  let toasts: Toast[] = []
  subscribeToasts((list) => {
    toasts = list
  })
  const stop = page.followCopyNotices()
  const leave = () => {
    stop()
    page.leave()
  }
  return { ...page, leave, toasts: () => toasts }
}

const moment = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

it('whoever reloads before their words have become a copy reads where they are, once, and gets there', async () => {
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
  // Nobody had the time to read it.
  const last = await openWindow()
  await vi.waitFor(() => expect(last.toasts()).toMatchObject([{ message: expect.stringContaining('Plan') }]))

  const opened = vi.fn()
  window.addEventListener('sorna:open-note', (event) => opened((event as CustomEvent).detail), { once: true })
  last.toasts()[0]?.action?.run()
  const copy = [...server.notes.values()].find(({ content }) => content === 'mine')
  expect(opened).toHaveBeenCalledWith({ noteId: copy?.id })
  await moment(2100)
  last.leave()
  const later = await openWindow()
  await moment(600)
  expect(later.toasts()).toEqual([])
  later.leave()
})

it('an open window tells of its own words, and the offer to add them outlives it', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const other = await openWindow()
  const writer = await openWindow()
  // Whoever may write in a single note of somebody else's can't make another one there.
  server.before = ({ method, path, body }) =>
    method === 'POST' && path === '/notes' && body.notebookId ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await other.syncNow()
  window.dispatchEvent(new StorageEvent('storage', { key: null }))
  const offer = [{ duration: 0, message: expect.stringContaining('Plan') }]
  await vi.waitFor(() => expect(writer.toasts()).toMatchObject(offer), 3000)
  expect(other.toasts()).toEqual([])
  writer.leave()
  await vi.waitFor(() => expect(other.toasts()).toMatchObject(offer), 3000)
  other.toasts()[0]?.action?.run()
  await vi.waitFor(() => expect(server.notes.get('n1')?.content).toBe('theirs\n\nmine'))
})

it('whoever types on hears of the copy as soon as it is made, and only once', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const writer = await openWindow()
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await writer.syncNow()
  await writer.type(note, 'mine, and more')
  expect(writer.hasOpenConflict('n1')).toBe(true)
  await vi.waitFor(() => expect(writer.toasts()).toHaveLength(1))

  const { toast } = await import('@/shell/feedback')
  toast.dismiss(writer.toasts()[0]!.id)
  await writer.syncNow()
  await moment(600)
  expect(writer.toasts()).toEqual([])
  writer.leave()
})

it('one message stands until the last words are in the copy, however long the line is bad', async () => {
  server.add({ id: 'n1', title: 'Plan', content: 'old' })
  const writer = await openWindow()
  // What the beginning has left to do.
  await moment(400)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const note = await writer.api.getNote('n1')
  server.change('n1', { content: 'theirs' })
  await writer.type(note, 'mine')
  await writer.syncNow()
  await writer.type(note, 'mine, and more')
  server.isDown = true
  await vi.advanceTimersByTimeAsync(30_000)
  const [message] = writer.toasts()
  expect(message).toMatchObject({ message: expect.stringContaining('Plan') })
  server.isDown = false
  await writer.syncNow()
  await vi.advanceTimersByTimeAsync(1000)
  expect(writer.toasts()).toEqual([message])
  await vi.advanceTimersByTimeAsync(12_000)
  expect(writer.toasts()).toEqual([])
  writer.leave()
})
