const endings: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/svg+xml': 'svg',
  'video/quicktime': 'mov',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
}

/** Detects pictures and videos by their first bytes (as latin1), since names and declared types may be wrong. */
export function mediaTypeOf(start: string): string | undefined {
  if (start.startsWith('\x89PNG')) return 'image/png'
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (start.startsWith('GIF8')) return 'image/gif'
  if (start.startsWith('RIFF') && start.slice(8, 12) === 'WEBP') return 'image/webp'
  if (start.startsWith('BM')) return 'image/bmp'
  if (/^\s*(?:<\?xml[^>]*>\s*)?(?:<!--[^>]*-->\s*)?<svg[\s>]/i.test(start)) return 'image/svg+xml'
  if (start.startsWith('\x1a\x45\xdf\xa3')) return 'video/webm'
  if (start.slice(4, 8) !== 'ftyp') return undefined
  const brand = start.slice(8, 12)
  if (/^avi[fs]$/.test(brand)) return 'image/avif'
  return brand.startsWith('qt') ? 'video/quicktime' : 'video/mp4'
}

/** File extension without the dot. */
export const mediaEnding = (mimeType: string): string => endings[mimeType] ?? mimeType.replace(/^.*\//, '')
