/** In bytes on the line, where lists are packed to a fifth: on a very slow one even this takes half a minute. */
const minLongAnswer = 50_000

/** Tells of every piece of a long answer as it arrives. */
export function watchResponseProgress(response: Response, onPiece: () => void): Response {
  const length = response.headers.get('content-length')
  if (!response.body || (length && Number(length) < minLongAnswer)) return response
  const pieces = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, reader) {
      onPiece()
      reader.enqueue(piece)
    },
  })
  return new Response(response.body.pipeThrough(pieces), response)
}
