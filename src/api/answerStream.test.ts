/*
 * Tests how streamed AI answers are read, with fetch replaced by a mock. respondWith installs the
 * mock and makes it return a body of the given chunks; listen then sends a request and collects
 * the text parts. The failure tests call respondWith without chunks just to install the mock, then
 * queue their own response, which is used before the default one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { aiAsk, aiChat } from './answerStream'

const server = vi.fn<typeof fetch>()
const encoder = new TextEncoder()

/** The server responds with these chunks. */
function respondWith(...pieces: (string | Uint8Array)[]): void {
  vi.stubGlobal('fetch', server)
  server.mockReset().mockResolvedValue(
    new Response(
      new ReadableStream({
        start(controller) {
          for (const piece of pieces) controller.enqueue(typeof piece === 'string' ? encoder.encode(piece) : piece)
          controller.close()
        },
      }),
    ),
  )
}

async function listen(): Promise<string[]> {
  const chunks: string[] = []
  const text = await aiChat('polish', 'text', undefined, (chunk) => chunks.push(chunk))
  // Each case thus checks the returned text as well as the parts.
  expect(text).toBe(chunks.join(''))
  return chunks
}

afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * The prefix "data: " takes 6 bytes and 笔 the next 3, so a cut after 8 bytes falls inside that
 * character.
 */
const glyph = encoder.encode('data: 笔记\n\n')

// Each row holds a name, the chunks sent and the text parts expected. A record with a mode adds no
// text, while one with neither t nor mode comes through as plain text. A \r and \n in separate
// chunks must count as one line break, or the event would end after "a".
it.each<[string, (string | Uint8Array)[], string[]]>([
  ['records', ['data: {"t":"Hel"}\n\ndata: {"t":"lo"}\n\ndata: [DONE]\n\n'], ['Hel', 'lo']],
  ['single line breaks', ['data: {"t":"a"}\ndata: {"t":', '"b"}\ndata: [DONE]\n'], ['a', 'b']],
  ['concatenated records', ['data: {"mode":"fts"}{"t":"a"}{"t":"b"}\n\n'], ['a', 'b']],
  ['plain text with its spaces', ['data: two\n\ndata:  words\n\n'], ['two', ' words']],
  ['an unknown record', ['data: {"error":"quota"}\n\n'], ['{"error":"quota"}']],
  ['an event with two data lines', ['event: x\ndata: a\ndata: b\n\n'], ['a\nb']],
  ['a missing line break at the end', ['data: {"t":"a"}'], ['a']],
  ['text after the end', ['data: a\n\ndata: [DONE]\n\ndata: b\n\n', 'data: c\n\n'], ['a']],
  ['a line break split between chunks', ['data: a\r', '\ndata: b\r\n\r\n'], ['a\nb']],
  ['a character split between chunks', [glyph.slice(0, 8), glyph.slice(8)], ['笔记']],
])('reads %s', async (_name, pieces, chunks) => {
  respondWith(...pieces)
  expect(await listen()).toEqual(chunks)
})

it('passes on the references of an answer, but no invalid or empty lists', async () => {
  const sources = [{ id: 'n', title: 'Note' }]
  respondWith(`data: ${JSON.stringify(sources)}\n\ndata: [{"id":"n"}]\n\ndata: []\n\ndata: {"t":"yes"}\n\n`)
  const onReferences = vi.fn()
  await expect(aiAsk('why?', [], undefined, onReferences)).resolves.toBe('yes')
  // The second list lacks a title and the third has no first entry, so one call remains. None of
  // the lists adds to the answer.
  expect(onReferences.mock.calls).toEqual([[sources]])
})

it('throws the error message of the server', async () => {
  respondWith()
  server.mockResolvedValueOnce(new Response('{"error":"no model"}', { status: 400 }))
  await expect(aiChat('polish', 'text')).rejects.toThrow('no model')
  server.mockResolvedValueOnce(new Response('<html>', { status: 502 }))
  await expect(aiChat('polish', 'text')).rejects.toThrow('AI request failed: 502')
})

it('reports an interrupted answer, not an unreachable server', async () => {
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(new TextEncoder().encode('data: {"t":"Half"}\n\n'))
      // An immediate error would discard the queued chunk, so the stream fails in a later task,
      // after the answer has begun.
      setTimeout(() => controller.error(new TypeError('network error')))
    },
  })
  respondWith()
  server.mockResolvedValueOnce(new Response(body))
  await expect(aiChat('polish', 'text')).rejects.toThrow(/broke off|中断了回答/)
})
