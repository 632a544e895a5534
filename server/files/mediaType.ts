const extensions: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'video/quicktime': 'mov',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
}

/** Detects pictures and videos by their first bytes (as latin1), since names and declared types may be wrong. */
export function mediaTypeOf(firstBytes: string): string | undefined {
  if (firstBytes.startsWith('\x89PNG')) return 'image/png'
  if (firstBytes.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (firstBytes.startsWith('GIF8')) return 'image/gif'
  if (firstBytes.startsWith('RIFF') && firstBytes.slice(8, 12) === 'WEBP') return 'image/webp'
  if (firstBytes.startsWith('BM')) return 'image/bmp'
  if (/^\s*(?:<\?xml[^>]*>\s*)?(?:<!--[^>]*-->\s*)?<svg[\s>]/i.test(firstBytes)) return 'image/svg+xml'
  if (firstBytes.startsWith('\x1a\x45\xdf\xa3')) return 'video/webm'
  if (firstBytes.slice(4, 8) !== 'ftyp') return undefined
  const brand = firstBytes.slice(8, 12)
  if (/^avi[fs]$/.test(brand)) return 'image/avif'
  return brand.startsWith('qt') ? 'video/quicktime' : 'video/mp4'
}

/** File extension without the dot. */
export const mediaExtension = (mimeType: string): string => extensions[mimeType] ?? mimeType.replace(/^.*\//, '')
