import { inlineText } from '@/i18n/inlineTexts'
import { isVideoFile, withPictureType } from './uploads'

export type MediaKind = 'image' | 'video'

/** A file that was chosen for a note, and what became of it. */
export interface MediaItem {
  id: string
  file: File
  /** null: neither a picture nor a video. */
  kind: MediaKind | null
  status: 'ready' | 'uploading' | 'success' | 'error'
  error?: string | undefined
  warning?: string | undefined
  /** Refused before any upload; it is never sent. */
  isRefused: boolean
}

export const MOST_FILES_AT_ONCE = 30
const LARGE = 100 * 2 ** 20
const LARGEST = 2 ** 30

export function mediaKindOf(file: File): MediaKind | null {
  if (withPictureType(file).type.toLowerCase().startsWith('image/')) return 'image'
  return isVideoFile(file) ? 'video' : null
}

export function classifyMediaFiles(files: readonly File[]): MediaItem[] {
  return files.slice(0, MOST_FILES_AT_ONCE).map((file, index) => {
    const kind = mediaKindOf(file)
    const error = refusal(file, kind)
    const isSlow = !error && file.size > LARGE
    return {
      id: `${index}-${file.name}`,
      file,
      kind,
      status: error ? 'error' : 'ready',
      error,
      warning: isSlow ? inlineText(['大文件上传可能需要较长时间', 'A large file may take a while']) : undefined,
      isRefused: error !== undefined,
    }
  })
}

function refusal({ size }: File, kind: MediaKind | null): string | undefined {
  if (!kind) return inlineText(['仅支持图片或视频', 'Only pictures and videos'])
  if (size <= 0) {
    return inlineText(['文件为空或来源应用未授予读取权限', 'The file is empty, or its app does not let it be read'])
  }
  return size > LARGEST ? inlineText(['单个媒体文件不能超过 1GB', 'A file can have 1 GB at most']) : undefined
}
