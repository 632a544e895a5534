/*
 * Exports the notes of a space as an archive that the server packs. Waiting changes are sent
 * first, then the notes are fetched and converted one by one into JSON records, which are uploaded
 * as a single blob. The rest is waiting for the job and downloading its result. Progress goes
 * through `onProgress`; errors end in a message and the result false, not in a rejection.
 */
import { api } from '@/api'
import type { ExportNoteRecord } from '@/api/routes/transfer'
import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { sendWaitingNotes } from '@/offline'
import { findLinkedBlocks } from './archiveLinks'
import { createArchiveFolders } from './archiveNames'
import { removeServerOrigin } from './assets'
import type { MarkdownOptions } from './folder'
import { waitForMarkdownExportJob } from './job'
import { noteToExportMarkdown } from './noteText'
import { describeExportResult, reportExportFailure } from './progress'
import './texts'

interface SpaceExportOptions extends MarkdownOptions {
  /** "personal" or the id of a workspace. Default: the current one. */
  workspaceId?: string
}

/** Texts are joined up to this length, since thousands of small blobs take more memory. */
const maxPartLength = 2 ** 20

/** Exports all notes of a space. Converts them to Markdown here; the server creates the archive with their files. */
export async function exportAllNotes(
  onProgress: OnProgress = () => {},
  { inlineImages, workspaceId }: SpaceExportOptions = {},
): Promise<boolean> {
  try {
    onProgress({ phase: 'fetching', current: 0, total: 0, message: t('export.fetchingData') })
    // Must come before fetching, so that the fetched notes include what could be sent. The
    // returned ids are those counted as unsent below.
    const unsentIds = await sendWaitingNotes()
    const { notes, lockedCount } = await api.getExportNotes(workspaceId)
    const total = notes.length
    if (total === 0) {
      const scope = t(`export.${getScopeText(workspaceId)}`)
      const message = t('export.scope', { text: t('export.noNotesToExport'), scope })
      onProgress({ phase: 'error', current: 0, total: 0, message })
      return false
    }
    // Counted before the loop, which replaces the entries of `notes`. Unsent notes outside this
    // export don't count.
    const unsent = notes.filter(({ id }) => unsentIds.has(id)).length
    const folders = createArchiveFolders()
    // Receives all notes at once, so it must also run before the loop releases their texts.
    const linkedBlocks = await findLinkedBlocks(notes)
    const pause = createYieldToMain()
    const titlePlaceholder = { title: '\0' }
    const releasedNote = titlePlaceholder as (typeof notes)[number]
    const uncategorized = t('export.uncategorized')
    // Translated once, since thousands of lookups would take as long as converting short notes.
    const messageTemplate = t('export.converting', titlePlaceholder)
    const parts: Blob[] = []
    let texts: string[] = []
    let size = 0
    for (let index = 0; index < total; index += 1) {
      const note = notes[index] as (typeof notes)[number]
      notes[index] = releasedNote // frees the memory of the note's text
      // The function inserts the title literally. In a replacement string, a title with `$&` would
      // be treated as a pattern.
      const message = messageTemplate.replace(titlePlaceholder.title, () => note.title)
      onProgress({ phase: 'converting', current: index + 1, total, message })
      const folder = folders.open(note.notebookName || uncategorized)
      const { markdown, images } = noteToExportMarkdown(note, inlineImages ? null : folder, linkedBlocks.get(note.id))
      const { id, title, notebookName, createdAt, updatedAt, contentFormat } = note
      const record: ExportNoteRecord = {
        id,
        title,
        notebookName,
        createdAt,
        updatedAt,
        contentFormat,
        markdown: removeServerOrigin(markdown),
        inlineAssets: images,
      }
      // Records are separated by commas but have no brackets around them: `{…},{…}`.
      if (index > 0) texts.push(',')
      texts.push(JSON.stringify(record))
      size += markdown.length
      // A note of 1,200,000 characters exceeds 1,048,576 and closes its part at once. `size`
      // counts only the Markdown, so parts can be somewhat longer than the limit.
      if (size > maxPartLength) {
        parts.push(new Blob(texts))
        texts = []
        size = 0
      }
      await pause()
    }
    // Adds the texts since the last full part, which would otherwise be missing.
    const records = new Blob([...parts, ...texts])
    onProgress({ phase: 'packing', current: 0, total: 100, message: t('export.generatingZip') })
    const { job } = await api.createMarkdownExportJob(records, { inlineImages, workspaceId })
    const { downloadToken, filename, warnings, message } = await waitForMarkdownExportJob(job, {
      pollDelay: 500,
      timeoutText: 'spaceTimeout',
      onPoll({ current, total: all, message: step }) {
        // 10 of 20 gives 47.5, rounded to 48. A finished count gives 95, which leaves room for the
        // download, and an unknown total gives 0.
        const percent = all > 0 ? Math.min(99, Math.round((current / all) * 95)) : 0
        const text = step || t('export.generatingZip')
        onProgress({ phase: 'packing', current: percent, total: 100, message: text })
      },
    })
    await api.downloadMarkdownExport(downloadToken, filename)
    // Warnings don't make the export fail: the archive is already downloaded, and the result is
    // still true.
    if (warnings) onProgress({ phase: 'error', current: warnings, total: warnings, message: message ?? '' })
    // Repeats the missing files, since only the last message stays visible.
    const summary = [describeExportResult(unsent, lockedCount), ...(warnings && message ? [message] : [])].join('\n')
    onProgress({ phase: 'done', current: total, total, message: summary })
    return true
  } catch (error) {
    console.error('[export] failed:', error)
    return reportExportFailure(error, onProgress)
  }
}

/**
 * The result is part of a text key, so each value needs an entry under `export` in the texts.
 */
function getScopeText(workspaceId: string | undefined): 'currentSpace' | 'personalSpace' | 'chosenWorkspace' {
  if (!workspaceId) return 'currentSpace'
  return workspaceId === personalWorkspace ? 'personalSpace' : 'chosenWorkspace'
}
