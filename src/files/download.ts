import { api, resolveAttachmentUrl } from '@/api'
import { followDownloadLink } from '@/api/downloadLink'
import { t } from '@/i18n'
import { isNativeApp } from '@/platform/nativeApp'

const OBJECT_ADDRESS_LIFETIME = 60_000

/** Files that travel over the server: some platforms save from an address only. */
const isStageableExportName = (name: string) => /\.(?:md|markdown|zip|pdf|docx)$/i.test(name.trim())

/** Saves a file made here, the way that works on every platform. Fails only where this page can't save by itself. */
export async function saveBlob(blob: Blob, filename: string): Promise<void> {
  const name = filename || 'export.bin'
  const isPhoneShell = isNativeApp()
  if (!isPhoneShell && !isStageableExportName(name)) return saveBlobLocally(blob, name)
  try {
    // Older servers take texts and archives under this type only; the name keeps its ending.
    const isKnownType = !/\.(?:md|markdown|zip)$/i.test(name.trim())
    const body = isKnownType ? blob : new Blob([blob], { type: 'application/pdf' })
    const { downloadToken, filename: stagedName } = await api.stageGeneratedExport(body, name)
    api.downloadMarkdownExport(downloadToken, stagedName)
  } catch (error) {
    if (isPhoneShell) throw error
    console.warn('[reliable-export] HTTP staging unavailable; falling back to Blob download', error)
    saveBlobLocally(blob, name)
  }
}

/** Never asks the server: for files that came from there, and for secrets. */
export function saveBlobLocally(blob: Blob, filename: string): void {
  const address = URL.createObjectURL(blob)
  followDownloadLink(address, filename || 'export.bin')
  setTimeout(() => URL.revokeObjectURL(address), OBJECT_ADDRESS_LIFETIME)
}

/** Saves an attachment under its own name. */
export async function downloadAttachment(url: string, filename: string): Promise<void> {
  if (!url) throw new Error(t('fixed.editor.noDownloadLink'))
  const address = new URL(resolveAttachmentUrl(url), window.location.href)
  const isOwn = address.pathname.startsWith('/api/attachments/')
  if (isOwn) address.searchParams.set('download', '1')
  if (address.origin === window.location.origin && !isNativeApp()) {
    followDownloadLink(address.href, filename)
    return
  }
  // Sites that share their pictures with everybody refuse requests that carry cookies.
  const response = await fetch(address, { credentials: isOwn ? 'include' : 'same-origin' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  saveBlobLocally(await response.blob(), filename)
}
