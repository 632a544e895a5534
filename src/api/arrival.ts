/** In bytes on the line, where lists are packed to a fifth: on a very slow one even this takes half a minute. */
const LONG_ANSWER = 50_000

/** Tells of every piece of a long answer as it arrives. */
export function watchArrival(response: Response, onPiece: () => void): Response {
  const length = response.headers.get('content-length')
  if (!response.body || (length && Number(length) < LONG_ANSWER)) return response
  const pieces = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, reader) {
      onPiece()
      reader.enqueue(piece)
    },
  })
  return new Response(response.body.pipeThrough(pieces), response)
}

/**
 * The answer to a request whose data are still arriving as part of something longer. Blanks tell whoever waits that they
 * do, and JSON may begin with any number of them.
 */
export function answerInTime(follow: (onPiece: () => void) => Promise<unknown>): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder()
  let isWanted = true
  return new ReadableStream({
    async start(reader) {
      const send = (text: string) => isWanted && reader.enqueue(encoder.encode(text))
      follow(() => send(' ')).then(
        (data) => {
          send(JSON.stringify(data))
          if (isWanted) reader.close()
        },
        (error) => isWanted && reader.error(error),
      )
    },
    cancel() {
      isWanted = false
    },
  })
}
