import type { EventSourceMessage } from 'eventsource-parser'

/** Some AI providers send no blank line between events. Then each line with JSON is an event. */
const recordLine = /(^|\n)(data: *[{[][^\n]*[}\]]\r?)(?=\n)/g

/** Passes the events of a response to `onEvent` as they arrive, until `onEvent` returns true. */
export async function readEvents(response: Response, onEvent: (event: EventSourceMessage) => boolean): Promise<void> {
  const { createParser } = await import('eventsource-parser')
  const events: EventSourceMessage[] = []
  const parser = createParser({ onEvent: (event) => events.push(event) })
  const body = response.body ?? new Blob([await response.text()]).stream()
  const reader = body.pipeThrough(new TextDecoderStream()).getReader()
  let unfinished = ''
  try {
    while (true) {
      const { done, value } = await reader.read()
      const text = unfinished + (done ? '\n\n' : value)
      const end = text.lastIndexOf('\n') + 1
      unfinished = text.slice(end)
      parser.feed(text.slice(0, end).replace(recordLine, '$1$2\n'))
      if (events.splice(0).some(onEvent) || done) return
    }
  } finally {
    // Fails if the stream has ended already.
    reader.cancel().catch(() => {})
  }
}
