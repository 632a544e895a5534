/** Whether a file of this type is safe to open on our origin: HTML and SVG could run scripts with our session. */
export function isInertType(mimeType: string): boolean {
  const type = mimeType.split(';')[0] ?? ''
  return /^(image|audio|video)\/(?!svg)|^(application\/pdf|text\/plain)$/.test(type) && !type.endsWith('xml')
}

/** Use for object URLs, which have our origin, too: files of other types can only be downloaded. */
export function asInertBlob(blob: Blob): Blob {
  return isInertType(blob.type) ? blob : new Blob([blob], { type: 'application/octet-stream' })
}
