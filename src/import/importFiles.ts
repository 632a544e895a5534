/*
 * Turns the selected file records into stored notes, or hands a package over as a whole, and
 * reports progress and a closing summary. For plain files, ids are reserved for all records before
 * the first is converted, so that a note can link to one that comes later. Each converted note
 * goes to a sender, whose callbacks collect the stored records, the problems and the first error
 * that must stop the run. Only when the sender has ended are links corrected, ids released and
 * unused files listed. Failures reach the caller as progress messages and as a result with
 * `success: false`.
 */
import type { ImportNote } from '@/api/importBatches'
import type { PackageImportPreview } from '@/api/routes/packageImports'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { listLinkTargets } from '@/content/outgoingLinks'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { replaceIds } from '@/lib/replaceIds'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { convertRecord, findReferencedFiles, readFrontMatter, replaceReferences } from './convert'
import {
  type CreatedNote,
  changeStoredText,
  confirmBeforeUnload,
  createNoteSender,
  createNoteStore,
  type ImportedLink,
  isRejectedByServer,
  missingFileLines,
  type PositionedNote,
  prefetchTexts,
  reserveNoteIds,
} from './importRun'
import { importPackage } from './package/importPackage'
import { countOrZero } from './package/reportValues'
import { DEFAULT_IMPORT_NOTEBOOK_NAME, deriveNotebookNameFromFile } from './readers/readFiles'
import type { ImportFileRecord } from './records'
import './texts'

interface ImportOptions {
  /** Creates a notebook for each file, named after it. */
  perFileNotebook?: boolean
  /** With `perFileNotebook`: whether files of the same name share a notebook, or get numbered ones. */
  duplicateStrategy?: 'merge' | 'unique'
  /**
   * Without it, files go to the current workspace, but a package goes to the personal one.
   */
  workspaceId?: string
  /** For Markdown files. All others become rich text. */
  targetContentFormat?: 'markdown' | 'tiptap-json'
}

interface ImportRunResult {
  /**
   * For files, true once a note is stored and nothing has stopped the run, so `problems` may have
   * lines even then.
   */
  success: boolean
  /**
   * Number of notes. For a package it comes from the server's counts and has nothing to do with
   * the length of `stored`.
   */
  count: number
  /** The records that the server has stored, also after a failure. */
  stored: ImportFileRecord[]
  /** Lines of the import report: missing notes, files and links, with reasons. */
  problems: string[]
}

/**
 * Several early exits return this same object, so its arrays must not be changed.
 */
const emptyResult: ImportRunResult = { success: false, count: 0, stored: [], problems: [] }

/** Imports the selected records. Never throws: errors are reported by `onProgress`. */
export function importNotes(
  records: readonly ImportFileRecord[],
  notebookId?: string,
  onProgress: OnProgress = () => {},
  options: ImportOptions = {},
): Promise<ImportRunResult> {
  const selected = records.filter(({ selected }) => selected)
  const total = selected.length
  // Returns a resolved promise instead of throwing, so that a refused selection looks to the
  // caller like any other unsuccessful import.
  function fail(message: string): Promise<ImportRunResult> {
    onProgress({ phase: 'error', current: 0, total, message })
    return Promise.resolve(emptyResult)
  }
  if (total === 0) return fail(t('importedNotes.noFilesSelected'))
  const packageFile = selected.find(({ __sornaRoundTripPackage }) => __sornaRoundTripPackage)?.__sornaRoundTripPackage
  if (!packageFile) return confirmBeforeUnload(() => importFileRecords(selected, notebookId, onProgress, options))
  // A package can't be combined with other records: one package and two notes give a total of 3
  // and stop here, before anything is sent.
  if (total > 1) return fail(t('importedNotes.packageAlone'))
  return importWholePackage(packageFile, selected, notebookId, onProgress, options)
}

/**
 * The sender hands the same object back to its callbacks, which is how they get the record and its
 * links.
 */
type SentNote = PositionedNote & { record: ImportFileRecord; links: ImportedLink[] }

/**
 * Handles the records one after another. A problem with a single record adds a line to the report
 * and the run goes on; an error kept in `failure` ends it.
 */
async function importFileRecords(
  records: readonly ImportFileRecord[],
  notebookId: string | undefined,
  onProgress: OnProgress,
  options: ImportOptions,
): Promise<ImportRunResult> {
  const total = records.length
  const stored: ImportFileRecord[] = []
  /** A set, since several notes may refer to the same missing file. */
  const problems = new Set<string>()
  // Paths of the attached files that notes use. What is not in here at the end is reported as
  // unused.
  const referencedPaths = new Set<string>()
  const { workspaceId = getCurrentWorkspace(), targetContentFormat } = options
  const store = createNoteStore(total, { notebookId: notebookId || undefined, workspaceId })
  const ids = await reserveNoteIds(
    { workspaceId, folder: notebookId || undefined, format: targetContentFormat },
    records.map(({ name, size, lastModified }) => ({ path: name, size, lastModified })),
  )
  // Keyed by record name, which is also the key for reserving, taking, completing and releasing
  // ids. These have to stay the same.
  const noteUrls = new Map(records.map(({ name }) => [name, ids.urlOf(name)]))
  // A notebook chosen by the user wins: the options are withheld then, so no notebooks are named
  // after files.
  const assignNotebook = createNotebookNamer(notebookId ? {} : options)
  // `current` counts stored notes, not converted ones, so it may lag behind the record that the
  // message names.
  const report = (phase: string, message: string) => onProgress({ phase, current: stored.length, total, message })
  const linkUpdater = createLinkUpdater()
  const textOf = prefetchTexts(records, (record) => record.read())

  // The first error that isn't the rejection of a note. The loop looks at it before each record,
  // and it is thrown once the sender has ended.
  let failure: unknown

  const sender = createNoteSender<SentNote>(store, {
    // The links are handed over together with the created note, so that `completeLinks` can deal
    // with those whose target was not stored.
    onStored({ record, links }, created) {
      stored.push(record)
      ids.addStored(record.name, created, links)
      linkUpdater.add(record, created)
    },
    onFailed({ record }, error) {
      // `??=` keeps the first error, so the user reads the cause and not a later consequence.
      if (isRejectedByServer(error)) problems.add(`${record.name}: ${messageOf(error)}`)
      else failure ??= error
    },
    // Only adds a line, which names the file if one is given and the note otherwise.
    onIncomplete({ record }, error, file) {
      problems.add(`${file?.vaultPath ?? record.name}: ${messageOf(error)}`)
    },
  })

  async function importRecord(record: ImportFileRecord, position: number): Promise<void> {
    const text = await textOf(position)
    const format = formatOf(record, options.targetContentFormat)
    // Front matter is read for the source `md` only. Its title goes before that of the record, but
    // its dates are used only where the record has none.
    const frontMatter = record.source === 'md' ? readFrontMatter(text) : undefined
    // May run more than once for a record: first with the links to notes alone, then again with
    // the URLs of its files. It starts from the original text each time, since the paths to
    // replace are gone from converted content.
    function convert(urls: ReadonlyMap<string, string>) {
      return convertRecord(record, replaceReferences(record, text, urls, format), format)
    }
    const note: ImportNote = {
      id: ids.takeId(record.name),
      title: frontMatter?.title ?? record.title,
      ...convert(noteUrls),
      createdAt: record.createdAt ?? frontMatter?.createdAt,
      updatedAt: record.updatedAt ?? frontMatter?.updatedAt,
      ...assignNotebook(record),
    }
    // Searches the original text, because `note` already contains URLs in place of the paths.
    const { files, links, missing } = findReferencedFiles(record, text)
    for (const name of missing) problems.add(missingFileLines.missing(record.name, name))
    const sent = { record, note, place: position, links }
    if (files.length === 0) {
      await sender.add(sent)
      return
    }
    // Marked before the upload, so that a file whose upload fails is not listed as unused as well.
    for (const { vaultPath } of files) referencedPaths.add(vaultPath)
    // The file URLs are known only later, so the sender gets a function to convert the text again.
    // They come last in the map and win over a note's URL with the same key.
    await sender.addWithFiles({ sent, files, convertText: (urls) => convert(new Map([...noteUrls, ...urls])) })
  }

  const pause = createYieldToMain()
  try {
    for (const [position, record] of records.entries()) {
      // Leaves the loop instead of throwing, so that the sender is still ended properly for the
      // notes it has been given.
      if (failure) break
      report('uploading', `${t('importedNotes.importing')} ${record.title}`)
      try {
        await importRecord(record, position)
      } catch (error) {
        // An error while reading or converting one record costs only that record.
        problems.add(`${record.name}: ${messageOf(error)}`)
      }
      await pause()
    }
    // Has to come before the check of `failure` and before the links: the callbacks may still run
    // until then, and links can be corrected only when it is known which notes were stored.
    await sender.end()
    if (failure) throw failure
    // Waits for all notes, since the first note of an archive may link to the last one, whose new
    // id is known only after it is stored.
    await linkUpdater.updateLinks()
    for (const { path, originalTarget } of await ids.completeLinks())
      problems.add(missingFileLines.missing(path, originalTarget))
  } catch (error) {
    console.error('[import] failed:', error)
    const reason = messageOf(error)
    report('error', t('importedNotes.stoppedAfter', { reason, count: stored.length }))
    // Notes stored before the error stay and are returned, so that the caller can tell them from
    // the rest.
    return { success: false, count: stored.length, stored, problems: [...problems] }
  } finally {
    // Runs after success and failure alike, and the result is returned only when it has finished.
    // It gets the names of stored records only.
    await ids.releaseIds(stored.map(({ name }) => name))
  }
  // Reached only by a run that wasn't stopped. After an early stop, files of notes not yet
  // converted would wrongly count as unused.
  for (const line of listOmittedFiles(records, referencedPaths)) problems.add(line)
  const missing = problems.size > 0 ? t('importedNotes.notComplete', { length: problems.size }) : ''
  // A run without any exception still counts as failed if no note was stored, for example because
  // the server rejected all of them.
  const isSuccess = stored.length > 0
  report(isSuccess ? 'done' : 'error', t('importedNotes.succeeded', { count: stored.length }) + missing)
  return { success: isSuccess, count: stored.length, stored, problems: [...problems] }
}

/** Report lines for files that no note refers to, and for rejected ones. */
function listOmittedFiles(records: readonly ImportFileRecord[], referencedPaths: ReadonlySet<string>): string[] {
  // Records can share one `files` object. The set makes sure that each is handled once, and
  // records without files add nothing. A file that is itself a note is not reported as unused.
  return [...new Set(records.map(({ files }) => files))].flatMap((files) => [
    ...[...(files?.byPath.keys() ?? [])]
      .filter((path) => !referencedPaths.has(path) && !files?.notes?.byPath.has(path))
      .map(missingFileLines.unused),
    ...(files?.rejectedFiles ?? []).map(({ vaultPath, isOutside }) => missingFileLines.rejected(vaultPath, isOutside)),
  ])
}

/** Updates links by note id, as in older archives and in embedded blocks: imported notes have new ids. */
function createLinkUpdater() {
  // Holds the archive's own `newIds` map, not a copy, so ids added by later notes are there when
  // the links are updated.
  const linkingNotes: { id: string; updatedAt?: string; targets: string[]; newIds: ReadonlyMap<string, string> }[] = []
  return {
    add({ archiveIds }: ImportFileRecord, created: CreatedNote) {
      if (!archiveIds) return
      // Done for notes without links, too, since others may link to them.
      archiveIds.newIds.set(archiveIds.id, created.id)
      const { id, updatedAt, content, contentFormat } = created
      const targets = listLinkTargets(content, contentFormat).map(({ noteId }) => noteId)
      if (targets.length > 0) linkingNotes.push({ id, updatedAt, targets, newIds: archiveIds.newIds })
    },
    /** Links to notes outside of the archive keep their ids. */
    async updateLinks() {
      for (const { newIds, targets, ...note } of linkingNotes) {
        // A note is loaded and changed only if at least one of its targets has a new id. With
        // targets `a` and `x` and a new id for `a` alone, `a` is replaced and `x` stays.
        if (targets.some((id) => newIds.has(id))) await changeStoredText(note, (text) => replaceIds(text, newIds))
      }
    },
  }
}

/** `targetFormat` only applies to Markdown files; all others become rich text. */
function formatOf(
  { source }: ImportFileRecord,
  targetFormat: ImportOptions['targetContentFormat'],
): 'markdown' | 'tiptap-json' {
  // An empty source counts as Markdown. HTML becomes rich text even if Markdown is requested, and
  // so does Markdown if no format is given.
  const isMarkdown = source === '' || source === 'md' || source === 'markdown'
  return isMarkdown && targetFormat === 'markdown' ? 'markdown' : 'tiptap-json'
}

type NotebookFields = Pick<ImportNote, 'notebookName' | 'notebookPath'>

/**
 * The returned function counts the names it has given out, so one function has to serve the whole
 * run.
 */
function createNotebookNamer({
  perFileNotebook,
  duplicateStrategy,
}: ImportOptions): (record: ImportFileRecord) => NotebookFields {
  const useCounts = new Map<string, number>()
  return ({ name, title, notebookName, notebookPath }) => {
    if (!perFileNotebook) return { notebookName, notebookPath }
    const baseName =
      deriveNotebookNameFromFile(name) ?? deriveNotebookNameFromFile(title) ?? t(DEFAULT_IMPORT_NOTEBOOK_NAME)
    const useCount = (useCounts.get(baseName) ?? 0) + 1
    useCounts.set(baseName, useCount)
    // With `unique`, three files named `Plan` give `Plan`, `Plan (2)` and `Plan (3)`; otherwise
    // all three share `Plan`. Only names from this run are compared.
    const uniqueName = duplicateStrategy === 'unique' && useCount > 1 ? `${baseName} (${useCount})` : baseName
    return { notebookName: uniqueName, notebookPath: [uniqueName] }
  }
}

/** Imports a package of our own format. The server reads it. */
async function importWholePackage(
  file: File,
  stored: ImportFileRecord[],
  notebookId: string | undefined,
  onProgress: OnProgress,
  { workspaceId = personalWorkspace }: ImportOptions,
): Promise<ImportRunResult> {
  // While there is no count, the total is 1, so that a progress bar never gets a maximum of 0.
  function report(phase: string, message: string, count = 0): void {
    onProgress({ phase, current: count, total: count || 1, message })
  }
  try {
    report('reading', t('importedNotes.checking'))
    const target = { workspaceId, targetNotebookId: notebookId || undefined }
    const answer = await importPackage(file, target, (strategy, count) => {
      // The key is put together from the state and the strategy, so each strategy needs a text in
      // both groups.
      report('uploading', t(`importedNotes.${count > 0 ? 'resolving' : 'running'}.${strategy}`, { count }))
    })
    // No answer means that the import was cancelled. This is reported in the `error` phase, as it
    // is an end without a result.
    if (!answer) {
      report('error', t('importedNotes.cancelledNothingWasWritten'))
      return emptyResult
    }
    const { counts = {}, strategy } = answer
    const notes = countOrZero(counts.notes)
    // A sync also changes existing notes, and these count as well: 3 new and 1 updated give 4.
    const count = strategy === 'sync' ? notes + countOrZero(counts.updatedNotes) : notes
    report('done', summarizePackageImport(answer), count)
    // `stored` is the selection itself, here the record of the package. Warnings are not copied
    // into `problems`.
    return { success: true, count, stored, problems: [] }
  } catch (error) {
    report('error', t('importedNotes.importFailed', { reason: messageOf(error) }))
    return emptyResult
  }
}

/** Summarizes a package import: new, updated and unchanged notes, and the number of warnings. */
export function summarizePackageImport({ counts = {}, strategy, warnings = [] }: PackageImportPreview): string {
  const notes = countOrZero(counts.notes)
  // Returns an empty text for zero, so that the part disappears from the summary. The parts are
  // joined without a separator, so the texts must bring their own.
  function describeCount(text: 'changesKept' | 'notesNumbered' | 'toCheck', value: unknown): string {
    const count = countOrZero(value)
    return count > 0 ? t(`importedNotes.${text}`, { count }) : ''
  }
  if (strategy === 'sync') {
    const updated = countOrZero(counts.updatedNotes)
    const unchanged = countOrZero(counts.unchangedNotes)
    const syncSummary = t('importedNotes.inStepNewNotes', { notes, updated, unchanged })
    return syncSummary + describeCount('changesKept', counts.localConflicts)
  }
  const finished = t('importedNotes.finished', { count: notes })
  // Handles `copy` and whatever else is neither `sync` nor `merge`. Only here do warnings show up
  // in the summary.
  if (strategy !== 'merge') return finished + describeCount('toCheck', warnings.length)
  // Added for a count of 0, too, unlike the parts from `describeCount`.
  const reused = t('importedNotes.foldersReused', { count: countOrZero(counts.mergedNotebooks) })
  return finished + reused + describeCount('notesNumbered', counts.renamedNotes)
}
