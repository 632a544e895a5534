import { PassThrough } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { invalid, toErrorResponse } from '../httpError'

interface NamedEvent {
  name?: string
  data: unknown
}

/** Interval of keep-alive messages, because proxies close idle connections. */
const keepAliveInterval = 15_000

/**
 * Streams an answer. Errors before the first text or keep-alive message set the HTTP status. Later ones are sent as an
 * `error` event if the client supports it, or close the connection. The work ends when the client disconnects.
 */
export async function streamAnswer(
  request: FastifyRequest,
  reply: FastifyReply,
  generate: (signal: AbortSignal) => AsyncIterable<string> | Promise<AsyncIterable<string>>,
  {
    getFirstEvents = () => [],
    canHandleEvents = false,
  }: { getFirstEvents?: () => readonly NamedEvent[]; canHandleEvents?: boolean } = {},
): Promise<never> {
  const abortController = new AbortController()
  reply.raw.once('close', () => abortController.abort())
  const chunks = (await generate(abortController.signal))[Symbol.asyncIterator]()
  const first = chunks.next()
  try {
    await Promise.race([first, new Promise((resolve) => setTimeout(resolve, keepAliveInterval).unref())])
  } catch (error) {
    // Not a server error if the client has disconnected.
    throw abortController.signal.aborted ? invalid('The request was cut off.', '请求已中断') : error
  }

  const body = new PassThrough()

  function write({ name, data }: NamedEvent): boolean {
    return body.write(
      `${name ? `event: ${name}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`,
    )
  }

  async function writeEvents(): Promise<undefined> {
    const keepAliveTimer = setInterval(() => body.write(': \n\n'), keepAliveInterval)
    try {
      let hasStarted = false
      for (let next = await first; !next.done; next = await chunks.next()) {
        if (!hasStarted) for (const event of getFirstEvents()) write(event)
        hasStarted = true
        if (next.value) write({ data: { t: next.value } })
        keepAliveTimer.refresh()
      }
      if (!hasStarted) for (const event of getFirstEvents()) write(event)
      write(canHandleEvents ? { name: 'done', data: '[DONE]' } : { data: '[DONE]' })
      body.end()
    } catch (error) {
      if (abortController.signal.aborted) return
      const { status, error: message } = toErrorResponse(error as Error & { code: string }, request)
      if (status === 500) console.error(`${request.method} ${request.routeOptions.url}:`, error)
      if (!canHandleEvents) {
        body.destroy(error as Error)
        return
      }
      write({ name: 'error', data: message.replace(/\s+/g, ' ') })
      body.end()
    } finally {
      clearInterval(keepAliveTimer)
    }
  }

  void writeEvents()
  return reply
    .headers({
      'Content-Type': 'text/event-stream; charset=utf-8',
      'Cache-Control': 'no-store',
      // Prevents proxies from buffering the answer.
      'X-Accel-Buffering': 'no',
    })
    .send(body)
}
