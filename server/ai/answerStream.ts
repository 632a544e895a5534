import { PassThrough } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { errorAnswer, invalid } from '../httpError'

interface NamedEvent {
  name?: string
  data: unknown
}

/** Interval of keep-alive messages, because proxies close idle connections. */
const beatEvery = 15_000

/**
 * Streams an answer. An error before the first text is answered with its status; a later one is sent as an
 * `error` event if the client supports it, or closes the connection. The work ends when the client disconnects.
 */
export async function streamAnswer(
  request: FastifyRequest,
  reply: FastifyReply,
  answer: (signal: AbortSignal) => AsyncIterable<string> | Promise<AsyncIterable<string>>,
  { before = () => [], knowsEvents = false }: { before?: () => readonly NamedEvent[]; knowsEvents?: boolean } = {},
): Promise<never> {
  const gone = new AbortController()
  reply.raw.once('close', () => gone.abort())
  const pieces = (await answer(gone.signal))[Symbol.asyncIterator]()
  const first = pieces.next()
  try {
    await Promise.race([first, new Promise((resolve) => setTimeout(resolve, beatEvery).unref())])
  } catch (error) {
    // The client has disconnected, so this isn't an error.
    throw gone.signal.aborted ? invalid('The request was cut off.', '请求已中断') : error
  }

  const body = new PassThrough()

  function write({ name, data }: NamedEvent): boolean {
    return body.write(
      `${name ? `event: ${name}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`,
    )
  }

  async function pass(): Promise<undefined> {
    const beat = setInterval(() => body.write(': \n\n'), beatEvery)
    try {
      let isBegun = false
      for (let next = await first; !next.done; next = await pieces.next()) {
        if (!isBegun) for (const event of before()) write(event)
        isBegun = true
        if (next.value) write({ data: { t: next.value } })
        beat.refresh()
      }
      if (!isBegun) for (const event of before()) write(event)
      write(knowsEvents ? { name: 'done', data: '[DONE]' } : { data: '[DONE]' })
      body.end()
    } catch (error) {
      if (gone.signal.aborted) return
      const { status, error: message } = errorAnswer(error as Error & { code: string }, request)
      if (status === 500) console.error(`${request.method} ${request.routeOptions.url}:`, error)
      if (!knowsEvents) {
        body.destroy(error as Error)
        return
      }
      write({ name: 'error', data: message.replace(/\s+/g, ' ') })
      body.end()
    } finally {
      clearInterval(beat)
    }
  }

  void pass()
  return reply
    .headers({
      'Content-Type': 'text/event-stream; charset=utf-8',
      'Cache-Control': 'no-store',
      // Prevents proxies from buffering the answer.
      'X-Accel-Buffering': 'no',
    })
    .send(body)
}
