/*
 * Turns files into notes by picking an importer from the file's ending, and tells the user how it
 * went. A single Word document goes into the notebook that the caller names, while a batch
 * resolves its notebook itself. In a batch, errors are collected per file, so one bad file doesn't
 * stop the rest, and the outcome is summed up at the end. A cancelled import counts neither as a
 * success nor as a failure. The import services are loaded on first use.
 */
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { trackPresses } from '@/lib/trackPresses'
import { toast } from '@/shell/feedback'
import type { NoteContext } from './commands'
import { showNewNote, toNoteListItem } from './commands/createNote'
import { resolveDefaultNotebook } from './commands/defaultNotebook'
import { importableExtensions } from './importableExtensions'
import './texts'

type Importer = (notebookId: string, file: File, missingAttachments: Set<string>) => Promise<Note>

const importers: Record<(typeof importableExtensions)[number], Importer> = {
  '.md': importText,
  '.markdown': importText,
  '.txt': importText,
  '.docx': async (notebookId, file) => (await (await loadWordService()).importDocxAsNote({ notebookId, file })).note,
}

const noTimeout = 0
const maxListed = 6

/** Imports a Word document as a note. Returns `null` after a failure that was shown to the user. */
export async function importWordNote(context: NoteContext, notebookId: string, file: File): Promise<Note | null> {
  try {
    const note = await importers['.docx'](notebookId, file, new Set())
    toast.success(t('notes.imported'))
    // The `await` keeps a failure to show the note inside this `try`; without it, the rejection
    // would go to the caller instead of becoming a toast and `null`.
    return await showNewNote(context, note)
  } catch (error) {
    if (codeOf(error) === 'IMPORT_CANCELLED') return null
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t('noteList.createFailed')))
    return null
  }
}

const loadWordService = () => import('@/files/wordNoteService')

const loadImportService = () => import('@/import/importService')

async function importText(notebookId: string, file: File, missingAttachments: Set<string>): Promise<Note> {
  const answer = await (await loadImportService()).importMarkdownAsNote({ notebookId, file })
  // The set is shared by the whole batch, so a name missing from several files is reported once.
  for (const name of answer.missingFiles) missingAttachments.add(name)
  return answer.note
}

/**
 * Imports files one after the other into the current notebook, or the first one. A single imported note is opened,
 * unless the user has done something else since.
 */
export async function importDroppedFiles(context: NoteContext, files: readonly File[]): Promise<void> {
  const { app } = context
  // Starts before the first `await`, so presses made while the notebook is being resolved can
  // count too.
  const hasPressed = trackPresses()
  const notebookId = await resolveDefaultNotebook(context)
  if (!notebookId) return
  const supportedFiles = files.filter(findImporter)
  const ignoredNames = files.filter((file) => !findImporter(file)).map(({ name }) => name)
  if (ignoredNames.length > 0) {
    const kinds = importableExtensions.join(' / ')
    toast.warning(withNames(t('notes.drop.ignored', { count: ignoredNames.length, kinds }), ignoredNames), noTimeout)
  }
  if (supportedFiles.length === 0) return
  const hasSeveral = supportedFiles.length > 1
  // A function rather than a value, because the user may press something while a file is being
  // imported.
  const mayOpen = () => !hasSeveral && !hasPressed()
  const runningToast = toast.info(
    hasSeveral ? t('notes.drop.importingMany', { count: supportedFiles.length }) : t('notes.drop.importingOne'),
    0,
  )
  const imported: Note[] = []
  const failures: string[] = []
  const missingAttachments = new Set<string>()
  for (const file of supportedFiles) {
    try {
      const note = await findImporter(file)?.(notebookId, file, missingAttachments)
      if (!note) continue
      imported.push(note)
      // A note that won't be opened is listed here; a single one that will be is left to
      // `showNewNote`. Nothing is awaited between this check and the one after the loop for a
      // single file, so both agree.
      if (!mayOpen()) app.addNoteToList(toNoteListItem(note))
    } catch (error) {
      if (codeOf(error) === 'IMPORT_CANCELLED') continue
      console.error('导入文件失败:', file.name, error)
      // An empty message is dropped, which leaves just the file name without a trailing colon.
      failures.push([file.name, messageOf(error, '')].filter(Boolean).join(': '))
    }
  }
  toast.dismiss(runningToast)
  const [first] = imported
  if (first && mayOpen()) await showNewNote(context, first)
  else void app.refreshNotebooks()
  const count = imported.length
  const failed = failures.length
  // When all files were cancelled, there is no outcome to announce.
  if (count + failed === 0) return
  if (count === 0) toast.error(withNames(t('notes.importFailed'), failures), noTimeout)
  else if (failed > 0) toast.warning(withNames(t('notes.drop.partial', { count, failed }), failures), noTimeout)
  else toast.success(t('notes.drop.imported', { count }))
  if (missingAttachments.size > 0) (await loadImportService()).reportMissingFiles([...missingAttachments])
}

/** Adds names below a message, one per line. */
function withNames(message: string, names: readonly string[]): string {
  // Eight names become the first six and a line with `…`; exactly six are listed without it.
  return [message, ...names.slice(0, maxListed), ...(names.length > maxListed ? ['…'] : [])].join('\n')
}

function findImporter({ name }: File): Importer | undefined {
  // Lower-casing makes `A.DOCX` match `.docx`. Only the end counts, so `a.md.txt` is read as
  // `.txt`.
  const kind = importableExtensions.find((ending) => name.toLowerCase().endsWith(ending))
  return kind && importers[kind]
}
