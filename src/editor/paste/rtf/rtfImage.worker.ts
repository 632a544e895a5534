/*
 * Answers each posted RTF string with its images, transferring buffers instead of copying.
 */
import { extractRtfImages } from './rtfPictures'

addEventListener('message', ({ data }: MessageEvent<string>) => {
  const pictures = extractRtfImages(data)
  postMessage(pictures, { transfer: pictures.map(({ bytes }) => bytes.buffer) })
})
