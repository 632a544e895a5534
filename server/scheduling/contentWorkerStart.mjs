// The other thread of contentWorker.ts: a page without a browser, in which the client's own conversions run.
import { parentPort } from 'node:worker_threads'
import { JSDOM } from 'jsdom'
import { tsImport } from 'tsx/esm/api'

const { window } = new JSDOM('<!doctype html>')
// Whoever looks something up in a document has its window listen for keys: each text would stay in memory for good.
window.addEventListener = () => {}
for (const name of [
  'window',
  'document',
  'Node',
  'Element',
  'HTMLElement',
  'DOMParser',
  'XMLSerializer',
  'NodeFilter',
]) {
  globalThis[name] ??= name === 'window' ? window : window[name]
}

const { runContentJob } = await tsImport('../../src/content/runConversion.ts', import.meta.url)

parentPort.on('message', ({ id, job }) => {
  try {
    parentPort.postMessage({ id, result: runContentJob(job) })
  } catch (error) {
    parentPort.postMessage({ id, error: String(error?.message ?? error) })
  }
})
parentPort.postMessage({ ready: true })
