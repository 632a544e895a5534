import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import type { NoteContext } from './commands'
import { rowOf, showNewNote } from './commands/createNote'
import { resolveDefaultNotebook } from './commands/defaultNotebook'
import { importableExtensions } from './importableExtensions'
import './texts'

/** Imports a file as a note. Adds the names of missing attachments to `lacking`. */
type Import = (notebookId: string, file: File, lacking: Set<string>) => Promise<Note>

const imports: Record<(typeof importableExtensions)[number], Import> = {
  '.md': importText,
  '.markdown': importText,
  '.txt': importText,
  '.docx': async (notebookId, file) => (await (await wordService()).importDocxAsNote({ notebookId, file })).note,
}

const untilRead = 0
const maxNamed = 6

/** Imports a Word document as a note. Returns `null` after a failure that was shown to the user. */
export async function importWordNote(context: NoteContext, notebookId: string, file: File): Promise<Note | null> {
  try {
    const note = await imports['.docx'](notebookId, file, new Set())
    toast.success(t('notes.imported'))
    return await showNewNote(context, note)
  } catch (error) {
    if (codeOf(error) === 'IMPORT_CANCELLED') return null
    console.error('创建笔记失败:', error)
    toast.error(messageOf(error, t('noteList.createFailed')))
    return null
  }
}

const wordService = () => import('@/files/wordNoteService')

const importService = () => import('@/import/importService')

async function importText(notebookId: string, file: File, lacking: Set<string>): Promise<Note> {
  const answer = await (await importService()).importMarkdownAsNote({ notebookId, file })
  for (const name of answer.lacking) lacking.add(name)
  return answer.note
}

/** Imports files one after the other into the current notebook, or the first one. A single imported note is opened. */
export async function importDroppedFiles(context: NoteContext, files: readonly File[]): Promise<void> {
  const { app } = context
  const notebookId = await resolveDefaultNotebook(context)
  if (!notebookId) return
  const known = files.filter(importOf)
  const ignored = files.filter((file) => !importOf(file)).map(({ name }) => name)
  if (ignored.length > 0) {
    const kinds = importableExtensions.join(' / ')
    toast.warning(withNames(t('notes.drop.ignored', { count: ignored.length, kinds }), ignored), untilRead)
  }
  if (known.length === 0) return
  const areSeveral = known.length > 1
  const running = toast.info(
    areSeveral ? t('notes.drop.importingMany', { count: known.length }) : t('notes.drop.importingOne'),
    0,
  )
  const imported: Note[] = []
  const failures: string[] = []
  const lacking = new Set<string>()
  for (const file of known) {
    try {
      const note = await importOf(file)?.(notebookId, file, lacking)
      if (!note) continue
      imported.push(note)
      if (areSeveral) app.addNoteToList(rowOf(note))
    } catch (error) {
      if (codeOf(error) === 'IMPORT_CANCELLED') continue
      console.error('导入文件失败:', file.name, error)
      failures.push([file.name, messageOf(error, '')].filter(Boolean).join(': '))
    }
  }
  toast.dismiss(running)
  const [first] = imported
  if (!areSeveral && first) await showNewNote(context, first)
  else void app.refreshNotebooks()
  const count = imported.length
  const failed = failures.length
  if (count + failed === 0) return
  if (count === 0) toast.error(withNames(t('notes.importFailed'), failures), untilRead)
  else if (failed > 0) toast.warning(withNames(t('notes.drop.partial', { count, failed }), failures), untilRead)
  else toast.success(t('notes.drop.imported', { count }))
  if (lacking.size > 0) (await importService()).reportMissingFiles([...lacking])
}

/** Adds names below a message, one per line. */
function withNames(message: string, names: readonly string[]): string {
  return [message, ...names.slice(0, maxNamed), ...(names.length > maxNamed ? ['…'] : [])].join('\n')
}

function importOf({ name }: File): Import | undefined {
  const kind = importableExtensions.find((ending) => name.toLowerCase().endsWith(ending))
  return kind && imports[kind]
}
