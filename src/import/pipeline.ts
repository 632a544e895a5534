/*
 * Turns the selected records into stored notes and reports progress, the outcome and what was left
 * out. A package goes to the server as a whole; other records are read, converted and handed to
 * the sender in list order. Ids are reserved for the full list before the first text is read, so
 * that notes can link to ones further down. The sender's callbacks fill `stored`, `lost` and
 * `failure`, which the loop and the final report share. Links are settled after `sender.end()`,
 * when the outcome of the notes is known. Errors during a run become a progress message and a
 * result.
 */
import type { ImportNote } from '@/api/importBatches'
import type { PackageImportPreview } from '@/api/routes/packageImports'
import { personalWorkspace } from '@/api/session'
import { listLinkTargets } from '@/content/outgoingLinks'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { replaceIds } from '@/lib/replaceIds'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { convertRecord, filesShownIn, readFrontMatter, withAddresses } from './convert'
import {
  askBeforeLeaving,
  type CreatedNote,
  changeStoredText,
  createNoteSender,
  createNoteStore,
  type ImportedLink,
  isRefusal,
  leftOut,
  type PlacedNote,
  prefetchTexts,
  reserveNoteIds,
} from './importRun'
import { countOrZero } from './package/figures'
import { importPackage } from './package/importPackage'
import { DEFAULT_IMPORT_NOTEBOOK_NAME, deriveNotebookNameFromFile } from './readers/readFiles'
import type { ImportFileRecord } from './records'
import './texts'

interface ImportOptions {
  /** Creates a notebook for each file, named after it. */
  perFileNotebook?: boolean
  /** With `perFileNotebook`: whether files of the same name share a notebook, or get numbered ones. */
  duplicateStrategy?: 'merge' | 'unique'
  workspaceId?: string
  /** For Markdown files. All others become rich text. */
  targetContentFormat?: 'markdown' | 'tiptap-json'
}

interface ImportRunResult {
  success: boolean
  count: number
  /** The records that the server has stored, also after a failure. */
  stored: ImportFileRecord[]
  /** Lines of the import report: missing notes, files and links, with reasons. */
  lost: string[]
}

/**
 * Refused, cancelled and failed package imports all return this same object, so callers must not
 * change its arrays.
 */
const nothing: ImportRunResult = { success: false, count: 0, stored: [], lost: [] }

/** Imports the selected records. Never throws: errors are reported by `onProgress`. */
export function importNotes(
  records: readonly ImportFileRecord[],
  notebookId?: string,
  onProgress: OnProgress = () => {},
  options: ImportOptions = {},
): Promise<ImportRunResult> {
  const selected = records.filter(({ selected }) => selected)
  const total = selected.length
  function refuse(message: string): Promise<ImportRunResult> {
    onProgress({ phase: 'error', current: 0, total, message })
    return Promise.resolve(nothing)
  }
  if (total === 0) return refuse(t('importedNotes.noFilesSelected'))
  // One package among the selected records decides the path for all of them. It can't be mixed
  // with other files: a package and one note give a total of 2 and are refused before anything is
  // sent.
  const pack = selected.find(({ __sornaRoundTripPackage }) => __sornaRoundTripPackage)?.__sornaRoundTripPackage
  if (!pack) return askBeforeLeaving(() => importFileRecords(selected, notebookId, onProgress, options))
  if (total > 1) return refuse(t('importedNotes.packageAlone'))
  return importWholePackage(pack, selected, notebookId, onProgress, options)
}

/**
 * What the sender is given for a note and hands back to the callbacks, so that they can name the
 * record in the report and register its links.
 */
type Sent = PlacedNote & { record: ImportFileRecord; links: ImportedLink[] }

async function importFileRecords(
  records: readonly ImportFileRecord[],
  notebookId: string | undefined,
  onProgress: OnProgress,
  options: ImportOptions,
): Promise<ImportRunResult> {
  const total = records.length
  const stored: ImportFileRecord[] = []
  /** A set, since several notes may refer to the same missing file. */
  const lost = new Set<string>()
  // Paths of files that the notes read so far refer to. `restOf` reports the others as unused.
  const shown = new Set<string>()
  const target = { notebookId: notebookId || undefined, workspaceId: options.workspaceId }
  const store = createNoteStore(total, target)
  const ids = reserveNoteIds(
    Object.values(target),
    records.map(({ name, size }) => ({ path: name, size })),
  )
  // Built for all records up front: the first note may link to the last, whose address must be
  // known when the first is converted.
  const noteAddresses = new Map(records.map(({ name }) => [name, ids.addressOf(name)]))
  // A given target notebook overrides `perFileNotebook`: with empty options, the records keep
  // their own notebook names.
  const nameOf = notebookNamer(notebookId ? {} : options)
  // `current` counts stored notes, not those read, so it can lag behind the title in the message.
  const report = (phase: string, message: string) => onProgress({ phase, current: stored.length, total, message })
  const archived = archivedLinks()
  // Texts are requested by position, so `place` must be the record's index in this same `records`
  // array.
  const textOf = prefetchTexts(records, (record) => record.read())

  let failure: unknown

  const sender = createNoteSender<Sent>(store, {
    stored({ record, links }, created) {
      stored.push(record)
      ids.arrive(record.name, created, links)
      archived.add(record, created)
    },
    failed({ record }, error) {
      // A refusal concerns one note and becomes a report line. Any other error stops the run, and
      // `??=` keeps the first one, as later ones may just follow from it.
      if (isRefusal(error)) lost.add(`${record.name}: ${messageOf(error)}`)
      else failure ??= error
    },
    incomplete({ record }, error, file) {
      // Names the file if one is given, otherwise the note itself.
      lost.add(`${file?.vaultPath ?? record.name}: ${messageOf(error)}`)
    },
  })

  async function read(record: ImportFileRecord, place: number): Promise<void> {
    const text = await textOf(place)
    const format = formatOf(record, options.targetContentFormat)
    const head = record.source === 'md' ? readFrontMatter(text) : undefined
    // Runs with the original text unless `write` passes a changed one. The record and the format
    // stay the same, so both ways give the same kind of content.
    function convert(addresses: ReadonlyMap<string, string>, written = text) {
      return convertRecord(record, withAddresses(record, written, addresses, format), format)
    }
    // The title in the front matter is preferred to the record's, but for dates the record comes
    // first. The notebook fields are spread last and replace earlier ones.
    const note: ImportNote = {
      id: ids.take(record.name),
      title: head?.title ?? record.title,
      ...convert(noteAddresses),
      createdAt: record.createdAt ?? head?.createdAt,
      updatedAt: record.updatedAt ?? head?.updatedAt,
      ...nameOf(record),
    }
    const { files, links, missing } = filesShownIn(record, text)
    for (const name of missing) lost.add(leftOut.missing(record.name, name))
    const sent = { record, note, place, links }
    if (files.length === 0) {
      await sender.add(sent)
      return
    }
    // Marked before sending: a file that then fails is reported by `incomplete` and should not be
    // listed as unused as well.
    for (const { vaultPath } of files) shown.add(vaultPath)
    // The content depends on addresses that exist only after the upload, so it is converted at
    // that point. The uploaded addresses come last in the map and win over a note's address for
    // the same path.
    const write = (whole: string, urls: ReadonlyMap<string, string>) =>
      convert(new Map([...noteAddresses, ...urls]), whole)
    await sender.addWithFiles({ sent, files, text, write })
  }

  const pause = createYieldToMain()
  try {
    for (const [place, record] of records.entries()) {
      // The sender reports failures through its callback instead of throwing them here, so the
      // loop has to look before it starts another record.
      if (failure) break
      report('uploading', `${t('importedNotes.importing')} ${record.title}`)
      try {
        await read(record, place)
      } catch (error) {
        // An error thrown for one record costs that record a line in the report, and the loop goes
        // on with the next.
        lost.add(`${record.name}: ${messageOf(error)}`)
      }
      await pause()
    }
    // `end` comes before the check because notes may still be under way after the loop, and their
    // failure must also stop the run before any links are changed.
    await sender.end()
    if (failure) throw failure
    await archived.follow()
    // What is left here are links whose target did not arrive. They are reported like missing
    // files, and the reserved ids are released after that.
    for (const { path, written } of await ids.settleLinks()) lost.add(leftOut.missing(path, written))
    ids.release()
  } catch (error) {
    console.error('[import] failed:', error)
    const reason = messageOf(error)
    report('error', t('importedNotes.stoppedAfter', { reason, count: stored.length }))
    return { success: false, count: stored.length, stored, lost: [...lost] }
  }
  // Left out after a failure: the files of notes that were not reached would wrongly be reported
  // as unused.
  for (const line of restOf(records, shown)) lost.add(line)
  const missing = lost.size > 0 ? t('importedNotes.notComplete', { length: lost.size }) : ''
  // A run without an exception can still fail: if 3 records are selected and all 3 are refused,
  // `count` is 0, the phase is "error" and `lost` holds the reasons.
  const isSuccess = stored.length > 0
  report(isSuccess ? 'done' : 'error', t('importedNotes.succeeded', { count: stored.length }) + missing)
  return { success: isSuccess, count: stored.length, stored, lost: [...lost] }
}

/** Report lines for files that no note refers to, and for rejected ones. */
function restOf(records: readonly ImportFileRecord[], shown: ReadonlySet<string>): string[] {
  // Records that were read together share one `files` object. The set keeps it once, so 50 notes
  // from one folder don't list its unused files 50 times. Records without files add `undefined`,
  // which yields no lines.
  return [...new Set(records.map(({ files }) => files))].flatMap((files) => [
    ...[...(files?.byPath.keys() ?? [])]
      .filter((path) => !shown.has(path) && !files?.notes?.byPath.has(path))
      .map(leftOut.unused),
    ...(files?.refused ?? []).map(({ vaultPath, isOutside }) => leftOut.refused(vaultPath, isOutside)),
  ])
}

/** Updates links by note id, as in older archives and in embedded blocks: imported notes have new ids. */
function archivedLinks() {
  const linking: { id: string; updatedAt?: string; targets: string[]; newIds: ReadonlyMap<string, string> }[] = []
  return {
    add({ linkedAs }: ImportFileRecord, created: CreatedNote) {
      if (!linkedAs) return
      linkedAs.newIds.set(linkedAs.id, created.id)
      const { id, updatedAt, content, contentFormat } = created
      const targets = listLinkTargets(content, contentFormat).map(({ noteId }) => noteId)
      if (targets.length > 0) linking.push({ id, updatedAt, targets, newIds: linkedAs.newIds })
    },
    /** Links to notes outside of the archive keep their ids. */
    async follow() {
      // The ids are looked up here and not in `add`, since a note may link to one that is stored
      // after it. Notes without a link to a known old id are not written again.
      for (const { newIds, targets, ...note } of linking) {
        if (targets.some((id) => newIds.has(id))) await changeStoredText(note, (text) => replaceIds(text, newIds))
      }
    },
  }
}

/** `wanted` only applies to Markdown files; all others become rich text. */
function formatOf(
  { source }: ImportFileRecord,
  wanted: ImportOptions['targetContentFormat'],
): 'markdown' | 'tiptap-json' {
  const isMarkdown = source === '' || source === 'md' || source === 'markdown'
  // An empty source counts as Markdown, too. Plain text does not: "txt" gives "tiptap-json" even
  // if Markdown is wanted.
  return isMarkdown && wanted === 'markdown' ? 'markdown' : 'tiptap-json'
}

type Placed = Pick<ImportNote, 'notebookName' | 'notebookPath'>

function notebookNamer({ perFileNotebook, duplicateStrategy }: ImportOptions): (record: ImportFileRecord) => Placed {
  // Counts per derived name over the whole run, so one namer must serve all records.
  const uses = new Map<string, number>()
  return ({ name, title, notebookName, notebookPath }) => {
    if (!perFileNotebook) return { notebookName, notebookPath }
    const own = deriveNotebookNameFromFile(name) ?? deriveNotebookNameFromFile(title) ?? t(DEFAULT_IMPORT_NOTEBOOK_NAME)
    // With "unique", two files that both yield "Plan" get "Plan" (use 1) and "Plan (2)" (use 2).
    // With "merge" or no strategy, both get "Plan" and so share the name.
    const use = (uses.get(own) ?? 0) + 1
    uses.set(own, use)
    const unique = duplicateStrategy === 'unique' && use > 1 ? `${own} (${use})` : own
    return { notebookName: unique, notebookPath: [unique] }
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
  function report(phase: string, message: string, count = 0): void {
    // A count of 0 is shown as 0 of 1, so the total is never 0. A final count of 5 gives 5 of 5.
    onProgress({ phase, current: count, total: count || 1, message })
  }
  try {
    report('reading', t('importedNotes.checking'))
    const target = { workspaceId, targetNotebookId: notebookId || undefined }
    // Called with the strategy before the answer arrives. A count above 0 selects the "resolving"
    // text, 0 the "running" one.
    const answer = await importPackage(file, target, (strategy, count) => {
      report('uploading', t(`importedNotes.${count > 0 ? 'resolving' : 'running'}.${strategy}`, { count }))
    })
    // No answer means that the import was cancelled. The phase is still "error", so that the
    // progress display ends.
    if (!answer) {
      report('error', t('importedNotes.cancelledNothingWasWritten'))
      return nothing
    }
    const { counts = {}, strategy } = answer
    const notes = countOrZero(counts.notes)
    // A sync also changes existing notes: 3 new and 2 updated ones count as 5. Unchanged notes are
    // left out of the count.
    const count = strategy === 'sync' ? notes + countOrZero(counts.updatedNotes) : notes
    report('done', summaryOf(answer), count)
    return { success: true, count, stored, lost: [] }
  } catch (error) {
    report('error', t('importedNotes.importFailed', { reason: messageOf(error) }))
    return nothing
  }
}

/** Summarizes a package import: new, updated and unchanged notes, and the number of warnings. */
export function summaryOf({ counts = {}, strategy, warnings = [] }: PackageImportPreview): string {
  const notes = countOrZero(counts.notes)
  // Gives an empty string for 0, so the sentence can be appended without a condition.
  function also(text: 'changesKept' | 'notesNumbered' | 'toCheck', value: unknown): string {
    const count = countOrZero(value)
    return count > 0 ? t(`importedNotes.${text}`, { count }) : ''
  }
  if (strategy === 'sync') {
    const updated = countOrZero(counts.updatedNotes)
    const unchanged = countOrZero(counts.unchangedNotes)
    const inStep = t('importedNotes.inStepNewNotes', { notes, updated, unchanged })
    return inStep + also('changesKept', counts.localConflicts)
  }
  const finished = t('importedNotes.finished', { count: notes })
  // Warnings are mentioned for strategies other than "sync" and "merge". A merge tells of reused
  // folders and renamed notes instead.
  if (strategy !== 'merge') return finished + also('toCheck', warnings.length)
  const reused = t('importedNotes.foldersReused', { count: countOrZero(counts.mergedNotebooks) })
  return finished + reused + also('notesNumbered', counts.renamedNotes)
}
