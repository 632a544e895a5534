// The worker thread of documentTrials.ts. Plain JavaScript starts faster than TypeScript, and users wait for the result.
import { parentPort } from 'node:worker_threads'
import * as Y from 'yjs'

const originsIn = (doc) => doc.getArray('origin').length

/** Returns why the document refuses the change, or undefined. Without a change: the milliseconds that loading takes. */
function tryOut({ updates, change }) {
  const begun = performance.now()
  const doc = new Y.Doc()
  doc.transact(() => {
    for (const update of updates) Y.applyUpdate(doc, update)
  })
  if (!change) return performance.now() - begun
  const origins = originsIn(doc)
  try {
    Y.applyUpdate(doc, change)
  } catch {
    return 'invalid_update'
  }
  if (originsIn(doc) !== origins) return 'other_history'
  doc.getText('content').toString()
  return doc.store.pendingStructs || doc.store.pendingDs ? 'incomplete' : undefined
}

parentPort.on('message', ({ id, job }) => {
  try {
    parentPort.postMessage({ id, result: tryOut(job) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
})
parentPort.postMessage({ ready: true })
