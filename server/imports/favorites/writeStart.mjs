// The worker thread of favorites/index.ts.
import { parentPort } from 'node:worker_threads'
import { tsImport } from 'tsx/esm/api'

const { favoriteToHtml } = await tsImport('./write.ts', import.meta.url)

// The `id` returns with either the result or the error, so that the sender can match answers to
// jobs.
parentPort.on('message', ({ id, job: { favorite, places } }) => {
  try {
    parentPort.postMessage({ id, result: favoriteToHtml(favorite, (path) => places.get(path)) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
})
// Sent once the converter is loaded and the listener is attached.
parentPort.postMessage({ ready: true })
