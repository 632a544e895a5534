import { hasNativePlugin, isAndroidApp, onPluginEvent, withPlugin } from './nativeApp'

/* Files and texts that other Android apps have shared with this one. They wait in the app until they are imported. */

export interface ShareImportItem {
  id: string
  /** Only "ready" files can be imported. */
  status: string
  name: string
  mimeType?: string
  size?: number
  /** Size declared by the other app. */
  sourceSize?: number
  mimeMismatch?: boolean
  error?: string
}

export interface ShareImportPayload {
  id: string
  /** Ends in SEND, SEND_MULTIPLE or VIEW. */
  action: string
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
  return (await callPlugin((plugin) => plugin.getPending())).payloads ?? []
}

interface ShareImportPlugin {
  getPending(): Promise<{ payloads?: ShareImportPayload[] }>
  uploadItem(upload: ShareUpload): Promise<{ response: unknown }>
  completeItems(done: { payloadId: string; itemIds: readonly string[]; consumeText: boolean }): Promise<void>
  discardPayload(payload: { payloadId: string }): Promise<void>
  cancelUpload(item: { itemId: string }): Promise<{ cancelled: boolean }>
}

const callPlugin = <T>(call: (plugin: ShareImportPlugin) => Promise<T>) => withPlugin('ShareImport', call)

/** The phone uploads the file itself, and returns the server's response. */
export const uploadShareItem = (upload: ShareUpload) => callPlugin((plugin) => plugin.uploadItem(upload))

/** Removes imported items. `consumeText`: also the shared text. */
export function completeShareItems(payloadId: string, itemIds: readonly string[], consumeText = false): Promise<void> {
  return callPlugin((plugin) => plugin.completeItems({ payloadId, itemIds, consumeText }))
}

export const discardSharePayload = (payloadId: string) => callPlugin((plugin) => plugin.discardPayload({ payloadId }))

export const cancelShareUpload = (itemId: string) => callPlugin((plugin) => plugin.cancelUpload({ itemId }))

export const onShareReceived = (listener: () => void) => onPluginEvent('ShareImport', 'shareReceived', listener)

export function onShareUploadProgress(listener: (progress: { itemId: string; percent?: number }) => void): () => void {
  return onPluginEvent('ShareImport', 'uploadProgress', listener)
}
