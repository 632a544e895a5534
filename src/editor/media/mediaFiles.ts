/*
 * Checks chosen files before the upload and turns them into list items with a kind, a first status
 * and a message where needed; refused files stay in the list with their reason.
 */
import { t } from '@/i18n'
import { isVideoFile, withPictureType } from './uploads'
import '../texts'

export type MediaKind = 'image' | 'video'

/** A file chosen for a note, with its upload status. */
export interface MediaItem {
  /**
   * Index and name, such as `0-a.png`, so files with equal names in one batch stay distinct.
   */
  id: string
  file: File
  /** null: neither an image nor a video. */
  kind: MediaKind | null
  status: 'ready' | 'uploading' | 'success' | 'error'
  error?: string
  warning?: string
  /** Refused by the client; the file is never uploaded. */
  isRefused: boolean
}

/**
 * Files beyond this count are left out without an item or a message here.
 */
export const maxFilesAtOnce = 30
const largeFileSize = 100 * 2 ** 20
const maxFileSize = 2 ** 30

export function classifyMediaFiles(files: readonly File[]): MediaItem[] {
  return files.slice(0, maxFilesAtOnce).map((file, index) => {
    const kind = mediaKindOf(file)
    const error = refusalReason(file, kind)
    const isSlow = !error && file.size > largeFileSize
    return {
      id: `${index}-${file.name}`,
      file,
      kind,
      status: error ? 'error' : 'ready',
      error,
      warning: isSlow ? t('mediaSheet.largeFile') : undefined,
      isRefused: error !== undefined,
    }
  })
}

function mediaKindOf(file: File): MediaKind | null {
  // The filled-in type serves only this test; the item keeps the file as it was chosen.
  if (withPictureType(file).type.toLowerCase().startsWith('image/')) return 'image'
  return isVideoFile(file) ? 'video' : null
}

/**
 * The kind is tested first, so an empty text file is refused for its type. A file of exactly 1 GiB
 * still passes.
 */
function refusalReason({ size }: File, kind: MediaKind | null): string | undefined {
  if (!kind) return t('mediaSheet.onlyPicturesAndVideos')
  if (size <= 0) return t('mediaSheet.unreadable')
  return size > maxFileSize ? t('mediaSheet.tooLarge') : undefined
}
