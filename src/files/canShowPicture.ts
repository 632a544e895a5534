/** Returns whether this browser can display an image. It may be damaged or in an unsupported format. */
export async function canShowPicture(file: Blob): Promise<boolean> {
  const picture = new Image()
  // Not a real browser, as in tests.
  if (!('decode' in picture)) return true
  const url = URL.createObjectURL(file)
  const hasLoaded = await new Promise<boolean>((resolve) => {
    picture.onload = () => resolve(true)
    picture.onerror = () => resolve(false)
    picture.src = url
  })
  URL.revokeObjectURL(url)
  return hasLoaded
}
