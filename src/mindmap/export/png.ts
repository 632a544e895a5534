import type { MindMapPicture } from './svg'

const scales = [2, 1.5, 1, 0.75, 0.5, 0.35, 0.25]

/** Renders at double size, or smaller if the browser's canvas is limited. Returns `null` if no size works. */
export async function renderPng({ svgContent, width, height }: MindMapPicture): Promise<Blob | null> {
  const url = URL.createObjectURL(new Blob([svgContent], { type: 'image/svg+xml;charset=utf-8' }))
  try {
    const picture = new Image()
    picture.src = url
    await picture.decode()
    for (const scale of scales) {
      const blob = await drawPng(picture, Math.ceil(width * scale), Math.ceil(height * scale))
      if (blob) return blob
    }
    return null
  } finally {
    URL.revokeObjectURL(url)
  }
}

async function drawPng(picture: HTMLImageElement, width: number, height: number): Promise<Blob | null> {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d')
  if (!context) return null
  context.drawImage(picture, 0, 0, width, height)
  try {
    // A canvas that is too large stays empty without an error. Otherwise, its corner is white.
    if (context.getImageData(0, 0, 1, 1).data[3] === 0) return null
    return await new Promise((resolve) => canvas.toBlob(resolve, 'image/png'))
  } catch {
    return null // as above, in other browsers
  } finally {
    // Frees the memory of the canvas immediately.
    canvas.width = 0
  }
}
