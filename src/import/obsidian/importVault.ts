/*
 * Imports the selected notes of a scanned vault, with the files they refer to. Ids for all
 * linkable notes are reserved first, since a note can link to one that is stored later, and its
 * URL has to be known by then. Each note is then read, gets its references rewritten and goes to a
 * sender, whose callbacks record what was stored and what failed. Once the sender has ended, the
 * remaining links are completed, ids are released and the report is put together. The result also
 * serves as `previous` for a retry.
 */
import type { ImportNote } from '@/api/importBatches'
import type { ContentFormat } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { findCodeRanges } from '@/content/codeRanges'
import { runConversion } from '@/content/runConversion'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { markdownToSearchText, removeOwnFrontMatter } from '../convert'
import {
  confirmBeforeUnload,
  createNoteSender,
  createNoteStore,
  type ImportedLink,
  importSummary,
  isRetryableError,
  missingFileLines,
  type PositionedNote,
  plainDocument,
  prefetchTexts,
  reserveNoteIds,
} from '../importRun'
import { readVaultText, type VaultEntry, type VaultScan } from './scanVault'
import {
  buildAttachmentIndex,
  collectVaultReferences,
  isMissing,
  listNoteLinks,
  rewriteVaultReferences,
} from './vaultLinks'
import { defaultVaultName, sanitizeVaultFolderName } from './vaultPaths'
import '../texts'

export type VaultNoteFormat = Extract<ContentFormat, 'markdown' | 'tiptap-json'>

interface VaultImportOptions {
  rootName: string
  contentFormat: VaultNoteFormat
  onProgress?: OnProgress
  /**
   * The result of an earlier attempt. Its stored notes stay linkable, and its lists of referenced,
   * missing and ambiguous files are carried on, while counts and errors start anew.
   */
  previous?: VaultImportResult
}

export interface VaultImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  warnings: string[]
  missingReferences: string[]
  ambiguousReferences: string[]
  /** Report lines for files that no note refers to. */
  omittedFiles: string[]
  /** Vault paths of the stored notes. A retry skips them. */
  storedPaths: string[]
  /** The same, with the notes of earlier attempts, to which links may refer. */
  allStoredPaths: string[]
  /** Vault paths of the files that the notes refer to. */
  referencedPaths: string[]
}

const maxTitleLength = 120
/**
 * Limits only the text for the search. The content itself isn't cut.
 */
const maxPlainTextLength = 20_000

/** Imports the selected notes with the files that they refer to. The result lists errors. */
export function importObsidianVault(scan: VaultScan, options: VaultImportOptions): Promise<VaultImportResult> {
  return confirmBeforeUnload(() => runVaultImport(scan, options))
}

async function runVaultImport(
  scan: VaultScan,
  { rootName, contentFormat, onProgress, previous }: VaultImportOptions,
): Promise<VaultImportResult> {
  const result: VaultImportResult = {
    noteCount: 0,
    attachmentCount: 0,
    errors: [],
    warnings: [],
    storedPaths: [],
    allStoredPaths: [],
    referencedPaths: [],
    missingReferences: [],
    ambiguousReferences: [],
    omittedFiles: [],
  }
  // The same array as in the result, so lines that the callbacks add later end up there, too.
  const { errors } = result
  const root = sanitizeVaultFolderName(rootName || scan.rootFolderName || defaultVaultName)
  const notes = scan.entries.filter(({ kind, selected }) => kind === 'note' && selected)
  if (notes.length === 0) {
    errors.push(t('vaultImport.noMarkdownNotesSelected'))
    return result
  }
  // A set made from undefined is empty, so a first attempt needs no case of its own.
  const previousPaths = new Set(previous?.allStoredPaths)
  /** Notes that are stored already, or may be stored by a retry. Links to them stay. */
  const expectedPaths = new Set(previousPaths)
  /** Notes that are stored without some of their files. A retry may complete them. */
  const incompletePaths = new Set<string>()
  // Includes notes that earlier attempts have stored, even if they aren't selected now, so links
  // to them still get a URL.
  const linkableNotes = scan.entries.filter(
    ({ kind, selected, vaultPath }) => kind === 'note' && (selected || previousPaths.has(vaultPath)),
  )
  const ids = await reserveNoteIds(
    { workspaceId: getCurrentWorkspace(), folder: root, format: contentFormat },
    linkableNotes.map(({ vaultPath, size, lastModified }) => ({ path: vaultPath, size, lastModified })),
  )
  const noteUrls = new Map(linkableNotes.map(({ vaultPath }) => [vaultPath, ids.urlOf(vaultPath)]))
  const index = buildAttachmentIndex(scan.entries, linkableNotes)
  const referenced = new Set(previous?.referencedPaths)
  const missing = new Set(previous?.missingReferences)
  const ambiguous = new Set(previous?.ambiguousReferences)
  const store = createNoteStore(notes.length)
  const textOf = prefetchTexts(notes, readVaultText)
  const total = notes.length
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  const sender = createNoteSender<PositionedNote & { entry: VaultEntry; links: ImportedLink[] }>(store, {
    onStored({ entry: { vaultPath }, links }, created) {
      result.noteCount += 1
      result.storedPaths.push(vaultPath)
      ids.addStored(vaultPath, created, links)
    },
    onFailed({ entry: { vaultPath } }, error) {
      errors.push(`${vaultPath}: ${messageOf(error)}`)
      // Only a note that a retry may still store is expected. `completeLinks` is asked with this
      // set below, and the links that it returns are reported as missing.
      if (isRetryableError(error)) expectedPaths.add(vaultPath)
    },
    onIncomplete({ entry: { vaultPath } }, error, file) {
      incompletePaths.add(vaultPath)
      const reason = messageOf(error)
      // With `file` the problem was an upload, so the line names both the note and the file.
      errors.push(
        file
          ? t('vaultImport.uploadFailed', { vaultPath, vaultPath2: file.vaultPath, reason })
          : `${vaultPath}: ${reason}`,
      )
    },
    onUploading({ place: position }, { fileName }, fileNumber, count) {
      report('uploading', position, `${t('vaultImport.uploadingFile')} ${fileNumber}/${count}: ${fileName}`)
    },
  })

  async function importNote(entry: VaultEntry, position: number): Promise<void> {
    const { vaultPath } = entry
    const text = await textOf(position)
    // For the root `Vault`, a note in the folders `Work` and `Plans` gets the path `Vault`,
    // `Work`, `Plans`, and the last part names its notebook. A note at the top of the vault goes
    // into the root itself.
    const notebookPath = [root, ...entry.notebookPath.map(sanitizeVaultFolderName)]

    // Runs first with the URLs of notes alone, and again when those of uploaded files are known.
    // Both runs start from the original `text`, in which the references are still written as in
    // the vault.
    function convert(urls: ReadonlyMap<string, string>) {
      const rewrittenText = rewriteVaultReferences(text, vaultPath, index, urls, {
        linksSounds: contentFormat !== 'markdown',
      })
      const { content, text: contentText } = buildVaultNoteContent(rewrittenText, entry, contentFormat)
      return { content, contentText, contentFormat }
    }

    // The title is taken from the original text, before the conversion can remove any front
    // matter.
    const note: ImportNote = {
      id: ids.takeId(vaultPath),
      title: vaultNoteTitle(text, noteName(entry)),
      ...convert(noteUrls),
      notebookPath,
      notebookName: notebookPath.at(-1),
      updatedAt: entry.lastModified ? new Date(entry.lastModified).toISOString() : undefined,
    }

    // Keyed by path, so a file that a note embeds three times is handed over once.
    const referencedFiles = new Map<string, VaultEntry>()
    const references = collectVaultReferences(text, vaultPath, index)
    for (const reference of references) {
      const { rawTarget, resolution } = reference
      const { status, entry: file, candidates = [] } = resolution
      if (file) {
        referencedFiles.set(file.vaultPath, file)
        referenced.add(file.vaultPath)
      } else if (status === 'ambiguous') {
        // With several candidates none is picked. The report names them all, so the user can make
        // the reference unique.
        ambiguous.add(`${missingFileLines.missing(vaultPath, rawTarget)}（${candidates.join('、')}）`)
      } else if (isMissing(reference)) missing.add(missingFileLines.missing(vaultPath, rawTarget))
    }
    // The entry and the links travel with the note, because the callbacks need them to record its
    // path and links once it is stored.
    const sent = { entry, note, place: position, links: listNoteLinks(references) }
    if (referencedFiles.size === 0) {
      await sender.add(sent)
      return
    }
    await sender.addWithFiles({
      sent,
      files: [...referencedFiles.values()],
      convertText(urls) {
        // Counts the URLs and not the references, so a file without a URL isn't reported as
        // imported.
        result.attachmentCount += urls.size
        return convert(new Map([...noteUrls, ...urls]))
      },
    })
  }

  const pause = createYieldToMain()
  for (const [position, entry] of notes.entries()) {
    report('reading', position, `${t('vaultImport.reading')} ${position + 1}/${total}: ${entry.vaultPath}`)
    // An error is listed under the path of its note, and the loop goes on with the next one.
    try {
      await importNote(entry, position)
    } catch (error) {
      errors.push(`${entry.vaultPath}: ${messageOf(error)}`)
    }
    await pause()
  }
  // Has to come before the steps below, which read the paths that the callbacks collect. A note
  // still on its way would be missing from them.
  await sender.end()
  for (const { path, originalTarget } of await ids.completeLinks((path) => expectedPaths.has(path))) {
    missing.add(missingFileLines.missing(path, originalTarget))
  }
  // After errors, only notes stored with all their files are named here. Failed and incomplete
  // ones are left out, since a retry may need their ids.
  await ids.releaseIds(errors.length > 0 ? result.storedPaths.filter((path) => !incompletePaths.has(path)) : undefined)

  // Earlier paths are carried along. If one attempt stored A and its retry B, this list has both,
  // while `storedPaths` of the retry has only B.
  result.allStoredPaths.push(...previousPaths, ...result.storedPaths)
  result.referencedPaths.push(...referenced)
  result.missingReferences.push(...missing)
  result.ambiguousReferences.push(...ambiguous)
  // Files that earlier attempts referred to count as used, since `referenced` started out with
  // them.
  const unused = [...index.byPath.keys()].filter((path) => !referenced.has(path))

  function warn(count: number, key: 'unusedFiles' | 'missingFiles' | 'ambiguousFiles'): void {
    if (count > 0) result.warnings.push(t(`vaultImport.${key}`, { count }))
  }

  warn(unused.length, 'unusedFiles')
  warn(missing.size, 'missingFiles')
  warn(ambiguous.size, 'ambiguousFiles')
  result.omittedFiles.push(
    ...unused.map(missingFileLines.unused),
    ...(index.rejectedFiles ?? []).map(({ vaultPath, isOutside }) => missingFileLines.rejected(vaultPath, isOutside)),
  )
  const { noteCount } = result
  // Only errors lead to the phase `error`. An import with nothing but warnings ends as `done`.
  if (errors.length > 0) {
    report('error', total, t('vaultImport.finishedImportedErrors', { noteCount, length: errors.length }))
  } else report('done', total, importSummary(result))
  return result
}

/**
 * Removes just the last extension, in any case: `v1.2.MD` becomes `v1.2`.
 */
const noteName = ({ fileName }: VaultEntry) => fileName.replace(/\.(?:md|markdown)$/i, '')

/** The title in the front matter, the first `#` heading, or `fallback`. */
export function vaultNoteTitle(text: string, fallback: string): string {
  // An empty `title:` yields an empty string, so the heading is tried next. The same key in the
  // body has no effect, as only the front matter is searched.
  const declaredTitle = /^title:[ \t]*(.*)$/im.exec(frontMatterOf(text).yaml)?.[1]?.trim()
  const title = (declaredTitle || headingIn(text) || fallback)
    .trim()
    .replace(/^["']|["']$/g, '')
    .slice(0, maxTitleLength)
  // A declared title of two quotes counts as present above, but nothing is left of it once they
  // are removed.
  return title || t('vaultImport.untitledNote')
}

/** The front matter at the very top. Text between two horizontal rules isn't front matter. */
function frontMatterOf(text: string): { yaml: string; body: string } {
  // The inner group is optional, so two `---` lines in direct succession match as well. Without a
  // match both parts are empty, and the body is the whole text.
  const [block = '', yaml = ''] = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/.exec(text) ?? []
  // The block has to be empty or begin with a comment, a brace or a key: `title: Sea` passes,
  // while `Some words` between two rules stays in the body. A full-width colon is accepted after a
  // key, too.
  const isFrontMatter = /^\s*(?:$|[{#]|[^\s:][^:\n]*(?::(?:\s|$)|：))/.test(yaml)
  return isFrontMatter ? { yaml, body: text.slice(block.length) } : { yaml: '', body: text }
}

/** Ignores lines within code, which may begin with `#`, too. */
function headingIn(text: string): string | undefined {
  const code = findCodeRanges(text)
  // Needs a single `#` and a space after it, so neither `## Plan` nor the tag `#plan` becomes the
  // title.
  for (const heading of text.matchAll(/^[ \t]*#[ \t]+(\S.*)$/gm)) {
    if (!code.some(({ from, to }) => from <= heading.index && heading.index < to)) return heading[1]?.trim()
  }
  return undefined
}

function buildVaultNoteContent(
  markdown: string,
  { vaultPath }: Pick<VaultEntry, 'vaultPath'>,
  format: VaultNoteFormat,
): { content: string; text: string } {
  const body = removeOwnFrontMatter(markdown)
  const text = markdownToSearchText(body).slice(0, maxPlainTextLength)
  if (format === 'markdown') return { content: body, text }
  // If the conversion throws, the Markdown source is wrapped in a plain document, so the note is
  // still imported with its words, and the console tells which one it was.
  try {
    return { content: runConversion({ text: body, from: 'markdown', to: 'tiptap-json' }).content, text }
  } catch (error) {
    console.warn(`[import] ${vaultPath} is kept as plain text:`, error)
    return { content: plainDocument(body), text }
  }
}
