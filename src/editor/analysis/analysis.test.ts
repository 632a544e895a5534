/*
 * Checks how the client chooses between answers, how changed blocks reach an incremental analyzer,
 * and how an outline target is scrolled into place. The worker and the element sizes are faked, so
 * a test decides when an answer arrives and how tall the text is. Fake timers run the delayed
 * main-thread analysis on demand.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import type { AnalysisResponse } from './analysisClient'
import { createIncrementalAnalyzer, type DocumentAnalysis } from './documentAnalysis'
import { scrollToOutlineTarget } from './outlineScroll'
import { createTiptapAnalysisClient, type TiptapAnalysisRequest } from './tiptapAnalysisClient'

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

it('answers only the newest request, on the main thread if the worker fails', () => {
  const worker = { postMessage: vi.fn(), terminate: vi.fn() } as unknown as Worker
  const answer = (data: AnalysisResponse<DocumentAnalysis>) => worker.onmessage?.({ data } as MessageEvent)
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
  // Request 2 has already replaced request 1, so this answer is dropped although it arrives first.
  answer({ requestId: first, result: result('late') })
  answer({ requestId: second, result: result('b') })
  expect(results).toEqual(['b'])

  answer({ requestId: client.analyze(text('c')), error: 'broken' })
  // Has to exceed the client's default delay of 32 ms, after which the main thread answers.
  vi.advanceTimersByTime(40)
  expect(results).toEqual(['b', 'c'])

  client.analyze(text('d'))
  worker.onerror?.({ message: 'gone' } as ErrorEvent)
  // Cancels the waiting fallback for "d", which therefore never appears in the results.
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

it('sends only changed blocks, and analyses the whole document', () => {
  const blocks = 'abcd'.split('').map((letter) => text(letter).content?.[0] as RichTextNode)
  const [a, b, c, d] = blocks as [RichTextNode, RichTextNode, RichTextNode, RichTextNode]
  const analyze = createIncrementalAnalyzer()
  const sent: number[] = []
  const worker = { terminate() {} } as Worker
  worker.postMessage = (request: TiptapAnalysisRequest) => {
    sent.push(request.blocks.length)
    // Answers before `postMessage` returns, which works only if the client has recorded the
    // request number by then.
    worker.onmessage?.({ data: { requestId: request.requestId, result: analyze(request) } } as MessageEvent)
  }
  const results: string[] = []
  const client = createTiptapAnalysisClient({
    workerFactory: () => worker,
    onResult: ({ result }) => results.push(result.plainText.replaceAll('\n', '')),
  })
  // The block objects are reused because the diff compares with `===`. From `a d c` to `a d d c`
  // the common prefix is 2 and the suffix 1, so one block is sent; removing both `d` sends none.
  for (const content of [[a, b, c], [a, d, c], [a, d, d, c], [a, c], [a, c], [], [b]]) {
    client.analyze({ type: 'doc', content })
  }
  expect(results).toEqual(['abc', 'adc', 'addc', 'ac', 'ac', '', 'b'])
  expect(sent).toEqual([3, 1, 1, 0, 0, 0, 1])
})

it('adds enough space below the text for the last heading to scroll to the top', () => {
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
  // 524 less the default gap of 24 is 500, but the text alone scrolls by only 600 - 500 = 100,
  // hence a reserve of 400.
  expect(scrollToOutlineTarget({ container, target: target(524) })).toBe(500)
  expect(reserve()).toBe(400)
  expect(scrollToOutlineTarget({ container, target: target(50) })).toBe(26)
  expect(reserve()).toBe(400)
})
