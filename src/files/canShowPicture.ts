/** Whether this browser can draw a picture: it may be damaged, or of a kind that only some cameras and scanners know. */
export async function canShowPicture(file: Blob): Promise<boolean> {
  const picture = new Image()
  // Nothing here draws any.
  if (!('decode' in picture)) return true
  const address = URL.createObjectURL(file)
  const isDrawn = await new Promise<boolean>((resolve) => {
    picture.onload = () => resolve(true)
    picture.onerror = () => resolve(false)
    picture.src = address
  })
  URL.revokeObjectURL(address)
  return isDrawn
}
