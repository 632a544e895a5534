/**
 * Turns MIME types into file name extensions by a lookup in a fixed table.
 */
const office = 'application/vnd.openxmlformats-officedocument'

/**
 * Keys must be in lower case, since the lookup converts its input to that. Values have no leading
 * dot.
 */
const extensions: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'image/bmp': 'bmp',
  'image/x-icon': 'ico',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'application/x-zip-compressed': 'zip',
  'application/x-rar-compressed': 'rar',
  'application/x-7z-compressed': '7z',
  'application/msword': 'doc',
  [`${office}.wordprocessingml.document`]: 'docx',
  'application/vnd.ms-excel': 'xls',
  [`${office}.spreadsheetml.sheet`]: 'xlsx',
  'application/vnd.ms-powerpoint': 'ppt',
  [`${office}.presentationml.presentation`]: 'pptx',
  'audio/mpeg': 'mp3',
  'audio/wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/mp4': 'm4a',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'text/plain': 'txt',
  'text/csv': 'csv',
  'application/json': 'json',
}

/** '' for unknown types. */
export function extensionForMime(mimeType: string): string {
  // Parameters, spaces and case don't matter: "Text/Plain; charset=utf-8" is looked up as
  // "text/plain" and gives "txt".
  return extensions[mimeType.split(';')[0]?.trim().toLowerCase() ?? ''] ?? ''
}
