import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RichTextDocument } from '@/content/formats'
import type { AnalysisAnswer } from './analysisClient'
import type { DocumentAnalysis } from './documentAnalysis'
import { scrollToOutlineTarget } from './outlineScroll'
import { createTiptapAnalysisClient } from './tiptapAnalysisClient'

const text = (text: string): RichTextDocument => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

it('only the newest request is answered, by the page itself where the worker fails', () => {
  const worker = { postMessage: vi.fn(), terminate: vi.fn() } as unknown as Worker
  const answer = (data: AnalysisAnswer<DocumentAnalysis>) => worker.onmessage?.({ data } as MessageEvent)
  const results: string[] = []
  const onError = vi.fn()
  const client = createTiptapAnalysisClient({
    workerFactory: () => worker,
    onResult: ({ result }) => results.push(result.plainText),
    onError,
  })
  const result = (plainText: string) => ({ plainText, headings: [], stats: { chars: 0, charsNoSpace: 0, words: 0 } })

  const first = client.analyze(text('a'))
  const second = client.analyze(text('b'))
  answer({ requestId: first, result: result('late') })
  answer({ requestId: second, result: result('b') })
  expect(results).toEqual(['b'])

  answer({ requestId: client.analyze(text('c')), error: 'broken' })
  vi.advanceTimersByTime(40)
  expect(results).toEqual(['b', 'c'])

  client.analyze(text('d'))
  worker.onerror?.({ message: 'gone' } as ErrorEvent)
  client.analyze(text('e'))
  vi.advanceTimersByTime(40)
  expect(results).toEqual(['b', 'c', 'e'])
  expect(onError).toHaveBeenCalledTimes(2)
  expect(worker.terminate).toHaveBeenCalledOnce()

  client.analyze(text('f'))
  client.destroy()
  vi.advanceTimersByTime(40)
  expect(results).toHaveLength(3)
})

it('the last heading reaches the top, through space that stays', () => {
  const container = document.createElement('div')
  const reserve = () => Number.parseFloat(container.style.getPropertyValue('--outline-scroll-reserve')) || 0
  Object.defineProperties(container, {
    clientHeight: { value: 500 },
    scrollHeight: { get: () => 600 + reserve() },
  })
  container.scrollTo = vi.fn()
  const target = (top: number) => {
    const element = document.createElement('h2')
    element.getBoundingClientRect = () => new DOMRect(0, top, 10, 10)
    return element
  }
  expect(scrollToOutlineTarget({ container, target: target(524) })).toBe(500)
  expect(reserve()).toBe(400)
  expect(scrollToOutlineTarget({ container, target: target(50) })).toBe(26)
  expect(reserve()).toBe(400)
})
