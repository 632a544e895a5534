/** SVG images can't be edited: they have no pixels. */
export function isSvgImageSource(src: string): boolean {
  const address = src.trim().toLowerCase()
  return address.startsWith('data:image/svg+xml') || /^[^?#]*\.svg(?:[?#]|$)/.test(address)
}

/**
 * The extension follows the type of the blob, with PNG as the fallback, and replaces the old one:
 * "photo.jpeg" holding a PNG becomes "photo.png". A blank name gets a timestamp.
 */
export function toEditedImageFile(picture: Blob, filename: string): File {
  const type = picture.type || 'image/png'
  const extension = type.includes('webp') ? 'webp' : /jpe?g/.test(type) ? 'jpg' : 'png'
  const name = (filename.trim() || `edited-image-${Date.now()}`).replace(/\.[a-z0-9]{2,5}$/i, '')
  return new File([picture], `${name}.${extension}`, { type })
}
