/** Compressed bytes. Even on a very slow connection, shorter responses take less than half a minute. */
const minWatchedLength = 50_000

/** Calls `onPiece` for every chunk of a long response as it arrives. */
export function watchResponseProgress(response: Response, onPiece: () => void): Response {
  const length = response.headers.get('content-length')
  if (!response.body || (length && Number(length) < minWatchedLength)) return response
  const pieces = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, reader) {
      onPiece()
      reader.enqueue(piece)
    },
  })
  return new Response(response.body.pipeThrough(pieces), response)
}
