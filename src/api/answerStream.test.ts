import { afterEach, expect, it, vi } from 'vitest'
import { aiAsk, aiChat } from './answerStream'

const server = vi.fn<typeof fetch>()
const encoder = new TextEncoder()

/** An answer whose body arrives in these pieces. */
function answering(...pieces: (string | Uint8Array)[]): void {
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
  expect(text).toBe(chunks.join(''))
  return chunks
}

afterEach(() => {
  vi.unstubAllGlobals()
})

const glyph = encoder.encode('data: 笔记\n\n')

it.each<[string, (string | Uint8Array)[], string[]]>([
  ['records', ['data: {"t":"Hel"}\n\ndata: {"t":"lo"}\n\ndata: [DONE]\n\n'], ['Hel', 'lo']],
  ['single line breaks', ['data: {"t":"a"}\ndata: {"t":', '"b"}\ndata: [DONE]\n'], ['a', 'b']],
  ['glued records', ['data: {"mode":"fts"}{"t":"a"}{"t":"b"}\n\n'], ['a', 'b']],
  ['plain words with their blanks', ['data: two\n\ndata:  words\n\n'], ['two', ' words']],
  ['an unknown record', ['data: {"error":"quota"}\n\n'], ['{"error":"quota"}']],
  ['an event of two lines', ['event: x\ndata: a\ndata: b\n\n'], ['a\nb']],
  ['a missing last line end', ['data: {"t":"a"}'], ['a']],
  ['text after the end', ['data: a\n\ndata: [DONE]\n\ndata: b\n\n', 'data: c\n\n'], ['a']],
  ['a line end cut in two', ['data: a\r', '\ndata: b\r\n\r\n'], ['a\nb']],
  ['a character cut in two', [glyph.slice(0, 8), glyph.slice(8)], ['笔记']],
])('reads %s', async (_name, pieces, chunks) => {
  answering(...pieces)
  expect(await listen()).toEqual(chunks)
})

it('hands the sources of an answer over, and no other lists', async () => {
  const sources = [{ id: 'n', title: 'Note' }]
  answering(`data: ${JSON.stringify(sources)}\n\ndata: [{"id":"n"}]\n\ndata: []\n\ndata: {"t":"yes"}\n\n`)
  const onReferences = vi.fn()
  await expect(aiAsk('why?', [], undefined, onReferences)).resolves.toBe('yes')
  expect(onReferences.mock.calls).toEqual([[sources]])
})

it('fails with the reason of the server', async () => {
  answering()
  server.mockResolvedValueOnce(new Response('{"error":"no model"}', { status: 400 }))
  await expect(aiChat('polish', 'text')).rejects.toThrow('no model')
  server.mockResolvedValueOnce(new Response('<html>', { status: 502 }))
  await expect(aiChat('polish', 'text')).rejects.toThrow('AI request failed: 502')
})

it('says so when an answer breaks off, which is no silence of the server', async () => {
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(new TextEncoder().encode('data: {"t":"Half"}\n\n'))
      setTimeout(() => controller.error(new TypeError('network error')))
    },
  })
  answering()
  server.mockResolvedValueOnce(new Response(body))
  await expect(aiChat('polish', 'text')).rejects.toThrow(/broke off|中断了回答/)
})
