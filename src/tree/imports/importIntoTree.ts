import { api } from '@/api'
import { isDocxName, pickDocxFile } from '@/files/word/docxFile'
import { inlineText } from '@/i18n/inlineTexts'
import { articleHost, isArticleLink } from '@/import/article/articleLink'
import { convertRecord, readFrontMatter } from '@/import/convert'
import { messageOf } from '@/import/importRun'
import { decodeText } from '@/lib/decodeText'
import { idOfSpace } from '@/notes/notebookPaths'
import { pickFiles } from '@/platform/pickFile'
import { showPromptDialog, toast } from '@/shell/feedback'
import { knowledgeTreeApi } from '../knowledgeTreeApi'
import { getNodeAncestors, type KnowledgeTreeNode } from '../model'
import { nodeTitle } from '../nodeTitle'

/** The tree's place for what comes in. */
export interface TreeImportContext {
  /** null: the root. */
  parent: KnowledgeTreeNode | null
  nodes: readonly KnowledgeTreeNode[]
  /** Where notes go when the parent is in no folder. */
  fallbackNotebookId?: string
}

export const MAX_TREE_IMPORT_FILES = 100
export const MAX_TREE_IMPORT_FILE_SIZE = 20 * 2 ** 20
export const MAX_TREE_IMPORT_TOTAL_SIZE = 100 * 2 ** 20

const isMarkdownName = (name: string) => /\.(?:md|markdown)$/i.test(name.trim())
const wordService = () => import('@/files/wordNoteService')

let isRunning = false

/** Markdown files, chosen now. Gives the first note. */
export async function importMarkdownFilesIntoKnowledgeTree(context: TreeImportContext): Promise<string | null> {
  const picked = await pickFiles('.md,.markdown,text/markdown,text/x-markdown')
  return importFiles(
    context,
    picked.filter(({ name }) => isMarkdownName(name)),
    0,
  )
}

export async function importDocxIntoKnowledgeTree(context: TreeImportContext): Promise<string | null> {
  const file = await pickDocxFile()
  return file ? importFiles(context, [file], 0) : null
}

/** An article from the web, asked for by its link. */
export async function importWechatArticleIntoKnowledgeTree(context: TreeImportContext): Promise<string | null> {
  const link = await showPromptDialog({
    title: inlineText(['导入公众号文章', 'Import a WeChat article']),
    description: inlineText(['请输入微信公众号文章链接', 'Enter the link of a WeChat public-account article']),
    placeholder: `https://${articleHost}/s/...`,
    confirmText: inlineText(['导入', 'Import']),
    validate: (value) => {
      if (!value.trim()) return inlineText(['请输入文章链接', 'Please enter an article URL'])
      if (isArticleLink(value.trim())) return null
      return inlineText([
        '暂只支持微信公众号文章链接',
        'Only links of WeChat public-account articles are supported for now',
      ])
    },
  })
  if (!link) return null
  let notice: number | undefined
  try {
    const notebookId = await resolveImportNotebook(context)
    notice = toast.info(inlineText(['正在导入文章…', 'Importing the article…']), 0)
    const { noteId, title } = await api.urlImport(link.trim(), notebookId)
    await place(noteId, notebookId, context.parent)
    toast.success(inlineText([`已导入：${title}`, `Imported: ${title}`]))
    return noteId
  } catch (error) {
    toast.error(messageOf(error), 6000)
    return null
  } finally {
    if (notice !== undefined) toast.dismiss(notice)
  }
}

/** Files that were dropped on a node. */
export function importDroppedTreeFiles(context: TreeImportContext, dropped: readonly File[]): Promise<string | null> {
  const files = dropped.filter(({ name }) => isMarkdownName(name) || isDocxName(name))
  if (files.length === 0) {
    toast.warning(
      inlineText([
        '这里只支持拖入 .md、.markdown 或 .docx 文件',
        'Only .md, .markdown and .docx files can be dropped here',
      ]),
    )
    return Promise.resolve(null)
  }
  return importFiles(context, files, dropped.length - files.length)
}

/** One after the other. What fails is told, and costs only itself. */
async function importFiles(
  context: TreeImportContext,
  files: readonly File[],
  ignored: number,
): Promise<string | null> {
  if (files.length === 0) return null
  const refusal = refuse(files)
  if (refusal) {
    toast.error(refusal)
    return null
  }
  isRunning = true
  const count = files.length
  const notice = toast.info(inlineText([`正在导入 ${count} 个文档…`, `Importing ${count} documents…`]), 0)
  const created: string[] = []
  const failures: string[] = []
  try {
    const notebookId = await resolveImportNotebook(context)
    for (const file of files) {
      try {
        const noteId = await (isDocxName(file.name) ? importDocx(notebookId, file) : importMarkdown(notebookId, file))
        await place(noteId, notebookId, context.parent)
        created.push(noteId)
      } catch (error) {
        failures.push(`${file.name} ${messageOf(error)}`)
      }
    }
  } catch (error) {
    failures.push(messageOf(error))
  } finally {
    isRunning = false
    toast.dismiss(notice)
  }
  tell(created.length, failures, ignored, context.parent)
  return created[0] ?? null
}

function refuse(files: readonly File[]): string | null {
  if (isRunning) {
    return inlineText(['已有文档正在导入，请稍后再试', 'Other documents are being imported. Please try again then.'])
  }
  if (files.length > MAX_TREE_IMPORT_FILES) {
    return inlineText(['单次最多导入 100 个文档', 'No more than 100 documents at once'])
  }
  if (files.reduce((sum, { size }) => sum + size, 0) > MAX_TREE_IMPORT_TOTAL_SIZE) {
    return inlineText(['本次文件总大小超过 100.0 MB 限制', 'These files are larger than 100.0 MB together'])
  }
  return null
}

function tell(count: number, failures: readonly string[], ignored: number, parent: KnowledgeTreeNode | null) {
  const [first] = failures
  const failed = failures.length
  if (count === 0) toast.error(first ?? inlineText(['文档导入失败', 'The import failed']), 6000)
  else if (first) {
    toast.warning(
      inlineText([
        `已导入 ${count} 个，失败 ${failed} 个：${first}`,
        `Imported: ${count}, failed: ${failed}. ${first}`,
      ]),
      6000,
    )
  } else {
    const place = parent ? nodeTitle(parent) : inlineText(['根目录', 'the root'])
    const rest = ignored > 0 ? inlineText([`，已忽略 ${ignored} 个不支持的文件`, `; other files: ${ignored}`]) : ''
    toast.success(inlineText([`已将 ${count} 个文档导入“${place}”`, `${count} documents are in “${place}”`]) + rest)
  }
}

/** The folder above, as the server files notes. */
async function resolveImportNotebook({ parent, nodes, fallbackNotebookId }: TreeImportContext): Promise<string> {
  if (parent) {
    const above = [parent, ...getNodeAncestors(parent, nodes).toReversed()]
    const folder = above.find(({ resourceType }) => resourceType === 'notebook')
    if (folder) return folder.resourceId
    return (await api.getNote(parent.resourceId)).notebookId
  }
  return fallbackNotebookId ?? idOfSpace()
}

/** Pictures in the text become files of the note, and there is never half a note. */
async function importMarkdown(notebookId: string, file: File): Promise<string> {
  if (file.size > MAX_TREE_IMPORT_FILE_SIZE) {
    throw new Error(inlineText(['文件超过 20.0 MB 限制', 'is larger than 20.0 MB']))
  }
  const text = decodeText(await file.arrayBuffer()).replace(/^\ufeff/, '')
  const { title, isOwn, createdAt, updatedAt } = readFrontMatter(text)
  const isRichText = isOwn && /^(?:source)?contentformat:[ \t]*"?(?:tiptap-json|html)/im.test(text)
  const name = file.name.replace(/\.(?:md|markdown)$/i, '').trim()
  const { notes } = await api.importNotes(
    [
      {
        title: title || name || inlineText(['未命名 Markdown', 'Untitled Markdown']),
        ...convertRecord({ source: 'md', name: file.name }, text, isRichText ? 'tiptap-json' : 'markdown'),
        ...(isOwn && { createdAt, updatedAt }),
      },
    ],
    notebookId,
  )
  return notes[0]?.id ?? ''
}

async function importDocx(notebookId: string, file: File): Promise<string> {
  return (await (await wordService()).importDocxAsNote({ notebookId, file })).note.id
}

async function place(noteId: string, notebookId: string, parent: KnowledgeTreeNode | null): Promise<void> {
  const target = parent?.id ?? null
  const isThere = target ? target === `notebook:${notebookId}` : notebookId === idOfSpace()
  if (!isThere) await knowledgeTreeApi.move(`note:${noteId}`, { parentId: target })
}
