import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import type { ContentFormat } from '@/api/records'
import { findCodeRanges } from '@/content/codeRanges'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { runConversion } from '@/content/runConversion'
import { inlineText } from '@/i18n/inlineTexts'
import type { OnProgress } from '@/lib/transferProgress'
import {
  askBeforeLeaving,
  type CreatedNote,
  completeNote,
  createNoteStore,
  importedText,
  messageOf,
  type PlacedNote,
  plainDocument,
  safeUploadFileName,
  textsInTurn,
  withStoredPictures,
} from '../importRun'
import { openVaultFile, type VaultEntry, type VaultScan } from './scanVault'
import { buildAttachmentIndex, collectVaultReferences, rewriteVaultReferences } from './vaultLinks'
import { DEFAULT_VAULT_NAME, sanitizeVaultFolderName, vaultKindOf, vaultMimeType } from './vaultPaths'

export type VaultNoteFormat = Extract<ContentFormat, 'markdown' | 'tiptap-json'>

export interface VaultImportOptions {
  rootName: string
  contentFormat: VaultNoteFormat
  onProgress?: OnProgress
  /** What the try before this one has told. */
  earlier?: VaultImportResult
}

export interface VaultImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  warnings: string[]
  missingReferences: string[]
  ambiguousReferences: string[]
  /** The vault paths of the notes that have arrived: another try leaves them out. */
  stored: string[]
  /** The vault paths of the files that they show. */
  shown: string[]
}

const mostTitle = 120
const mostText = 20_000
/** Notes without files travel together. */
const mostTogether = 20

/** Every selected note with the files that it shows. What fails is told in the result. */
export function importObsidianVault(scan: VaultScan, options: VaultImportOptions): Promise<VaultImportResult> {
  return askBeforeLeaving(() => run(scan, options))
}

async function run(scan: VaultScan, { rootName, contentFormat, onProgress, earlier }: VaultImportOptions) {
  const result: VaultImportResult = {
    ...{ noteCount: 0, attachmentCount: 0, errors: [], warnings: [], stored: [], shown: [] },
    ...{ missingReferences: [], ambiguousReferences: [] },
  }
  const { errors } = result
  const root = sanitizeVaultFolderName(rootName || scan.rootFolderName || DEFAULT_VAULT_NAME)
  const notes = scan.entries.filter(({ kind, selected }) => kind === 'note' && selected)
  const attachments = scan.entries.filter(({ kind, selected }) => kind !== 'note' && kind !== 'skipped' && selected)
  if (notes.length === 0) {
    errors.push(inlineText(['没有选择可导入的 Markdown 笔记', 'No Markdown notes are selected']))
    return result
  }
  const index = buildAttachmentIndex(attachments)
  const referenced = new Set(earlier?.shown)
  const missing = new Set(earlier?.missingReferences)
  const ambiguous = new Set(earlier?.ambiguousReferences)
  const store = createNoteStore(notes.length)
  const textOf = textsInTurn(notes, openVaultFile)
  const total = notes.length
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  let waiting: (PlacedNote & { entry: VaultEntry })[] = []
  const sendWaiting = async () => {
    const sent = waiting
    waiting = []
    if (sent.length === 0) return
    try {
      await store(sent)
      for (const { entry } of sent) finish(entry)
    } catch (error) {
      for (const { entry } of sent) errors.push(`${entry.vaultPath}: ${messageOf(error)}`)
    }
  }
  const finish = (entry: VaultEntry) => {
    result.noteCount += 1
    result.stored.push(entry.vaultPath)
  }

  for (const [place, entry] of notes.entries()) {
    const { vaultPath } = entry
    report('reading', place, `${inlineText(['解析', 'Reading'])} ${place + 1}/${total}: ${vaultPath}`)
    try {
      const text = await textOf(place)
      const notebookPath = [root, ...entry.notebookPath.map(sanitizeVaultFolderName)]
      const { content, text: contentText } = buildVaultNoteContent(text, entry, contentFormat)
      const note: ImportNote = {
        ...{ title: vaultNoteTitle(text, noteName(entry)), content, contentText, contentFormat },
        ...{ notebookPath, notebookName: notebookPath.at(-1) },
        updatedAt: entry.lastModified ? new Date(entry.lastModified).toISOString() : undefined,
      }

      const shown = new Map<string, VaultEntry>()
      for (const { rawTarget, resolution } of collectVaultReferences(text, vaultPath, index)) {
        const { status, entry: file, candidates = [] } = resolution
        if (file) {
          shown.set(file.vaultPath, file)
          referenced.add(file.vaultPath)
        } else if (status === 'missing' && vaultKindOf(rawTarget.replace(/[#?].*$/, '')) !== 'note') {
          missing.add(`${vaultPath} → ${rawTarget}`)
        } else if (status === 'ambiguous') {
          ambiguous.add(`${vaultPath} → ${rawTarget}（${candidates.join('、')}）`)
        }
      }
      if (shown.size === 0) {
        waiting.push({ entry, note, place })
        if (waiting.length >= mostTogether) await sendWaiting()
        continue
      }

      await sendWaiting()
      const [created] = await store([{ note, place }])
      if (!created) continue
      // Its text is there. Another try would only bring it twice.
      finish(entry)
      const urls = await upload(created, entry, [...shown.values()], (message) => report('uploading', place, message))
      if (urls.size > 0) {
        const rewritten = rewriteVaultReferences(await withStoredPictures(text, created), vaultPath, index, urls, {
          asLinks: contentFormat !== 'markdown',
        })
        const final = buildVaultNoteContent(rewritten, entry, contentFormat)
        const { updatedAt } = note
        await completeNote(created, { content: final.content, contentText: final.text, contentFormat, updatedAt })
      }
    } catch (error) {
      errors.push(`${vaultPath}: ${messageOf(error)}`)
    }
  }
  await sendWaiting()

  /** Their addresses, by vault path. One that fails costs only itself. */
  async function upload(
    created: CreatedNote,
    { vaultPath }: VaultEntry,
    files: readonly VaultEntry[],
    say: (message: string) => void,
  ): Promise<Map<string, string>> {
    const urls = new Map<string, string>()
    for (const [at, file] of files.entries()) {
      say(`${inlineText(['上传附件', 'Uploading file'])} ${at + 1}/${files.length}: ${file.fileName}`)
      try {
        const content = await openVaultFile(file)
        const { url } = await api.attachments.upload(
          created.id,
          new File([content], safeUploadFileName(file.fileName), {
            type: content.type || vaultMimeType(file.fileName),
            lastModified: file.lastModified || Date.now(),
          }),
        )
        if (!url) throw new Error(inlineText(['附件接口未返回 URL', 'The server gave no address']))
        urls.set(file.vaultPath, url)
        result.attachmentCount += 1
      } catch (error) {
        const reason = messageOf(error)
        errors.push(
          inlineText([
            `${vaultPath}: 附件 ${file.vaultPath} 上传失败：${reason}`,
            `${vaultPath}: the file ${file.vaultPath} could not be uploaded: ${reason}`,
          ]),
        )
      }
    }
    return urls
  }

  result.shown.push(...referenced)
  result.missingReferences.push(...missing)
  result.ambiguousReferences.push(...ambiguous)
  const unused = attachments.length - referenced.size
  const warn = (count: number, zh: string, en: string) => {
    if (count > 0) result.warnings.push(inlineText([`${count} ${zh}`, `${en}: ${count}`]))
  }
  warn(unused, '个未被笔记引用的附件未上传', 'Files that no note shows were not uploaded')
  warn(missing.size, '个附件引用未找到源文件', 'References to files that are not in the vault')
  warn(ambiguous.size, '个同名附件引用无法唯一匹配', 'References that several files of the same name fit')
  const { noteCount } = result
  if (errors.length > 0) {
    report(
      'error',
      total,
      inlineText([
        `完成：${noteCount} 篇成功，${errors.length} 条错误`,
        `Finished. Imported: ${noteCount}, errors: ${errors.length}`,
      ]),
    )
  } else report('done', total, importedText(result))
  return result
}

const noteName = ({ fileName }: VaultEntry) => fileName.replace(/\.(?:md|markdown)$/i, '')

/** The block of settings at the very top. A note may also begin with a rule. */
function frontMatterOf(text: string): { settings: string; body: string } {
  const [block = '', settings = ''] = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/.exec(text) ?? []
  const isSettings = /^\s*(?:$|[{#]|[^\s:][^:\n]*:(?:\s|$))/.test(settings)
  return isSettings ? { settings, body: text.slice(block.length) } : { settings: '', body: text }
}

/** The title that the note gives itself, else that of its file. */
export function vaultNoteTitle(text: string, fallback: string): string {
  const stated = /^title:[ \t]*(.*)$/im.exec(frontMatterOf(text).settings)?.[1]?.trim()
  const title = (stated || headingIn(text) || fallback)
    .trim()
    .replace(/^["']|["']$/g, '')
    .slice(0, mostTitle)
  return title || inlineText(['未命名笔记', 'Untitled note'])
}

/** Code has lines that begin so, too. */
function headingIn(text: string): string | undefined {
  const code = findCodeRanges(text)
  for (const heading of text.matchAll(/^[ \t]*#[ \t]+(\S.*)$/gm)) {
    if (!code.some(({ from, to }) => from <= heading.index && heading.index < to)) return heading[1]?.trim()
  }
  return undefined
}

/** A text as notes store it, and what of it can be read and searched. */
export function buildVaultNoteContent(
  markdown: string,
  { vaultPath }: Pick<VaultEntry, 'vaultPath'>,
  format: VaultNoteFormat,
): { content: string; text: string } {
  const { body } = frontMatterOf(markdown)
  const text = markdownToPlainText(body).slice(0, mostText)
  if (format === 'markdown') return { content: markdown, text }
  try {
    return { content: runConversion({ text: body, from: 'markdown', to: 'tiptap-json' }).content, text }
  } catch (error) {
    console.warn(`${vaultPath} is kept as plain text:`, error)
    return { content: plainDocument(body), text }
  }
}
