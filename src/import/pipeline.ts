import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { PERSONAL_WORKSPACE } from '@/api/session'
import { listLinkTargets } from '@/content/outgoingLinks'
import { inlineText } from '@/i18n/inlineTexts'
import { replaceIds } from '@/lib/replaceIds'
import type { OnProgress } from '@/lib/transferProgress'
import { convertRecord, filesShownIn, readFrontMatter, withUploadedFiles } from './convert'
import {
  askBeforeLeaving,
  type CreatedNote,
  completeNote,
  createNoteStore,
  messageOf,
  safeUploadFileName,
  withStoredPictures,
} from './importRun'
import { openVaultFile, type VaultEntry } from './obsidian/scanVault'
import { vaultMimeType } from './obsidian/vaultPaths'
import { countOrZero } from './package/figures'
import { importPackage } from './package/importPackage'
import { DEFAULT_IMPORT_NOTEBOOK_NAME, deriveNotebookNameFromFile } from './readers/readFiles'
import type { ImportFileRecord } from './records'

export interface ImportOptions {
  /** A notebook for each file, named after it. */
  perFileNotebook?: boolean
  /** Files of one name: one notebook for all, or numbered ones. */
  duplicateStrategy?: 'merge' | 'unique'
  workspaceId?: string
  /** How Markdown is stored. */
  targetContentFormat?: 'markdown' | 'tiptap-json'
}

export interface ImportRunResult {
  success: boolean
  count: number
  /** What is safely on the server, after a failure too. */
  stored: ImportFileRecord[]
  /** Files that did not arrive and notes that don't show theirs, each with the reason. */
  lost: string[]
}

const mostTogether = 20
const nothing: ImportRunResult = { success: false, count: 0, stored: [], lost: [] }

/** Whatever happens is told as progress; this never throws. */
export function importNotes(
  records: readonly ImportFileRecord[],
  notebookId?: string,
  onProgress: OnProgress = () => {},
  options: ImportOptions = {},
): Promise<ImportRunResult> {
  const selected = records.filter((record) => record.selected)
  const total = selected.length
  const refuse = (message: string) => {
    onProgress({ phase: 'error', current: 0, total, message })
    return Promise.resolve(nothing)
  }
  if (total === 0) return refuse(inlineText(['没有选择要导入的文件', 'No files are selected']))
  const pack = selected.find((record) => record.__sornaRoundTripPackage)?.__sornaRoundTripPackage
  if (!pack) return askBeforeLeaving(() => importFileRecords(selected, notebookId, onProgress, options))
  if (total > 1) {
    return refuse(inlineText(['Sorna 数据包必须单独导入', 'A Sorna package has to be imported by itself']))
  }
  return importWholePackage(pack, selected, notebookId, onProgress, options)
}

async function importFileRecords(
  records: readonly ImportFileRecord[],
  notebookId: string | undefined,
  onProgress: OnProgress,
  options: ImportOptions,
): Promise<ImportRunResult> {
  const total = records.length
  const stored: ImportFileRecord[] = []
  const lost: string[] = []
  const store = createNoteStore(total, { notebookId: notebookId || undefined, workspaceId: options.workspaceId })
  const nameOf = notebookNamer(notebookId ? {} : options)
  const report = (phase: string, message: string) => onProgress({ phase, current: stored.length, total, message })
  const links = archivedLinks()
  const say = (title: string) => report('uploading', `${inlineText(['正在上传', 'Importing'])} ${title}`)

  let waiting: { record: ImportFileRecord; note: ImportNote; place: number }[] = []
  const sendWaiting = async () => {
    const sent = waiting
    waiting = []
    if (sent.length === 0) return
    const created = await store(sent)
    stored.push(...sent.map(({ record }) => record))
    for (const [at, { record }] of sent.entries()) links.add(record, created[at])
  }

  const missing = () =>
    lost.length > 0 ? inlineText([`，${lost.length} 项不完整`, `; not complete: ${lost.length}`]) : ''

  try {
    for (const [place, record] of records.entries()) {
      say(record.title)
      const text = await record.read()
      const format = formatOf(record, options.targetContentFormat)
      const head = record.source === 'md' ? readFrontMatter(text) : undefined
      const note: ImportNote = {
        title: head?.title ?? record.title,
        ...convertRecord(record, text, format),
        createdAt: record.createdAt ?? head?.createdAt,
        updatedAt: record.updatedAt ?? head?.updatedAt,
        ...nameOf(record),
      }
      const files = filesShownIn(record, text)
      if (files.length === 0) {
        waiting.push({ record, note, place })
        if (waiting.length >= mostTogether) await sendWaiting()
        continue
      }
      // A file can only be uploaded to a note, so the note is there first.
      await sendWaiting()
      const [created] = await store([{ note, place }])
      stored.push(record)
      links.add(record, created)
      if (!created) continue
      const urls = await uploadFiles(created, files, lost)
      if (urls.size === 0) continue
      try {
        const whole = withUploadedFiles(record, await withStoredPictures(text, created), urls)
        await completeNote(created, { ...convertRecord(record, whole, format), updatedAt: note.updatedAt })
      } catch (error) {
        // Its text is there, and the others still come.
        lost.push(`${record.name}: ${messageOf(error)}`)
      }
    }
    await sendWaiting()
    await links.follow()
  } catch (error) {
    console.error('导入失败:', error)
    const reason = messageOf(error)
    report(
      'error',
      inlineText([
        `导入失败: ${reason}（已导入 ${stored.length} 篇）`,
        `The import failed: ${reason} (${stored.length} notes are stored)`,
      ]) + missing(),
    )
    return { success: false, count: stored.length, stored, lost }
  }
  report('done', inlineText([`成功导入 ${total} 篇笔记`, `Imported ${total} notes`]) + missing())
  return { success: true, count: total, stored, lost }
}

/** Notes of one archive name each other by the ids that they had where they come from. */
function archivedLinks() {
  const linking: { id: string; updatedAt?: string; newIds: ReadonlyMap<string, string> }[] = []
  return {
    add({ linkedAs }: ImportFileRecord, created: CreatedNote | undefined) {
      if (!linkedAs || !created) return
      linkedAs.newIds.set(linkedAs.id, created.id)
      const { id, updatedAt, content, contentFormat } = created
      if (listLinkTargets(content, contentFormat).length > 0) linking.push({ id, updatedAt, newIds: linkedAs.newIds })
    },
    /** A link that can't be mended leads where it led before. */
    async follow() {
      for (const { id, updatedAt, newIds } of linking) {
        try {
          const { content, contentText, contentFormat, version } = await api.getNote(id)
          const linked = replaceIds(content, newIds)
          if (linked === content) continue
          await api.updateNote(id, { content: linked, contentText, contentFormat, version, updatedAt })
        } catch (error) {
          console.warn(`The links of ${id} lead to the notes that were exported:`, error)
        }
      }
    },
  }
}

/** Their addresses, by path. One that fails costs only itself. */
async function uploadFiles(
  { id }: CreatedNote,
  files: readonly VaultEntry[],
  lost: string[],
): Promise<Map<string, string>> {
  const urls = new Map<string, string>()
  for (const entry of files) {
    const { fileName, vaultPath, lastModified } = entry
    try {
      const content = await openVaultFile(entry)
      const type = content.type || vaultMimeType(fileName)
      const file = new File([content], safeUploadFileName(fileName), { type, lastModified: lastModified || Date.now() })
      urls.set(vaultPath, (await api.attachments.upload(id, file)).url)
    } catch (error) {
      lost.push(`${vaultPath}: ${messageOf(error)}`)
    }
  }
  return urls
}

/** Markdown stays Markdown where that is wanted; all else becomes rich text. */
function formatOf({ source }: ImportFileRecord, wanted: ImportOptions['targetContentFormat']) {
  const isMarkdown = source === '' || source === 'md' || source === 'markdown'
  return isMarkdown && wanted === 'markdown' ? 'markdown' : 'tiptap-json'
}

type Placed = Pick<ImportNote, 'notebookName' | 'notebookPath'>

function notebookNamer({ perFileNotebook, duplicateStrategy }: ImportOptions): (record: ImportFileRecord) => Placed {
  const uses = new Map<string, number>()
  return ({ name, title, notebookName, notebookPath }) => {
    if (!perFileNotebook) return { notebookName, notebookPath }
    const own =
      deriveNotebookNameFromFile(name) ??
      deriveNotebookNameFromFile(title) ??
      inlineText([...DEFAULT_IMPORT_NOTEBOOK_NAME])
    const use = (uses.get(own) ?? 0) + 1
    uses.set(own, use)
    const unique = duplicateStrategy === 'unique' && use > 1 ? `${own} (${use})` : own
    return { notebookName: unique, notebookPath: [unique] }
  }
}

/** A package of our own comes in as a whole. */
async function importWholePackage(
  file: File,
  stored: ImportFileRecord[],
  notebookId: string | undefined,
  onProgress: OnProgress,
  { workspaceId = PERSONAL_WORKSPACE }: ImportOptions,
): Promise<ImportRunResult> {
  const report = (phase: string, message: string, count = 0) =>
    onProgress({ phase, current: count, total: count || 1, message })
  try {
    report('reading', inlineText(['正在校验目录、附件和来源映射…', 'Checking folders, files and sources…']))
    const answer = await importPackage(file, { workspaceId, targetNotebookId: notebookId || undefined }, () =>
      report('uploading', inlineText(['正在导入数据包…', 'Importing the package…'])),
    )
    if (!answer) {
      report('error', inlineText(['已取消导入，未写入任何数据', 'Cancelled. Nothing was written.']))
      return nothing
    }
    const { counts = {}, strategy } = answer
    const notes = countOrZero(counts.notes)
    const updated = countOrZero(counts.updatedNotes)
    const count = strategy === 'sync' ? notes + updated : notes
    const text =
      strategy === 'sync'
        ? inlineText([
            `同步完成，新增 ${notes} 篇、更新 ${updated} 篇`,
            `In step: ${notes} new notes, ${updated} updated`,
          ])
        : inlineText([`导入完成，共 ${notes} 篇笔记`, `Imported ${notes} notes`])
    report('done', text, count)
    return { success: true, count, stored, lost: [] }
  } catch (error) {
    report('error', inlineText(['导入失败：', 'The import failed: ']) + messageOf(error))
    return nothing
  }
}
