/*
 * Decides which picked files may join a moment and reads media and text back from a stored one.
 * validateFiles classifies each file by its MIME type, tests it against the size and count limits,
 * and puts it either in the accepted list or, as a translated message, in the refused list. The
 * form kind only changes the order of the checks and some wording, not the limits. Nothing is kept
 * between calls, so the caller passes the kinds already present each time.
 */
import { resolveAttachmentUrl } from '@/api'
import type { DiaryPost, MomentMedia } from '@/api/routes/diary'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { type TextKey, t } from '@/i18n'
import '../texts'

export type MediaKind = MomentMedia['type']
type RefusalReason = 'type' | 'mix' | 'imageSize' | 'videoSize' | 'images' | 'videos'

export const MAX_MOMENT_IMAGES = 9
export const MAX_MOMENT_VIDEOS = 1
/**
 * 10 MiB, or 10,485,760 bytes. A file of exactly this size still passes, because the check uses a
 * strict comparison.
 */
const maxImageSize = 10 * 2 ** 20
const maxVideoSize = 100 * 2 ** 20
/**
 * Split at the commas without trimming when a file is classified, so a space after a comma would
 * make that type unrecognized.
 */
export const imageTypes = 'image/png,image/jpeg,image/gif,image/webp,image/bmp'
export const videoTypes = 'video/mp4,video/webm,video/quicktime'

/** The composer and the editor check files in different orders and have different messages. */
const rulesByForm: Record<
  'composer' | 'editor',
  { order: readonly RefusalReason[]; imageSizeKey: TextKey; defaultName: string }
> = {
  composer: {
    order: ['type', 'mix', 'imageSize', 'videoSize', 'images', 'videos'],
    imageSizeKey: 'diary.imageTooLarge',
    defaultName: 'image',
  },
  editor: {
    order: ['type', 'imageSize', 'videoSize', 'mix', 'videos', 'images'],
    imageSizeKey: 'diary.media.imageTooLarge',
    defaultName: 'file',
  },
}

/** A signed address, because page elements don't send a token. */
export const diaryMediaUrl = (id: string) => resolveAttachmentUrl(`/api/attachments/${id}`)

export const diaryThumbnailUrl = (id: string) => resolveAttachmentUrl(`/api/attachments/${id}?size=480`)

/**
 * A filled `media` wins. Otherwise each id in `images` becomes an image item: `images: ['a']`
 * gives `[{ id: 'a', type: 'image' }]`.
 */
export function momentMediaList({ media, images }: Pick<DiaryPost, 'media' | 'images'>): MomentMedia[] {
  return media?.length > 0 ? media : (images ?? []).map((id) => ({ id, type: 'image' }))
}

/** The text without Markdown, for previews of one line. */
export function momentPlainText({ contentText }: Pick<DiaryPost, 'contentText'>): string {
  return markdownToPlainText(contentText) || contentText.trim()
}

/** Accepts up to nine images or one video. `existingKinds`: the kinds of the media that the moment already has. */
export function validateFiles(
  files: readonly File[],
  existingKinds: readonly MediaKind[],
  formKind: 'composer' | 'editor',
): { accepted: { file: File; type: MediaKind }[]; refused: string[] } {
  const { order, imageSizeKey, defaultName } = rulesByForm[formKind]
  // A copy that grows with each accepted file, so files of one selection count against each other.
  // With eight existing images and three new ones, the first is accepted and the other two are
  // refused.
  const acceptedKinds = [...existingKinds]
  const accepted: { file: File; type: MediaKind }[] = []
  const refused: string[] = []
  for (const file of files) {
    const type = diaryMediaKind(file)
    const isImage = type === 'image'
    const count = (kind: MediaKind) => acceptedKinds.filter((one) => one === kind).length
    const violations: Record<RefusalReason, boolean> = {
      type: type === null,
      mix: acceptedKinds.some((kind) => kind !== type),
      imageSize: isImage && file.size > maxImageSize,
      videoSize: !isImage && file.size > maxVideoSize,
      images: isImage && count('image') >= MAX_MOMENT_IMAGES,
      videos: !isImage && count('video') >= MAX_MOMENT_VIDEOS,
    }
    // Several rules can be broken at once, but only the first in the form's order is reported. A
    // 12 MiB image added to a video is refused for mixing in the composer and for its size in the
    // editor.
    const reason = order.find((one) => violations[one])
    if (reason || !type) {
      const name = file.name || defaultName
      refused.push(
        {
          type: () => t('diary.media.unsupportedType', { name }),
          mix: () => t('diary.media.noMixImageVideo'),
          imageSize: () => t(imageSizeKey, { name }),
          videoSize: () => t('diary.media.videoTooLarge', { name }),
          images: () => t('diary.media.maxImages', { n: MAX_MOMENT_IMAGES }),
          videos: () => t('diary.media.maxVideos', { n: MAX_MOMENT_VIDEOS }),
        }[reason ?? 'type'](),
      )
    } else {
      acceptedKinds.push(type)
      accepted.push({ file, type })
    }
  }
  return { accepted, refused }
}

function diaryMediaKind({ type }: Pick<File, 'type'>): MediaKind | null {
  const mimeType = type.toLowerCase()
  if (imageTypes.split(',').includes(mimeType)) return 'image'
  return videoTypes.split(',').includes(mimeType) ? 'video' : null
}
