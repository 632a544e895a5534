// The worker thread of contentWorker.ts: runs the client's conversions with a DOM from jsdom.
import { parentPort } from 'node:worker_threads'
import { JSDOM } from 'jsdom'
import { tsImport } from 'tsx/esm/api'

const { window } = new JSDOM('<!doctype html>')
// jsdom adds key listeners for each parsed document, and these would keep every text in memory.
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
