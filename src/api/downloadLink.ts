import type { SavedFile } from '@/platform/mediaStore'
import { hasMediaStore } from '@/platform/nativeApp'

const objectAddressLifetime = 60_000

/** Saves the file behind an address under a name of its own, the way the platform saves files. */
export function followDownloadLink(address: string, filename: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = filename
  link.rel = 'noopener'
  document.body.append(link)
  link.click()
  link.remove()
}

/** Saves a file that this page holds. An Android phone says what became of it; a browser never does. */
export async function saveBlobToDevice(blob: Blob, filename: string): Promise<SavedFile | null> {
  if (hasMediaStore()) {
    const { saveToAndroid } = await import('@/platform/mediaStore')
    return saveToAndroid(blob, filename)
  }
  const address = URL.createObjectURL(blob)
  followDownloadLink(address, filename)
  // Some browsers begin to read it only after the click.
  setTimeout(() => URL.revokeObjectURL(address), objectAddressLifetime)
  return null
}
