import { afterEach, expect, it, vi } from 'vitest'
import { closeAllPages, dice, openPage, signIn } from '../testBench'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  closeAllPages()
})

const paragraph = 'A line of a journal that has grown over the years and says little. '

it('a long draft is whole wherever the page dies: between two writes it says what was kept last, or before', async () => {
  signIn('u1')
  const page = await openPage()
  vi.useFakeTimers()
  const moments: Record<string, string>[] = []
  const snap = () => moments.push(Object.fromEntries(Object.entries({ ...localStorage })))
  for (const name of ['setItem', 'removeItem'] as const) {
    const original = Storage.prototype[name] as (...args: string[]) => void
    vi.spyOn(Storage.prototype, name).mockImplementation(function write(this: Storage, ...args: string[]) {
      original.apply(this, args)
      snap()
    })
  }
  const roll = dice(7)
  const text = { noteId: 'n1', editorMode: 'tiptap' as const, title: 'Title', baseVersion: 1 }
  let content = paragraph.repeat(800)
  let before: string | undefined
  let smallWrites = 0
  for (let step = 0; step < 60; step += 1) {
    const at = roll(content.length)
    const length = roll(10) === 0 ? roll(20_000) : roll(40)
    // Also signs of two halves, and an edit that takes something away.
    content = content.slice(0, at) + (roll(3) ? `w${step}😀` : '') + content.slice(at + (roll(3) ? 0 : length))
    if (roll(12) === 0) content = paragraph.repeat(800 + step)
    moments.length = 0
    expect(page.saveDraft({ ...text, content, contentText: content, savedAt: Date.now() })).toBe(true)
    if (roll(6) === 0) vi.advanceTimersByTime(5000)
    const now = { ...localStorage }
    for (const moment of moments.splice(0)) {
      localStorage.clear()
      for (const [key, value] of Object.entries(moment)) localStorage.setItem(key, value)
      const kept = page.readDraft('n1')
      expect([before, content]).toContain(kept?.content)
      expect(kept?.contentText).toBe(kept?.content)
    }
    localStorage.clear()
    for (const [key, value] of Object.entries(now)) localStorage.setItem(key, value)
    if ((localStorage.getItem('sorna-typed-draft-n1')?.length ?? content.length) < 5000) smallWrites += 1
    before = content
  }
  expect(smallWrites).toBeGreaterThan(20)
  page.forceClearDraft('n1')
  expect(Object.keys(localStorage).filter((key) => key.includes('draft-n1'))).toEqual([])
})
