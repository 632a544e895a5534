/*
 * Describes what can be done with the selected image as two fixed lists, one of actions and one of
 * sizes. An entry carries its texts and a `run` that receives only the session, so the commands
 * have to find the selected image from there. The optional checks work the other way round: they
 * see only the image's attributes and no session, so they can't depend on the rest of the
 * document.
 */
import {
  CaretsToAxisDashedVertical,
  Copy,
  Download,
  Expand,
  HardDriveDownload,
  ImageUp,
  type LucideIcon,
  PencilRuler,
  RotateCcwSquare,
  RotateCwSquare,
  Trash2,
} from 'lucide-react'
import { isDownloadAllowed } from '@/api/attachmentAccess'
import { parseBooleanAttr } from '@/content/schema/image'
import type { TextKey } from '@/i18n'
import {
  copyImageAddress,
  deleteSelectedImage,
  downloadSelectedImage,
  openImageEditor,
  openImageViewer,
  replaceSelectedImage,
} from '../commands/images'
import { isLocalizableImageUrl, localizeSelectedImage } from '../commands/localizeImage'
import type { EditorSession } from '../editorSession'
import { flipSelectedImage, resizeSelectedImage, rotateSelectedImage } from '../nodes/images/imageTransforms'
import '../texts'

/** An action for the selected image. The image toolbar and the phone's sheet show them in this order. */
export interface ImageAction {
  name: string
  icon: LucideIcon
  label: TextKey
  /**
   * Key of a second, shorter text; here only rotating and flipping have one.
   */
  caption?: TextKey
  danger?: boolean
  /** Shown in the first row of the phone's sheet; the others are under "more". */
  isPrimary?: boolean
  /** Whether the action applies to an image with these attributes; by default to all. */
  isOffered?(attributes: Record<string, unknown>): boolean
  /**
   * Only for actions that switch something on and off, here flipping. Rotating has no such state.
   */
  isPressed?(attributes: Record<string, unknown>): boolean
  run(session: EditorSession): void
}

interface ImageSize {
  label: TextKey
  run(session: EditorSession): void
}

export const imageActions: readonly ImageAction[] = [
  { name: 'view', icon: Expand, label: 'tiptap.imageViewLarge', isPrimary: true, run: openImageViewer },
  {
    name: 'download',
    icon: Download,
    label: 'tiptap.imageDownload',
    isPrimary: true,
    // `src` is of unknown type. Without the fallback, a missing one would become the text
    // "undefined" or "null" instead of an empty address.
    isOffered: ({ src }) => isDownloadAllowed(String(src ?? '')),
    run: downloadSelectedImage,
  },
  { name: 'replace', icon: ImageUp, label: 'tiptap.imageReplace', isPrimary: true, run: replaceSelectedImage },
  {
    name: 'localize',
    icon: HardDriveDownload,
    label: 'tiptap.imageLocalize',
    isOffered: ({ src }) => isLocalizableImageUrl(String(src ?? '').trim()),
    run: localizeSelectedImage,
  },
  { name: 'copyAddress', icon: Copy, label: 'tiptap.imageCopyAddress', run: copyImageAddress },
  { name: 'delete', icon: Trash2, label: 'tiptap.imageDelete', danger: true, run: deleteSelectedImage },
  { name: 'edit', icon: PencilRuler, label: 'tiptap.imageEdit', isPrimary: true, run: openImageEditor },
  {
    name: 'rotateLeft',
    icon: RotateCcwSquare,
    label: 'image.rotateLeft',
    caption: 'image.rotateLeftShort',
    // Degrees: negative turns counterclockwise, as the icon shows.
    run: (session) => rotateSelectedImage(session, -90),
  },
  {
    name: 'rotateRight',
    icon: RotateCwSquare,
    label: 'image.rotateRight',
    caption: 'image.rotateRightShort',
    run: (session) => rotateSelectedImage(session, 90),
  },
  {
    name: 'flip',
    icon: CaretsToAxisDashedVertical,
    label: 'image.flip',
    caption: 'image.flipShort',
    // Parsed rather than tested for truth, since a text such as "false" would count as true.
    isPressed: ({ flipX }) => parseBooleanAttr(flipX),
    run: flipSelectedImage,
  },
]

/**
 * Relative sizes in ascending order, then the original size, which is requested by leaving out the
 * fraction.
 */
export const imageSizes: readonly ImageSize[] = [
  ...([25, 50, 75, 100] as const).map(createRelativeSize),
  { label: 'tiptap.imageSizeOriginal', run: (session) => resizeSelectedImage(session) },
]

/**
 * The literal type of `percent` lets the compiler check the label's key: 25 gives
 * `tiptap.imageSize25` and the fraction 0.25. Another size needs its own text and a wider type.
 */
function createRelativeSize(percent: 25 | 50 | 75 | 100): ImageSize {
  return {
    label: `tiptap.imageSize${percent}`,
    run: (session) => resizeSelectedImage(session, percent / 100),
  }
}
