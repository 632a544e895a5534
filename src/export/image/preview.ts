/*
 * Lays a note out as a hidden page in the document, so that it can be measured and then painted.
 * The note is rendered, its pictures are inlined and the page is mounted; wide parts are fitted
 * and the height is read only after the waits for fonts and pictures. One array of failed
 * resources passes through these steps and is returned with the page. After success the caller
 * owns the mounted page and must call cleanup; on failure it is removed here.
 */
import { t } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import type { OnProgress } from '@/lib/transferProgress'
import { embedFonts } from '../fonts'
import { mountForMeasuring, waitForFonts } from '../frame'
import type { PaintedPage } from '../paint'
import { type FailedResource, inlinePreviewPictures } from '../pictures'
import { type PrintableNote, renderPrintableNote } from '../printableNote'
import { textFonts } from '../printPage'
import { findOverflowingTables } from '../tables'
import { fitWideParts } from '../wideParts'
import type { NoteImageExportOptions } from './request'
import { backgroundOf, buildImageExportStyles, type ExportTheme, pageWidth } from './styles'
import '../texts'

/** The note as an invisible page of fixed width. */
export interface PreparedReadingPreview extends PaintedPage {
  /**
   * In CSS pixels and at least 120, which is also the min-height in the page's styles.
   */
  height: number
  failedResources: FailedResource[]
  warnings: string[]
  /** Removes the page. Never throws. */
  cleanup(): void
}

/**
 * In milliseconds, for each single wait. Fonts, pictures and frames are awaited in turn, so
 * together they can take about three times as long.
 */
const maxWait = 8000

export async function prepareReadingPreview(
  note: PrintableNote,
  theme: NoteImageExportOptions['theme'],
  onProgress: OnProgress = () => {},
): Promise<PreparedReadingPreview> {
  onProgress({ phase: 'prepare', current: 0, total: 1, message: t('noteImage.layingOutPage') })
  const resolvedTheme = resolveExportTheme(theme)
  const { body: noteBody, styles, images } = await renderPrintableNote(note, resolvedTheme)
  const failedResources: FailedResource[] = images.failures.map(({ src, error }) => ({ src, reason: error }))
  const loading = t('noteImage.loadingPicturesAndFonts')
  onProgress({ phase: 'assets', current: 0, total: 1, message: loading })
  await inlinePreviewPictures(noteBody, failedResources)
  const { fontFamily, fontSize, lineHeight } = getComputedStyle(document.body)
  const family = fontFamily || textFonts
  // The line height is relative, since the page has a larger font than the application.
  const ratio = Number.parseFloat(lineHeight) / Number.parseFloat(fontSize)
  // A ratio of 24px / 16px = 1.5 is raised to 1.6, while 28px / 16px = 1.75 is kept. The keyword
  // "normal" parses to NaN, which fails the comparison and gives 1.75, as do ratios up to 1.2.
  const pageStyles = buildImageExportStyles(resolvedTheme, family, ratio > 1.2 ? String(Math.max(ratio, 1.6)) : '1.75')
  const article = document.createElement('article')
  article.className = 'sorna-note-image-export-page'
  const title = document.createElement('h1')
  title.className = 'sorna-note-image-export-title'
  title.textContent = note.title || t('common.untitledNote')
  const body = document.createElement('div')
  body.className = 'sorna-note-image-export-body'
  // Moves the nodes out of noteBody. The spread copies the live list first, so no node is skipped
  // while the list shrinks.
  body.append(...noteBody.childNodes)
  article.append(title, ...createMetaLine(note), body)
  const host = document.createElement('div')
  host.className = 'sorna-note-image-export-host'
  host.append(article)
  // Sizes exist only once the page is in the document. Whatever can fail after this point belongs
  // in the try block, or the page would stay mounted.
  const remove = mountForMeasuring(host, pageStyles + styles, pageWidth, backgroundOf(resolvedTheme))
  try {
    await waitForPreviewReady(host, failedResources)
    // Fitting depends on the sizes of loaded pictures and fonts, so it follows the wait. Tables
    // that overflow even then stop the export.
    const warnings = fitWideParts(body)
    const tooWide = findOverflowingTables(body).length
    if (tooWide > 0) throw new Error(t('noteImage.tablesTooWide', { tooWide }))
    // A family of '"Noto Sans", Arial' becomes the names Noto Sans and Arial, without quotes, to
    // compare with the names of the fonts.
    const families = family.split(',').map((name) => name.replace(/["']/g, '').trim())
    const fonts = await embedFonts((name) => families.includes(name))
    const ready = t('noteImage.picturesAndFontsReady')
    onProgress({ phase: 'assets', current: 1, total: 1, message: ready })
    return {
      article,
      styleText: fonts + pageStyles + styles,
      background: backgroundOf(resolvedTheme),
      width: pageWidth,
      height: Math.max(120, Math.ceil(article.scrollHeight)),
      failedResources,
      warnings,
      cleanup: remove,
    }
  } catch (error) {
    remove()
    throw error
  }
}

/**
 * "current" and a missing theme follow the application: dark if the root element has the class or
 * the data attribute, otherwise light.
 */
function resolveExportTheme(theme: NoteImageExportOptions['theme']): ExportTheme {
  if (theme === 'light' || theme === 'dark') return theme
  const { classList, dataset } = document.documentElement
  return classList.contains('dark') || dataset.theme === 'dark' ? 'dark' : 'light'
}

function createMetaLine({ createdAt, updatedAt }: PrintableNote): HTMLElement[] {
  const parts = [
    createdAt && t('noteImage.created', { createdAt: formatDayAndTime(createdAt) }),
    updatedAt && t('noteImage.updated', { updatedAt: formatDayAndTime(updatedAt) }),
  ].filter(Boolean)
  // Without dates there is no element at all, so the caller's spread adds nothing and no margin is
  // left between title and body.
  if (parts.length === 0) return []
  const line = document.createElement('div')
  line.className = 'sorna-note-image-export-meta'
  line.textContent = parts.join('  ·  ')
  return [line]
}

async function waitForPreviewReady(host: HTMLElement, failures: FailedResource[]): Promise<void> {
  await withTimeout<unknown>(waitForFonts(host), null)
  await Promise.all(
    [...host.querySelectorAll('img')].map(async (picture) => {
      // Empty on success. A rejected or late decode becomes a message instead of an exception, so
      // a single picture can't end the export.
      const error = await withTimeout(
        picture.decode().then(
          () => '',
          () => 'image decode failed',
        ),
        'image decode failed',
      )
      // A picture with a natural width has loaded, even if decode() failed or was too slow, and
      // doesn't count as lost.
      const isLoaded = picture.complete && picture.naturalWidth > 0
      if (error && !isLoaded && !picture.src.startsWith('data:image/svg+xml')) {
        failures.push({ src: picture.src.slice(0, 200) || 'unknown', reason: error })
      }
    }),
  )
  /** The layout is complete after two animation frames. Hidden pages have none. */
  const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(resolve))
  // Without the check, a hidden page would wait for the whole timeout. The timeout covers a page
  // that is hidden in the meantime.
  if (document.visibilityState === 'visible') await withTimeout<unknown>(nextFrame().then(nextFrame), null)
}

/**
 * Gives the fallback if the work takes longer than maxWait. The work isn't canceled, and if it
 * rejects earlier, the caller gets that error.
 */
function withTimeout<T>(work: Promise<T>, fallback: T): Promise<T> {
  return Promise.race([work, new Promise<T>((resolve) => setTimeout(() => resolve(fallback), maxWait))])
}
