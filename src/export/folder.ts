/*
 * Exports a notebook as a ZIP archive, and turns single notes into Markdown with their images and
 * attachments. `exportNotebook` reads the notes, sorts them by folder, assigns all paths, packs
 * several notes at a time with `packNote`, and then adds the metadata and saves the archive. The
 * notes share one archive writer, the folder names and the counters for images and formats.
 * Metadata has to come last, since packing fills in these counters and the links of each note.
 */
import { api } from '@/api'
import type { ExportedNote } from '@/api/routes/transfer'
import { saveBlob } from '@/files/download'
import { t } from '@/i18n'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import type { OnProgress } from '@/lib/transferProgress'
import { sendWaitingNotes } from '@/offline'
import { findLinkedBlocks, type LinkedFile, replaceNoteLinks } from './archiveLinks'
import {
  type ArchivedNote,
  buildFrontMatter,
  createFormatCounter,
  createImageStats,
  createMetadataFile,
  createWarningsFile,
  type ExportImageStats,
} from './archiveMetadata'
import { type ArchiveFolder, createArchiveFolders, sanitizeFileName } from './archiveNames'
import { type ArchiveWriter, createArchiveWriter, maxArchiveSize } from './archiveWriter'
import { collectMarkdownAttachments, inlineRemoteImages } from './assets'
import { getFolderPaths } from './folderPaths'
import { htmlToExportMarkdown, type NoteText, noteToExportMarkdown, richTextContentToHtml } from './noteText'
import { describeExportResult, describeMissingImages, reportExportFailure } from './progress'
import './texts'

export interface NotebookExport {
  notebookId: string
  notebookName: string
  /** Including the notebook itself. */
  descendantNotebookIds: ReadonlySet<string>
  /**
   * Only needed for servers that return notes without `notebookId`.
   */
  descendantNotebookNames?: ReadonlySet<string>
}

export interface MarkdownOptions {
  /** Embeds images in the text instead of adding files to the archive. */
  inlineImages?: boolean
}

interface PackOptions extends MarkdownOptions {
  /** Ids of the note's blocks that other notes link to. */
  linkedBlocks?: ReadonlySet<string>
}

interface NoteLocation {
  folder: ArchiveFolder
  /**
   * Path of the note's file from the top of the archive, including the folder.
   */
  path: string
  /** All notes of the archive by id, for links between them. */
  notesById?: ReadonlyMap<string, LinkedFile>
}

const maxConcurrentNotes = 3

/** Exports a notebook with its subfolders as a ZIP archive of Markdown files. "cancelled": see `exportSingleNote`. */
export async function exportNotebook(
  notebook: NotebookExport,
  onProgress: OnProgress = () => {},
  options: MarkdownOptions = {},
): Promise<boolean | 'cancelled'> {
  try {
    onProgress({ phase: 'fetching', current: 0, total: 0, message: t('export.fetchingData') })
    // Has to run before the notes are read, so that changes sent here can be part of the export.
    // The returned ids are needed for the final message.
    const unsentIds = await sendWaitingNotes()
    const { notes: unsortedNotes, lockedCount } = await readNotebook(notebook)
    const pathsById = await readFolderPaths(notebook)
    const order = new Map([...pathsById.keys()].map((id, index) => [id, index]))
    // Notes of folders outside the tree go last: with three folders, known ones get 0 to 2 and
    // others 3. Sorting is stable, so notes of the same folder keep their order.
    const folderIndexOf = ({ notebookId = '' }: ExportedNote) => order.get(notebookId) ?? order.size
    const notes = [...unsortedNotes].sort((a, b) => folderIndexOf(a) - folderIndexOf(b))
    if (notes.length === 0) {
      onProgress({ phase: 'error', current: 0, total: 0, message: t('export.noNotesToExport') })
      return false
    }
    // Stops before anything is packed. The error is reported by the `catch` below, like other
    // failures.
    if (sumAttachmentSizes(notes) > maxArchiveSize) throw new Error(t('export.tooLarge'))
    const { notebookId, notebookName } = notebook
    const total = notes.length
    const folders = createArchiveFolders()
    const archive = createArchiveWriter()
    const imageStats = createImageStats()
    const formats = createFormatCounter()
    // All paths are assigned before the first note is written, since notes link to one another.
    const archivedNotes = notes.map(({ id, title, notebookId, notebookName: folderName }): ArchivedNote => {
      const folder = folders.open(folderName || notebookName)
      const file = `${folder.name}/${folder.addNote(sanitizeFileName(title, t('common.untitledNote')))}`
      // `folders` falls back to the names at hand if the tree has no path for the note's folder.
      return {
        id,
        title,
        file,
        folders: pathsById.get(notebookId ?? '') ?? [notebookName, folderName || notebookName],
      }
    })
    // Holds the same objects as `archivedNotes`, so `links` set during packing is visible in both.
    const notesById = new Map(archivedNotes.map((archivedNote) => [archivedNote.id, archivedNote]))
    // Needs all notes at once: a note must keep the targets of links from notes that are packed
    // after it.
    const linkedBlocks = await findLinkedBlocks(notes)
    let position = 0
    await forEachConcurrent(
      notes,
      async (note) => {
        // Pairs notes with paths by counting calls, so the callbacks must start in the order of
        // `notes`. Reading and increasing `position` before the first `await` keeps concurrent
        // calls from taking the same entry.
        const archivedNote = archivedNotes[position] as ArchivedNote
        position += 1
        const message = t('export.converting', { title: note.title })
        onProgress({ phase: 'converting', current: position, total, message })
        formats.count(note.contentFormat)
        // Must use the same name as the assignment of paths above, so that attachments are named
        // in the folder of their note.
        const folder = folders.open(note.notebookName || notebookName)
        const links = await packNote(archive, { folder, path: archivedNote.file, notesById }, note, imageStats, {
          ...options,
          linkedBlocks: linkedBlocks.get(note.id),
        })
        if (links) archivedNote.links = links
      },
      maxConcurrentNotes,
    )
    onProgress({ phase: 'packing', current: total, total, message: t('export.generatingZip') })
    const scope = { scope: 'notebook', rootNotebookId: notebookId, rootNotebookName: notebookName } as const
    const statistics = {
      totalNotes: total,
      notebooks: folders.counts(),
      imageStats,
      formatStats: formats.stats,
    }
    // Only after all notes are packed are the statistics and `links` complete.
    await archive.add('metadata.json', createMetadataFile({ ...scope, ...statistics, places: archivedNotes }))
    if (imageStats.failed > 0) await archive.add('export-warnings.json', createWarningsFile(scope, imageStats))
    const blob = await archive.finish()
    onProgress({ phase: 'packing', current: 100, total: 100, message: t('export.compressing', { percent: 100 }) })
    // The day in UTC, which may differ from the local one around midnight.
    const day = new Date().toISOString().slice(0, 10)
    const name = `${sanitizeFileName(notebookName, t('common.untitledNote'))}_${day}.zip`
    if (!(await saveBlob(blob, name))) return 'cancelled'
    // Images that failed don't fail the export: the archive is saved by now, and after this
    // message `done` is still reported.
    if (imageStats.failed > 0) {
      const message = describeMissingImages(imageStats)
      onProgress({ phase: 'error', current: imageStats.failed, total: imageStats.ok + imageStats.failed, message })
    }
    // Counts only unsent notes of this archive, not those of other notebooks.
    const unsent = notes.filter(({ id }) => unsentIds.has(id)).length
    onProgress({ phase: 'done', current: total, total, message: describeExportResult(unsent, lockedCount) })
    return true
  } catch (error) {
    console.error('导出笔记本失败:', error)
    return reportExportFailure(error, onProgress)
  }
}

/** Paths of the notebook and its subfolders: folder names from the top, by id, in the order of the tree. */
async function readFolderPaths({ notebookId, notebookName }: NotebookExport): Promise<Map<string, string[]>> {
  const notebooks = await api.getNotebooks()
  return getFolderPaths(notebooks, notebookId, [notebookName])
}

async function readNotebook({
  notebookId,
  notebookName,
  descendantNotebookIds,
  descendantNotebookNames,
}: NotebookExport): Promise<{ notes: ExportedNote[]; lockedCount: number }> {
  const { notes, lockedCount } = await api.getExportNotes(undefined, notebookId)
  // Newer servers have filtered by folder already. Older ones don't return `lockedCount`.
  if (lockedCount !== undefined) return { notes, lockedCount }
  // A single note with a folder id shows that the server returns them. Notes without one are then
  // left out.
  if (notes.some(({ notebookId }) => notebookId)) {
    return { notes: notes.filter(({ notebookId }) => descendantNotebookIds.has(notebookId ?? '')), lockedCount: 0 }
  }
  console.warn(
    '[exportNotebook] backend /export/notes missing notebookId; fallback to notebookName filter (may be inaccurate if duplicate names exist across parents). Upgrade backend to fix.',
  )
  // Without names of subfolders, only notes in folders named like the notebook itself remain.
  const names = descendantNotebookNames ?? new Set([notebookName])
  return { notes: notes.filter(({ notebookName }) => names.has(notebookName ?? '')), lockedCount: 0 }
}

function sumAttachmentSizes(notes: readonly ExportedNote[]): number {
  // Keyed by attachment, so a file used in several notes counts once. Notes without sizes add
  // nothing.
  const sizes = new Map(notes.flatMap(({ attachmentSizes }) => Object.entries(attachmentSizes ?? {})))
  return [...sizes.values()].reduce((sum, size) => sum + size, 0)
}

interface DatedNote extends NoteText {
  id: string
  title: string
  createdAt: string
  updatedAt: string
}

/** Adds a note and its files to the archive. Returns the original syntax of its links: see `ArchivedNote.links`. */
export async function packNote(
  archive: ArchiveWriter,
  { folder, path, notesById }: NoteLocation,
  note: DatedNote,
  stats: ExportImageStats,
  { inlineImages, linkedBlocks }: PackOptions,
): Promise<string> {
  // Keeps the final slash: "Work/Plan.md" gives "Work/". A path without a folder gives an empty
  // string, so files go to the top of the archive.
  const directory = path.slice(0, path.lastIndexOf('/') + 1)
  const context = { noteId: note.id, noteTitle: note.title }
  let text: string
  // Adds no separate files, so `folder` and `linkedBlocks` are used only in the other branch.
  if (inlineImages) text = await toMarkdownWithImages(note, stats)
  else {
    const { markdown, images: embeddedImages } = noteToExportMarkdown(note, folder, linkedBlocks)
    for (const { relPath, base64 } of embeddedImages) await archive.add(directory + relPath, decodeBase64(base64))
    // The callback returns no promise, so its writes are collected and awaited here. Otherwise the
    // archive might be finished before they are, and their errors would be lost.
    const writes: Promise<void>[] = []
    text = await collectMarkdownAttachments(markdown, folder, stats, context, (relPath, bytes) => {
      writes.push(archive.add(directory + relPath, bytes))
    })
    await Promise.all(writes)
  }
  // Runs before the front matter is added, so only the note's text is searched for links. Without
  // `notesById`, no target is found for any id.
  const linked = await replaceNoteLinks(text, path, (id) => notesById?.get(id))
  await archive.add(path, buildFrontMatter(note) + linked.text)
  return linked.forms
}

/** The note as a single Markdown text, with its images embedded. */
export async function toMarkdownWithImages(note: DatedNote, stats: ExportImageStats): Promise<string> {
  const context = { noteId: note.id, noteTitle: note.title }
  if (note.contentFormat === 'markdown') {
    // `||` rather than `??`, so that an empty `content` falls back to the plain text, too.
    return inlineRemoteImages(note.content || note.contentText || '', stats, context, { isMarkdown: true })
  }
  const html = richTextContentToHtml(note.content, note.contentText)
  // Images are embedded while the text is still HTML, and the conversion to Markdown comes second.
  return htmlToExportMarkdown(await inlineRemoteImages(html, stats, context))
}

/** Tolerates line breaks and truncated data, as in some pasted images. */
function decodeBase64(base64: string): Uint8Array {
  // Also removes the padding, which `atob` doesn't need.
  const text = base64.replace(/[^A-Za-z\d+/]/g, '')
  // A single character left over after groups of four holds only 6 bits, less than a byte, and
  // `atob` would throw. "QUJDR" is cut to "QUJD" and gives the bytes 65, 66, 67.
  return Uint8Array.from(atob(text.length % 4 === 1 ? text.slice(0, -1) : text), (character) => character.charCodeAt(0))
}
