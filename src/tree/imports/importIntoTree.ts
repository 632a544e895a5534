/*
 * Imports Markdown files, Word documents and WeChat articles as notes below a tree node or at the
 * top level. The entry points for files hand them to `importFiles`, which checks the batch,
 * resolves one notebook for it, then creates and moves the notes one after another. The article
 * import asks for a link and goes through the same steps of notebook, import and move. `isRunning`
 * admits one batch of files at a time. Outcomes are shown as toasts, so callers only get a note id
 * or null.
 */
import { api } from '@/api'
import { isDocxName } from '@/files/word/docxFile'
import { t } from '@/i18n'
import { articleHost, isArticleLink } from '@/import/article/articleLink'
import { convertNote, readFrontMatter } from '@/import/convert'
import { listMissingFiles, reportMissingFiles } from '@/import/missingFiles'
import { decodeText } from '@/lib/decodeText'
import { messageOf } from '@/lib/errors'
import { spaceNotebookId } from '@/notes/notebookPaths'
import { showPromptDialog, toast } from '@/shell/feedback'
import { knowledgeTreeApi } from '../knowledgeTreeApi'
import { getNodeAncestors, type KnowledgeTreeNode } from '../model'
import { nodeTitle } from '../nodeTitle'
import './texts'

interface TreeImportContext {
  parent: KnowledgeTreeNode | null
  nodes: readonly KnowledgeTreeNode[]
  /** The notebook for notes whose parent is in none. */
  fallbackNotebookId?: string
}

/**
 * The texts `tooMany`, `tooLarge` and `tooLargeTogether` spell out these limits, so they have to
 * change together.
 */
const maxFiles = 100
const maxFileSize = 20 * 2 ** 20
const maxTotalSize = 100 * 2 ** 20
let isRunning = false

/** Returns the id of the first note. */
export function importMarkdownFilesIntoKnowledgeTree(
  context: TreeImportContext,
  picked: readonly File[],
): Promise<string | null> {
  return importFiles(
    context,
    picked.filter(({ name }) => isMarkdownName(name)),
    0,
  )
}

const isMarkdownName = (name: string) => /\.(?:md|markdown)$/i.test(name.trim())

/**
 * Names aren't filtered here, so a file that is neither Word nor Markdown is reported as a failure
 * instead of vanishing.
 */
export const importDocxIntoKnowledgeTree = (context: TreeImportContext, picked: readonly File[]) =>
  importFiles(context, picked, 0)

export async function importWechatArticleIntoKnowledgeTree(context: TreeImportContext): Promise<string | null> {
  const link = await showPromptDialog({
    title: t('treeImport.importWechatArticle'),
    description: t('treeImport.enterLink'),
    placeholder: `https://${articleHost}/s/...`,
    confirmText: t('treeImport.import'),
    // A returned text is the error to show, and null accepts the input. Only a trimmed copy is
    // checked, so the link is trimmed again before the request.
    validate(value) {
      if (!value.trim()) return t('treeImport.pleaseEnterArticleUrl')
      if (isArticleLink(value.trim())) return null
      return t('treeImport.onlyWechat')
    },
  })
  if (!link) return null
  let progressToast: number | undefined
  try {
    const notebookId = await resolveImportNotebook(context)
    progressToast = toast.info(t('treeImport.importingArticle'), 0)
    const { noteId, title } = await api.urlImport(link.trim(), notebookId)
    await moveToParent(noteId, notebookId, context.parent)
    toast.success(t('treeImport.imported', { title }))
    return noteId
  } catch (error) {
    toast.error(messageOf(error), 6000)
    return null
  } finally {
    if (progressToast !== undefined) toast.dismiss(progressToast)
  }
}

export function importDroppedTreeFiles(context: TreeImportContext, dropped: readonly File[]): Promise<string | null> {
  const files = dropped.filter(({ name }) => isMarkdownName(name) || isDocxName(name))
  if (files.length === 0) {
    toast.warning(t('treeImport.onlyDocuments'))
    return Promise.resolve(null)
  }
  // With 5 files dropped and 3 of them supported, 2 are reported as ignored.
  return importFiles(context, files, dropped.length - files.length)
}

/** Imports files one by one. Reports failures and continues with the next file. */
async function importFiles(
  context: TreeImportContext,
  files: readonly File[],
  ignoredCount: number,
): Promise<string | null> {
  if (files.length === 0) return null
  // No `await` may come between this check and setting `isRunning`, or a second batch could pass
  // the check too.
  const refusal = findRefusal(files, context.parent)
  if (refusal) {
    toast.error(refusal)
    return null
  }
  isRunning = true
  const count = files.length
  const progressToast = toast.info(t('treeImport.importingDocuments', { count }), 0)
  const created: string[] = []
  const failures: string[] = []
  const missingFiles = new Set<string>()
  try {
    const notebookId = await resolveImportNotebook(context)
    for (const file of files.map(withComposedName)) {
      // Each file has its own try, so a broken one only adds to `failures`. The outer catch is for
      // the notebook: if it can't be resolved, no file is tried.
      try {
        const isMarkdown = isMarkdownName(file.name)
        if (!isMarkdown && !isDocxName(file.name)) throw new Error(t('treeImport.notDocx'))
        const noteId = await (isMarkdown
          ? importMarkdown(notebookId, file, missingFiles)
          : importDocx(notebookId, file))
        await moveToParent(noteId, notebookId, context.parent)
        created.push(noteId)
      } catch (error) {
        failures.push(`${file.name} ${messageOf(error)}`)
      }
    }
  } catch (error) {
    failures.push(messageOf(error))
  } finally {
    isRunning = false
    toast.dismiss(progressToast)
  }
  reportResult(created.length, failures, ignoredCount, context.parent)
  reportMissingFiles([...missingFiles])
  // If the first file fails and the second succeeds, this is the second one's id.
  return created[0] ?? null
}

/** macOS writes "é" as two characters, which no search for "é" finds. */
const withComposedName = (file: File) =>
  new File([file], file.name.normalize('NFC'), { type: file.type, lastModified: file.lastModified })

function findRefusal(files: readonly File[], parent: KnowledgeTreeNode | null): string | null {
  if (isRunning) return t('treeImport.isBusy')
  if (parent && !parent.access.capabilities.canCreate) return t('treeImport.mayNotCreate')
  if (files.length > maxFiles) return t('treeImport.tooMany')
  // Exactly 100 MiB still passes. The limit for a single Markdown file is checked during its
  // import, so one large file doesn't refuse the whole batch.
  if (files.reduce((sum, { size }) => sum + size, 0) > maxTotalSize) {
    return t('treeImport.tooLargeTogether')
  }
  return null
}

function reportResult(
  count: number,
  failures: readonly string[],
  ignoredCount: number,
  parent: KnowledgeTreeNode | null,
): void {
  const [first] = failures
  const failed = failures.length
  // With 3 notes and 1 failure, a warning shows both numbers and the first message. Without any
  // note, that message alone is shown as an error. Ignored files are mentioned only if nothing
  // failed.
  if (count === 0) toast.error(first ?? t('treeImport.importFailed'), 6000)
  else if (first) toast.warning(t('treeImport.importedFailed', { count, failed, first }), 6000)
  else {
    const targetName = parent ? nodeTitle(parent) : t('treeImport.root')
    const ignoredText = ignoredCount > 0 ? t('treeImport.otherFiles', { ignored: ignoredCount }) : ''
    toast.success(t('treeImport.documentsIn', { count, place: targetName }) + ignoredText)
  }
}

async function resolveImportNotebook({ parent, nodes, fallbackNotebookId }: TreeImportContext): Promise<string> {
  if (parent) {
    // The parent itself comes first, so a folder is its own answer and a note takes a folder found
    // among its ancestors.
    const ancestors = [parent, ...getNodeAncestors(parent, nodes).reverse()]
    const folder = ancestors.find(({ resourceType }) => resourceType === 'notebook')
    if (folder) return folder.resourceId
    return (await api.getNote(parent.resourceId)).notebookId
  }
  return fallbackNotebookId ?? spaceNotebookId()
}

/** Uploads embedded pictures as attachments. If something fails, no incomplete note is left. */
async function importMarkdown(notebookId: string, file: File, missingFiles: Set<string>): Promise<string> {
  if (file.size > maxFileSize) throw new Error(t('treeImport.tooLarge'))
  const text = decodeText(await file.arrayBuffer()).replace(/^\ufeff/, '')
  const { title, isOwnExport, createdAt, updatedAt } = readFrontMatter(text)
  // For own exports, a line such as `contentFormat: "html"` or `sourceContentFormat: tiptap-json`
  // selects rich text. The same line in any other file has no effect.
  const isRichText = isOwnExport && /^(?:source)?contentformat:[ \t]*"?(?:tiptap-json|html)/im.test(text)
  const name = file.name.replace(/\.(?:md|markdown)$/i, '').trim()
  // An empty title falls back to the file name without its extension, then to a fixed text. For
  // files that aren't own exports, `false` is spread, which adds no times.
  const { notes } = await api.importNotes(
    [
      {
        title: title || name || t('treeImport.untitledMarkdown'),
        ...(await convertNote({ source: 'md', name: file.name }, text, isRichText ? 'tiptap-json' : 'markdown')),
        ...(isOwnExport && { createdAt, updatedAt }),
      },
    ],
    notebookId,
  )
  // Runs after the upload, so a file that failed to upload adds no names. The set is shared by the
  // batch and drops duplicates.
  for (const name of listMissingFiles(text, file.name)) missingFiles.add(name)
  return notes[0]?.id ?? ''
}

async function importDocx(notebookId: string, file: File): Promise<string> {
  return (await (await loadWordService()).importDocxAsNote({ notebookId, file })).note.id
}

const loadWordService = () => import('@/files/wordNoteService')

async function moveToParent(noteId: string, notebookId: string, parent: KnowledgeTreeNode | null): Promise<void> {
  const target = parent?.id ?? null
  // For notebook 7, the parent `notebook:7` needs no move, while the parent `note:5` does. Without
  // a parent, a note in the space's own notebook stays, and one from another notebook is moved to
  // the top level.
  const isInPlace = target ? target === `notebook:${notebookId}` : notebookId === spaceNotebookId()
  if (!isInPlace) await knowledgeTreeApi.move(`note:${noteId}`, { parentId: target })
}
