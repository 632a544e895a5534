/*
 * Turns a note into PNG, JPEG or SVG files and hands them to the phone, the share sheet or the
 * browser's download. A mounted preview is the common source: SVG wraps it as a whole, while the
 * other formats first plan a scale and slices and then paint one canvas per slice. Helpers add to
 * one shared list of warnings, which ends up in the result. The preview must stay mounted until
 * drawing is over and is removed at the end on each path, including errors.
 */
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { messageOf, nameOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { createZipWriter } from '@/lib/zipWriter'
import {
  type PhoneFile,
  type SavedFile,
  saveFileToAndroid,
  saveImageToAndroidGallery,
  shareExportedFiles,
} from '@/platform/mediaStore'
import { hasMediaStore } from '@/platform/nativeApp'
import { sanitizeFileName } from '../archiveNames'
import {
  collectBlockBottoms,
  collectUnbrokenRanges,
  cutPageSlices,
  type PageSlice,
  type UnbrokenRange,
} from '../pageSlices'
import { encodeExportCanvas, paintPreviewSlice, wrapInSvg } from '../paint'
import type { FailedResource } from '../pictures'
import type { PrintableNote } from '../printableNote'
import { type PreparedReadingPreview, prepareReadingPreview } from './preview'
import type { NoteImageExportOptions } from './request'
import '../texts'

interface NoteImageFile extends PhoneFile {
  /**
   * For PNG and JPEG this is the size of the canvas, scale included. For SVG it is the size of the
   * page in CSS pixels.
   */
  width: number
  height: number
}

export interface NoteImageExportResult {
  ok: boolean
  format: NonNullable<NoteImageExportOptions['format']>
  destination: NonNullable<NoteImageExportOptions['destination']>
  /**
   * Empty after an error, but filled if the user canceled, since the files were drawn by then.
   */
  files: NoteImageFile[]
  warnings: string[]
  failedResources: FailedResource[]
  /**
   * Tells that the plan chose pages, not that there are several files: a short note with the
   * layout "pages" may yield just one.
   */
  paginated: boolean
  /** The location of the files, as shown to the user. */
  displayPath?: string
  /** A file that the phone can open, with its type. */
  openUri?: string
  openType?: string
  /** The user has closed the phone's dialog. */
  canceled?: boolean
  error?: string
}

interface ImageExportPlan {
  mode: 'long' | 'pages'
  /**
   * Canvas pixels for each CSS pixel of the page.
   */
  scale: number
  /**
   * In CSS pixels of the unscaled page. A long image has a single slice that covers the full
   * height.
   */
  slices: PageSlice[]
  warning?: string
}

interface LayoutInput {
  width: number
  height: number
  requestedScale?: number
  layout?: NoteImageExportOptions['layout']
  blockBottoms?: number[]
  unbrokenRanges?: UnbrokenRange[]
}

/** In pixels. Larger canvases stay empty in some browsers. */
const maxSide = 16_384
/**
 * The limit for the area of a canvas: 67,108,864 pixels, for example 8192 by 8192.
 */
const maxPixels = 64 * 2 ** 20
/**
 * Below this scale, a long image is given up in favor of pages. At 0.85 the side limit allows a
 * height of about 19,275 CSS pixels.
 */
const minScale = 0.85
/**
 * In CSS pixels, and only for the layout "auto". The layout "long" may exceed it as long as the
 * canvas limits allow.
 */
const maxLongImageHeight = 9000
const readme = '该压缩包由 Sorna Note 分页图片导出生成。按文件名序号从上到下阅读。\n'

/** Plans one long image if its size is possible, otherwise pages. */
export function planImageExportLayout({
  width,
  height,
  requestedScale,
  layout = 'auto',
  blockBottoms,
  unbrokenRanges,
}: LayoutInput): ImageExportPlan {
  // A missing scale, 0 and NaN all count as 1.
  const requested = clamp(requestedScale || 1, 1, 3)
  // At 794 by 9000 with a requested scale of 2, the height allows 16384 / 9000 = 1.82, so the
  // image is drawn at 1.82 with a warning. At a height of 20,000 only 0.82 would remain, which is
  // below minScale and leads to pages.
  const scaleBySide = Math.min(requested, maxSide / Math.max(1, width), maxSide / Math.max(1, height))
  // The area grows with the square of the scale, hence the root.
  const maxScale = Math.min(scaleBySide, Math.sqrt(maxPixels / Math.max(1, width * height)))
  // The small tolerance absorbs rounding: height * (maxSide / height) may come out slightly above
  // maxSide.
  const fits = maxScale >= minScale && height * maxScale <= maxSide + 0.001
  if (layout === 'pages' || !fits || (layout === 'auto' && height > maxLongImageHeight)) {
    const slices = cutPageSlices(height, undefined, blockBottoms, unbrokenRanges)
    const warning = t('noteImage.splitIntoPages')
    // Each page has its own canvas, so the scale needn't shrink with the height of the note; it is
    // capped at 2 instead. The warning is left out if the user asked for pages.
    return { mode: 'pages', scale: Math.min(requested, 2), slices, ...(layout !== 'pages' && { warning }) }
  }
  const times = maxScale.toFixed(2)
  const warning = t('noteImage.picturesScaleWasLowered', { times })
  return { mode: 'long', scale: maxScale, slices: [{ offset: 0, height }], ...(maxScale < requested && { warning }) }
}

/** Renders a note as image files, and saves or shares them. Never throws: the result contains the error. */
export async function renderNoteImageFiles(
  note: PrintableNote,
  options: NoteImageExportOptions & { onProgress?: OnProgress } = {},
): Promise<NoteImageExportResult> {
  const { format = 'png', destination = defaultDestination(), theme = 'current', onProgress = () => {} } = options
  // Shared with paintFiles and saveImageExportFiles, which add to it. It must stay the same array,
  // since the result refers to it.
  const warnings: string[] = []
  let preview: PreparedReadingPreview | undefined
  // A function, because the preview is assigned later. If preparing fails, there is no preview and
  // the list of failed resources is empty.
  const result = () => ({ format, destination, warnings, failedResources: preview?.failedResources ?? [] })
  try {
    preview = await prepareReadingPreview(note, theme, onProgress)
    warnings.push(...preview.warnings)
    // Trimmed again after the cut, which may fall right behind a space.
    const baseName = sanitizeFileName(note.title || 'note', 'note')
      .slice(0, 120)
      .trim()
    // The SVG path takes neither layout, quality nor pixel ratio: it is one file of any height.
    // The spread puts the default format in place of a missing one.
    const { files, paginated } =
      format === 'svg'
        ? drawSvg(preview, baseName, onProgress)
        : await paintFiles(preview, baseName, { ...options, format }, warnings, onProgress)
    const total = files.length
    const saving = t('noteImage.saving')
    onProgress({ phase: 'save', current: 0, total, message: saving })
    const location = await saveImageExportFiles(files, destination, baseName, warnings)
    // null means that the user canceled. This is neither a success nor an error, so the result has
    // no error text.
    if (!location) return { ok: false, canceled: true, ...result(), files, paginated }
    onProgress({ phase: 'save', current: total, total, message: t('noteImage.exportComplete') })
    const lost = preview.failedResources.length
    if (lost > 0) warnings.push(t('noteImage.picturesLost', { lost }))
    return { ok: true, ...result(), files, paginated, ...location }
  } catch (error) {
    console.error('导出图片失败:', error)
    const message = messageOf(error)
    return { ok: false, ...result(), files: [], paginated: false, error: message }
  } finally {
    // Also runs after the returns above. If preparing failed, preview is undefined, and
    // prepareReadingPreview has already removed its page.
    preview?.cleanup()
  }
}

interface RenderedFiles {
  files: NoteImageFile[]
  paginated: boolean
}

function drawSvg(preview: PreparedReadingPreview, baseName: string, onProgress: OnProgress): RenderedFiles {
  onProgress({ phase: 'render', current: 0, total: 1, message: t('noteImage.writingSvg') })
  const { article, width, height } = preview
  const blob = new Blob([wrapInSvg(article, preview)], { type: 'image/svg+xml;charset=utf-8' })
  onProgress({ phase: 'render', current: 1, total: 1, message: t('noteImage.svgReady') })
  return { files: [{ blob, fileName: `${baseName}.svg`, mimeType: 'image/svg+xml', width, height }], paginated: false }
}

/**
 * Draws the slices strictly one after another, so that only one full canvas is held at a time.
 */
async function paintFiles(
  preview: PreparedReadingPreview,
  baseName: string,
  { format, layout, quality, pixelRatio }: NoteImageExportOptions,
  warnings: string[],
  onProgress: OnProgress,
): Promise<RenderedFiles> {
  const { article, width, height } = preview
  // By default a screen with a ratio of 3 is drawn at 2. Only an explicit pixelRatio can reach 3,
  // and only for a long image.
  const requestedScale = pixelRatio || Math.min(window.devicePixelRatio || 1, 2)
  const unbrokenRanges = collectUnbrokenRanges(article)
  const blockBottoms = collectBlockBottoms(article)
  const plan = planImageExportLayout({ width, height, requestedScale, layout, blockBottoms, unbrokenRanges })
  if (plan.warning) warnings.push(plan.warning)
  const mimeType = format === 'jpg' ? 'image/jpeg' : 'image/png'
  const total = plan.slices.length
  const files: NoteImageFile[] = []
  for (const [index, slice] of plan.slices.entries()) {
    const message = total > 1 ? t('noteImage.drawingPage', { value: index + 1, total }) : t('noteImage.drawingPicture')
    onProgress({ phase: 'render', current: index, total, message })
    const canvas = await paintPreviewSlice(preview, slice, plan.scale)
    // A quality of 0.2 is raised to 0.55, and 1 is lowered to 0.98.
    const blob = await encodeExportCanvas(canvas, mimeType, clamp(quality ?? 0.9, 0.55, 0.98))
    // Page 7 of 12 becomes "-07", so that file managers sort the pages in reading order. A single
    // image gets no number.
    const number = total > 1 ? `-${String(index + 1).padStart(2, '0')}` : ''
    const fileName = `${baseName}${number}.${format === 'jpg' ? 'jpg' : 'png'}`
    // Reads the size of the canvas, so it must come before the width is reset.
    files.push({ blob, fileName, mimeType, width: canvas.width, height: canvas.height })
    // Frees the memory of the canvas at once, which matters on phones.
    canvas.width = 0
  }
  const message = t('noteImage.allPicturesDrawn')
  onProgress({ phase: 'render', current: total, total, message })
  return { files, paginated: plan.mode === 'pages' }
}

export const defaultDestination = () => (hasMediaStore() ? 'gallery' : 'download')

type FileLocation = Pick<NoteImageExportResult, 'displayPath' | 'openUri' | 'openType'>

/** Returns the location of the files, or null if the user has closed the phone's dialog. */
async function saveImageExportFiles(
  files: readonly NoteImageFile[],
  destination: NoteImageExportResult['destination'],
  baseName: string,
  warnings: string[],
): Promise<FileLocation | null> {
  // With an explicit "download", a phone takes the same path as a browser.
  if (hasMediaStore() && destination !== 'download') return saveOnPhone(files, destination, baseName)
  // Without the phone's media store, "gallery" is an error, whereas "files" falls through to the
  // download below.
  if (destination === 'gallery') throw new Error(t('noteImage.picturesCanTGo'))
  if (destination === 'share') {
    if (await shareFiles(files, baseName)) return { displayPath: t('noteImage.shareSheetWasOpened') }
    // Sharing wasn't possible, so the files are downloaded instead, and the user learns why.
    warnings.push(t('noteImage.cannotShare'))
  }
  const { blob, fileName } = await combineFiles(files, baseName)
  if (!(await saveBlob(blob, fileName))) return null
  return { displayPath: t('noteImage.browsersDownloadFolder') }
}

async function saveOnPhone(
  files: readonly NoteImageFile[],
  destination: 'gallery' | 'files' | 'share',
  baseName: string,
): Promise<FileLocation | null> {
  // Sharing passes the pages as separate files, while the branch for "files" saves one file and
  // therefore needs a ZIP for several pages.
  if (destination === 'share') {
    await shareExportedFiles(files)
    return { displayPath: t('noteImage.androidShareSheetOpened') }
  }
  if (destination === 'files') {
    const file = await combineFiles(files, baseName)
    const { canceled, displayPath, uri } = await saveFileToAndroid(file)
    return canceled ? null : { displayPath: displayPath || uri, openUri: uri, openType: file.mimeType }
  }
  // Checked before the loop, so that nothing is saved if the format doesn't suit the gallery.
  if (files.some(({ mimeType }) => mimeType.startsWith('image/svg'))) throw new Error(t('noteImage.svgNotForGallery'))
  const saved: SavedFile[] = []
  for (const file of files) saved.push(await saveImageToAndroidGallery(file))
  const folder = 'Pictures/Sorna Note'
  const count = saved.length
  const several = t('noteImage.pictures', { folder, count })
  // Several pictures are shown as folder and count, a single one by its own path. Opening leads to
  // the first picture.
  return {
    displayPath: count > 1 ? several : saved[0]?.displayPath || folder,
    openUri: saved[0]?.uri,
    openType: files[0]?.mimeType,
  }
}

/**
 * A single file passes through unchanged and keeps its type; several become one ZIP.
 */
async function combineFiles(files: readonly NoteImageFile[], baseName: string): Promise<PhoneFile> {
  const [first] = files
  if (first && files.length === 1) return first
  return { blob: await zipPageImages(files), fileName: `${baseName}-pages.zip`, mimeType: 'application/zip' }
}

/** Returns false if the browser can't share files, or requires a more recent click. */
async function shareFiles(files: readonly NoteImageFile[], title: string): Promise<boolean> {
  const shared = files.map(({ blob, fileName, mimeType }) => new File([blob], fileName, { type: mimeType }))
  // Only an explicit false from canShare counts as a refusal. Browsers without that method go on
  // to the attempt.
  if (!navigator.share || navigator.canShare?.({ files: shared }) === false) return false
  try {
    await navigator.share({ files: shared, title })
    return true
  } catch (error) {
    // The browser refuses without a recent click, and drawing may have taken too long for that.
    // false makes the caller download the files; other errors end the export.
    if (nameOf(error) === 'NotAllowedError') return false
    throw error
  }
}

async function zipPageImages(files: readonly NoteImageFile[]): Promise<Blob> {
  const archive = createZipWriter()
  // Awaiting each file keeps the pages in order and reads them into memory one by one.
  for (const { blob, fileName } of files) await archive.add(fileName, new Uint8Array(await blob.arrayBuffer()))
  await archive.add('README.txt', new TextEncoder().encode(readme))
  return archive.finish()
}
