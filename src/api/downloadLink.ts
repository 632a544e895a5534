import type { SavedFile } from '@/platform/mediaStore'
import { hasMediaStore } from '@/platform/nativeApp'

const objectUrlLifetime = 60_000

export function clickDownloadLink(address: string, filename: string): void {
  const link = document.createElement('a')
  link.href = address
  link.download = filename
  link.rel = 'noopener'
  document.body.append(link)
  link.click()
  link.remove()
}

/** Saves a blob as a file. Returns the saved file on Android, null in browsers, which don't report the result. */
export async function saveBlobToDevice(blob: Blob, filename: string): Promise<SavedFile | null> {
  if (hasMediaStore()) {
    const { saveToAndroid } = await import('@/platform/mediaStore')
    return saveToAndroid(blob, filename)
  }
  const address = URL.createObjectURL(blob)
  clickDownloadLink(address, filename)
  // Some browsers read the blob only after the click.
  setTimeout(() => URL.revokeObjectURL(address), objectUrlLifetime)
  return null
}
