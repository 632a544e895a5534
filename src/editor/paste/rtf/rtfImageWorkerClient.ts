import { extractRtfImages, type RtfPicture } from './rtfPictures'

/** Extracts images in a worker, because the RTF may have many megabytes; on the main thread if workers fail. */
export async function extractRtfImagesAsync(rtf: string): Promise<RtfPicture[]> {
  if (typeof Worker === 'undefined') return extractRtfImages(rtf)
  let worker: Worker | undefined
  try {
    worker = new Worker(new URL('./rtfImage.worker.ts', import.meta.url), { type: 'module', name: 'sorna-rtf-image' })
    return await requestImages(worker, rtf)
  } catch (error) {
    console.warn('[rtfImageWorkerClient] worker unavailable, falling back:', error)
    return extractRtfImages(rtf)
  } finally {
    worker?.terminate()
  }
}

function requestImages(worker: Worker, rtf: string): Promise<RtfPicture[]> {
  return new Promise((resolve, reject) => {
    worker.onmessage = ({ data }: MessageEvent<RtfPicture[]>) => resolve(data)
    worker.onerror = (event) => reject(new Error(event.message || 'RTF worker crashed'))
    worker.postMessage(rtf)
  })
}
