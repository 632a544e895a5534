/**
 * Whether browsers only show or play such a file. What else people attach may be a page, and pages of our own origin
 * act in the reader's name.
 */
export function isInertType(mimeType: string): boolean {
  const type = mimeType.split(';')[0] ?? ''
  return /^(image|audio|video)\/(?!svg)|^(application\/pdf|text\/plain)$/.test(type) && !type.endsWith('xml')
}

/** For object addresses, which belong to our own origin, too: what isn't inert is only good for saving. */
export function asInertBlob(blob: Blob): Blob {
  return isInertType(blob.type) ? blob : new Blob([blob], { type: 'application/octet-stream' })
}
