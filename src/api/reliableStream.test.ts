/*
 * Tests the AI answer stream from the raw bytes of a stubbed `fetch` up to the callbacks and the
 * returned text. `respondWith` sets the next response, then `ask` sends a fixed question and reads
 * it.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { extractStreamText, reliableAsk } from './reliableStream'
import { setCurrentWorkspace } from './session'

const encoder = new TextEncoder()

/**
 * Each piece arrives as a chunk of its own, so a test decides where the stream is cut. A response
 * body can be read once: call this again before each `ask`.
 */
function respondWith(...pieces: (string | Uint8Array)[]) {
  const body = new ReadableStream({
    start(controller) {
      for (const piece of pieces) controller.enqueue(typeof piece === 'string' ? encoder.encode(piece) : piece)
      controller.close()
    },
  })
  const server = vi.fn<typeof fetch>().mockResolvedValue(new Response(body))
  vi.stubGlobal('fetch', server)
  return server
}

const ask = (callbacks = {}) => reliableAsk({ question: 'why?', history: [], mode: 'knowledge' }, callbacks)

afterEach(() => {
  vi.unstubAllGlobals()
  setCurrentWorkspace('personal')
})

it('reads text and references, however the stream is split', async () => {
  // The cuts below hit the worst places: byte 13 lies inside the three bytes of the character, and
  // byte 18 between `\r` and `\n`. The text after `done` must not reach the answer.
  const text = encoder.encode('data: {"t":"字"}\r\n\r\nevent: done\ndata: 1\n\ndata: late\n\n')
  const references = [{ id: 'n', title: 'Note' }]
  setCurrentWorkspace('a b')
  const server = respondWith(
    `: wait\n\nevent: references\ndata: ${JSON.stringify(references)}\n`,
    '\nevent: diagnostics\ndata: {broken\n\ndata: {"t":" a\\n"}\n\n',
    text.slice(0, 13),
    text.slice(13, 18),
    text.slice(18),
  )
  const onReferences = vi.fn()
  const onDiagnostics = vi.fn()
  const chunks: string[] = []
  const answer = await ask({ onReferences, onDiagnostics, onChunk: (chunk: string) => chunks.push(chunk) })
  expect(answer).toBe(' a\n字')
  expect(chunks.join('')).toBe(answer)
  expect(onReferences).toHaveBeenCalledExactlyOnceWith(references)
  expect(onDiagnostics).not.toHaveBeenCalled()
  expect(server.mock.calls[0]?.[0]).toBe('/api/user-preferences/ai-reliable/ask?workspaceId=a%20b')
})

it('throws the error of the server, also after the first text', async () => {
  respondWith('data: "a"\n\nevent: error\ndata: no credit\n\n')
  await expect(ask()).rejects.toThrow('no credit')
  // Without a closing blank line, the last event still counts. Its data is empty, so the default
  // message is used.
  respondWith('event: error\ndata:')
  await expect(ask()).rejects.toThrow('AI request failed')
})

// Valid JSON without a text field gives an empty string, so `42` doesn't appear in the answer,
// while `plain` fails to parse and is kept as it is.
it.each([
  ['"a"', 'a'],
  ['{"t":" a"}', ' a'],
  ['{"content":"a"}', 'a'],
  ['plain', 'plain'],
  ['42', ''],
  ['null', ''],
  ['{"other":1}', ''],
])('extracts the text of %s: %j', (data, text) => {
  expect(extractStreamText(data)).toBe(text)
})
