import type { ConvertedText } from '@/content/conversionJobs'
import { escapeHtmlText } from '@/content/escapeHtml'
import { fitsNote } from '@/content/noteLimits'
import { isMarkup } from '@/import/memos/isMarkup'
import { withoutPictureData } from '@/lib/pictureData'
import { sliceText } from '@/lib/sliceText'
import type { OnProgress } from '@/lib/transferProgress'
import type { LocalizedText } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { instantOf } from '../requests/clientTime'
import { anyLength, type Input, shortName, textOf } from '../requests/input'
import { convertText } from '../scheduling/contentWorker'
import { type ImportContext, type ImportedNote, storeImportedNotes } from './notes'
import { textTooLong } from './textLimit'
import { createTextSpool, type SpooledText } from './textSpool'
import type { CloudImportOptions } from './xiaomi/jobs'

/** Characters, not counting embedded pictures. Longer texts would need too much memory, and are stored unconverted. */
const maxConvertedLength = 4_000_000

interface MemoImportOptions extends CloudImportOptions {
  folder: LocalizedText
  /** Whether the service may return HTML. */
  hasMarkup: boolean
  /** Time zone of the client, since the dates have none. */
  zone: string
}

/** Imports notes that were copied from the website of a phone's cloud, as plain text or HTML. */
export async function importMemos(
  context: ImportContext,
  memos: readonly SpooledText<Input>[],
  { user, space, notebookId, localize, folder, hasMarkup, zone }: MemoImportOptions,
  onProgress: OnProgress,
): Promise<{ success: boolean; count: number }> {
  const texts = createTextSpool(context.services.settings.dataFolder)
  const importFolderName = localize(folder)
  try {
    const notes: ImportedNote[] = []
    for (const [index, memo] of memos.entries()) {
      notes.push(await toNote(await memo(), index))
    }
    const { count } = await storeImportedNotes(context, user, space, notes, { notebookId, folder: importFolderName })
    return { success: true, count }
  } finally {
    await texts.close()
  }

  async function toNote(memo: Input, index: number): Promise<ImportedNote> {
    const sentTitle = textOf(memo, 'title', anyLength)?.trim()
    const title = sentTitle ? shortName(sentTitle) : localize({ en: 'Untitled note', zh: '未命名笔记' })
    onProgress({ phase: 'read', current: index, total: memos.length, message: title })
    const content = textOf(memo, 'content', anyLength) ?? ''
    if (!fitsNote(content)) throw textTooLong(title)
    const subfolder = textOf(memo, 'folder')?.trim()
    const modifiedAt = parseDate(textOf(memo, 'modifyDate') || textOf(memo, 'date'), zone)
    return {
      text: await texts.add(await convert(content, hasMarkup)),
      title,
      folders: [...(notebookId ? [] : [importFolderName]), ...(subfolder ? [shortName(subfolder)] : [])],
      createdAt: parseDate(textOf(memo, 'createDate'), zone) ?? modifiedAt,
      updatedAt: modifiedAt,
    }
  }
}

/** Never throws: a memo that can't be converted is stored as plain text. */
async function convert(content: string, hasMarkup: boolean): Promise<ConvertedText> {
  const to = 'tiptap-json'
  const isLong = content.length > maxConvertedLength && withoutPictureData(content).length > maxConvertedLength
  if (isLong) return { content, contentText: sliceText(content, 0, maxConvertedLength), contentFormat: 'markdown' }
  try {
    return await convertText({
      text: hasMarkup && isMarkup(content) ? content : toHtml(content),
      from: 'html',
      to,
    })
  } catch (error) {
    console.warn('A memo could not be converted:', error)
  }
  try {
    return await convertText({ text: toHtml(content), from: 'html', to })
  } catch {
    // Too long for any conversion: stored unchanged, as Markdown.
    return { content, contentText: content, contentFormat: 'markdown' }
  }
}

function toHtml(text: string): string {
  return text
    .split(/\r?\n/)
    .map((line) => `<p>${escapeHtmlText(line)}</p>`)
    .join('')
}

/** Server timestamp of a date with year, month and day. Relative ones such as "yesterday" are ignored. */
export function parseDate(text: string | undefined, zone: string): string | undefined {
  const match = /(\d{4})\s*[-/.年]\s*(\d{1,2})\s*[-/.月]\s*(\d{1,2})(?:\D{1,3}?(\d{1,2}):(\d{2}))?/.exec(text ?? '')
  if (!match) return undefined
  const [year, month, day, hour = '12', minute = '00'] = match.slice(1).map((part) => part?.padStart(2, '0'))
  const local = `${year}-${month}-${day}T${hour}:${minute}`
  if (Number.isNaN(Date.parse(`${local}Z`))) return undefined
  return serverTimestamp(new Date(instantOf(local, zone)))
}
