/*
 * Hands files to the `MediaStoreSave` plug-in as Base64 text, and opens URIs through it. `encode`
 * checks and converts each file before the plug-in is called. An answer that doesn't confirm
 * success becomes an error in the page's language, except that a file save the user cancels
 * resolves.
 */
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { maxPhoneFile, withPlugin } from './nativeApp'

/* Saves files to an Android phone. Download links have no effect in the app's web view. */

export interface PhoneFile {
  blob: Blob
  fileName: string
  mimeType: string
}

export interface SavedFile {
  success: boolean
  uri: string
  displayPath?: string
  /** The user has closed the save dialog. */
  canceled?: boolean
}

export async function saveImageToAndroidGallery(image: PhoneFile): Promise<SavedFile> {
  const encoded = await encode(image)
  const saved = await callPlugin((plugin) => plugin.saveImage({ ...encoded, relativePath: 'Pictures/Sorna Note' }))
  // Success without a URI counts as a failure. Unlike in `saveFileToAndroid`, so does a cancelled
  // answer.
  if (saved.success && saved.uri) return saved
  throw error('Android 相册保存失败：系统没有返回有效文件地址', 'The phone did not take the picture into its gallery')
}

interface EncodedFile {
  base64Data: string
  fileName: string
  mimeType: string
}

interface MediaStorePlugin {
  saveImage(image: EncodedFile & { relativePath: string }): Promise<SavedFile>
  saveFile(file: EncodedFile): Promise<SavedFile>
  shareFiles(share: { files: readonly EncodedFile[]; title: string }): Promise<{ success: boolean }>
  openUri(target: { uri: string; mimeType: string }): Promise<{ success: boolean }>
}

const callPlugin = <T>(call: (plugin: MediaStorePlugin) => Promise<T>) => withPlugin('MediaStoreSave', call)

const error = (zh: string, en: string) => new Error(localize(zh, en))

/** This folder can't import `src/i18n`, so the language comes from the `lang` attribute. */
const localize = (zh: string, en: string) => (document.documentElement.lang.startsWith('en') ? en : zh)

async function encode({ blob, fileName, mimeType }: PhoneFile): Promise<EncodedFile> {
  // Comes before the read, so a file that is too large is never turned into text. Exactly 50 MiB
  // is already refused.
  if (blob.size >= maxPhoneFile) {
    throw error('文件过大，无法保存到手机，请在电脑上下载', 'This file is too large for the phone app. Use a computer')
  }
  const dataUrl = await readAsDataUrl(blob)
  // Keeps what follows the first comma: 'data:image/png;base64,YWJj' becomes 'YWJj'.
  return { base64Data: dataUrl.slice(dataUrl.indexOf(',') + 1), fileName, mimeType }
}

export async function saveFileToAndroid(file: PhoneFile): Promise<SavedFile> {
  const encoded = await encode(file)
  const saved = await callPlugin((plugin) => plugin.saveFile(encoded))
  // Closing the dialog is no error, so callers must look at `canceled` before they use `uri`.
  if (saved.canceled || (saved.success && saved.uri)) return saved
  throw error('保存到系统文件失败：未获得目标文件地址', 'The phone did not save the file')
}

/** Saves pictures to the gallery. For other files, the user chooses the place. */
export function saveToAndroid(blob: Blob, fileName: string): Promise<SavedFile> {
  // Drops parameters: 'image/svg+xml;charset=utf-8' becomes 'image/svg+xml'. A blob without a type
  // counts as plain binary data.
  const mimeType = blob.type.replace(/;.*/, '') || 'application/octet-stream'
  // 'image/png' matches, while the lookahead sends 'image/svg+xml' to the save dialog.
  const save = /^image\/(?!svg)/.test(mimeType) ? saveImageToAndroidGallery : saveFileToAndroid
  return save({ blob, fileName, mimeType })
}

export async function shareExportedFiles(files: readonly PhoneFile[]): Promise<void> {
  if (files.length === 0) throw error('没有可分享的导出文件', 'There is nothing to share')
  const encoded: EncodedFile[] = []
  // One at a time and in order. The size limit holds for each file, not for their sum, and one
  // refused file stops the whole share before the phone is called.
  for (const file of files) encoded.push(await encode(file))
  const title = localize('Sorna Note 导出', 'Sorna Note export')
  const { success } = await callPlugin((plugin) => plugin.shareFiles({ files: encoded, title }))
  if (!success) throw error('无法打开 Android 系统分享面板', 'The phone’s share sheet did not open')
}

/**
 * Pass `mimeType` for anything but pictures, since the default asks for an app that opens images.
 */
export async function openAndroidUri(uri: string, mimeType = 'image/*'): Promise<void> {
  if (!uri) throw error('导出结果没有可打开的地址', 'There is nothing to open')
  const { success } = await callPlugin((plugin) => plugin.openUri({ uri, mimeType }))
  if (!success) throw error('系统中没有可以打开该文件的应用', 'No app on this phone can open the file')
}
