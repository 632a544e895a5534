import { hasNativePlugin, isAndroidApp, onPluginEvent, withPlugin } from './nativeApp'

/* What other apps have shared into the Android app, and waits there. */

export interface ShareImportItem {
  id: string
  /** Any other than "ready": the file can't be imported. */
  status: string
  name: string
  mimeType?: string
  size?: number
  /** As the other app gave it. */
  sourceSize?: number
  /** The other app had named a wrong type. */
  mimeMismatch?: boolean
  error?: string
}

export interface ShareImportPayload {
  id: string
  /** Ends in SEND, SEND_MULTIPLE or VIEW. */
  action: string
  /** The other app. */
  sourceLabel?: string
  subject?: string
  text?: string
  url?: string
  captureError?: string
  items?: ShareImportItem[]
}

export interface ShareUpload {
  payloadId: string
  itemId: string
  apiBaseUrl: string
  token: string
  /** "files": the library; "attachment": the note `noteId`. */
  destination: 'files' | 'attachment'
  workspaceId: string
  noteId?: string
  folderId?: string
}

export const isShareImportAvailable = () => isAndroidApp() && hasNativePlugin('ShareImport')

export async function getPendingShares(): Promise<ShareImportPayload[]> {
  if (!isShareImportAvailable()) return []
  return (await ask((plugin) => plugin.getPending())).payloads ?? []
}

interface ShareImportPlugin {
  getPending(): Promise<{ payloads?: ShareImportPayload[] }>
  uploadItem(upload: ShareUpload): Promise<{ response: unknown }>
  completeItems(done: { payloadId: string; itemIds: readonly string[]; consumeText: boolean }): Promise<void>
  discardPayload(payload: { payloadId: string }): Promise<void>
  cancelUpload(item: { itemId: string }): Promise<{ cancelled: boolean }>
}

const ask = <T>(question: (plugin: ShareImportPlugin) => Promise<T>) => withPlugin('ShareImport', question)

/** The phone sends the file to the server by itself, and gives the server's answer. */
export const uploadShareItem = (upload: ShareUpload) => ask((plugin) => plugin.uploadItem(upload))

/** They wait no longer. `consumeText`: neither do the share's words. */
export function completeShareItems(payloadId: string, itemIds: readonly string[], consumeText = false): Promise<void> {
  return ask((plugin) => plugin.completeItems({ payloadId, itemIds, consumeText }))
}

export const discardSharePayload = (payloadId: string) => ask((plugin) => plugin.discardPayload({ payloadId }))

export const cancelShareUpload = (itemId: string) => ask((plugin) => plugin.cancelUpload({ itemId }))

export const onShareReceived = (listener: () => void) => onPluginEvent('ShareImport', 'shareReceived', listener)

export function onShareUploadProgress(listener: (progress: { itemId: string; percent?: number }) => void): () => void {
  return onPluginEvent('ShareImport', 'uploadProgress', listener)
}
