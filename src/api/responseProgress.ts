/** Compressed bytes. Even on a very slow connection, shorter responses take less than half a minute. */
const minWatchedLength = 50_000

/** Calls `onChunk` for every chunk of a long response as it arrives. */
export function watchResponseProgress(response: Response, onChunk: () => void): Response {
  const length = response.headers.get('content-length')
  if (!response.body || (length && Number(length) < minWatchedLength)) return response
  const chunks = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      onChunk()
      controller.enqueue(chunk)
    },
  })
  return new Response(response.body.pipeThrough(chunks), response)
}
