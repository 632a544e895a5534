import type { ImportNote } from '@/api/importBatches'
import type { ContentFormat } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { findCodeRanges } from '@/content/codeRanges'
import { runConversion } from '@/content/runConversion'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { plainTextOf, withoutOwnHead } from '../convert'
import {
  askBeforeLeaving,
  createNoteSender,
  createNoteStore,
  type ImportedLink,
  importedText,
  isRetryableError,
  leftOut,
  type PlacedNote,
  plainDocument,
  prefetchTexts,
  reserveNoteIds,
} from '../importRun'
import { readVaultText, type VaultEntry, type VaultScan } from './scanVault'
import {
  buildAttachmentIndex,
  collectVaultReferences,
  leadsNowhere,
  noteLinksIn,
  rewriteVaultReferences,
} from './vaultLinks'
import { defaultVaultName, sanitizeVaultFolderName } from './vaultPaths'
import '../texts'

export type VaultNoteFormat = Extract<ContentFormat, 'markdown' | 'tiptap-json'>

interface VaultImportOptions {
  rootName: string
  contentFormat: VaultNoteFormat
  onProgress?: OnProgress
  earlier?: VaultImportResult
}

export interface VaultImportResult {
  noteCount: number
  attachmentCount: number
  errors: string[]
  warnings: string[]
  missingReferences: string[]
  ambiguousReferences: string[]
  /** Report lines for files that no note refers to. */
  leftOut: string[]
  /** Vault paths of the stored notes. A retry skips them. */
  stored: string[]
  /** The same, with the notes of earlier attempts, to which links may refer. */
  arrived: string[]
  /** Vault paths of the files that the notes refer to. */
  shown: string[]
}

const maxTitle = 120
const maxText = 20_000

/** Imports the selected notes with the files that they refer to. The result lists errors. */
export function importObsidianVault(scan: VaultScan, options: VaultImportOptions): Promise<VaultImportResult> {
  return askBeforeLeaving(() => run(scan, options))
}

async function run(
  scan: VaultScan,
  { rootName, contentFormat, onProgress, earlier }: VaultImportOptions,
): Promise<VaultImportResult> {
  const result: VaultImportResult = {
    noteCount: 0,
    attachmentCount: 0,
    errors: [],
    warnings: [],
    stored: [],
    arrived: [],
    shown: [],
    missingReferences: [],
    ambiguousReferences: [],
    leftOut: [],
  }
  const { errors } = result
  const root = sanitizeVaultFolderName(rootName || scan.rootFolderName || defaultVaultName)
  const notes = scan.entries.filter(({ kind, selected }) => kind === 'note' && selected)
  if (notes.length === 0) {
    errors.push(t('vaultImport.noMarkdownNotesSelected'))
    return result
  }
  const before = new Set(earlier?.arrived)
  /** Notes that are stored already, or may be stored by a retry. Links to them stay. */
  const awaited = new Set(before)
  const linked = scan.entries.filter(
    ({ kind, selected, vaultPath }) => kind === 'note' && (selected || before.has(vaultPath)),
  )
  const ids = reserveNoteIds(
    [getCurrentWorkspace(), root],
    linked.map(({ vaultPath, size }) => ({ path: vaultPath, size })),
  )
  const noteAddresses = new Map(linked.map(({ vaultPath }) => [vaultPath, ids.addressOf(vaultPath)]))
  const index = buildAttachmentIndex(scan.entries, linked)
  const referenced = new Set(earlier?.shown)
  const missing = new Set(earlier?.missingReferences)
  const ambiguous = new Set(earlier?.ambiguousReferences)
  const store = createNoteStore(notes.length)
  const textOf = prefetchTexts(notes, readVaultText)
  const total = notes.length
  const report = (phase: string, current: number, message: string) => onProgress?.({ phase, current, total, message })

  const sender = createNoteSender<PlacedNote & { entry: VaultEntry; links: ImportedLink[] }>(store, {
    stored({ entry: { vaultPath }, links }, created) {
      result.noteCount += 1
      result.stored.push(vaultPath)
      ids.arrive(vaultPath, created, links)
    },
    failed({ entry: { vaultPath } }, error) {
      errors.push(`${vaultPath}: ${messageOf(error)}`)
      if (isRetryableError(error)) awaited.add(vaultPath)
    },
    incomplete({ entry: { vaultPath } }, error, file) {
      const reason = messageOf(error)
      errors.push(
        file
          ? t('vaultImport.uploadFailed', { vaultPath, vaultPath2: file.vaultPath, reason })
          : `${vaultPath}: ${reason}`,
      )
    },
    uploading({ place }, { fileName }, at, count) {
      report('uploading', place, `${t('vaultImport.uploadingFile')} ${at}/${count}: ${fileName}`)
    },
  })

  async function bring(entry: VaultEntry, place: number): Promise<void> {
    const { vaultPath } = entry
    const text = await textOf(place)
    const notebookPath = [root, ...entry.notebookPath.map(sanitizeVaultFolderName)]

    function convert(addresses: ReadonlyMap<string, string>, written = text) {
      const rewritten = rewriteVaultReferences(written, vaultPath, index, addresses, {
        linksSounds: contentFormat !== 'markdown',
      })
      const { content, text: contentText } = buildVaultNoteContent(rewritten, entry, contentFormat)
      return { content, contentText, contentFormat }
    }

    const note: ImportNote = {
      id: ids.take(vaultPath),
      title: vaultNoteTitle(text, noteName(entry)),
      ...convert(noteAddresses),
      notebookPath,
      notebookName: notebookPath.at(-1),
      updatedAt: entry.lastModified ? new Date(entry.lastModified).toISOString() : undefined,
    }

    const shown = new Map<string, VaultEntry>()
    const references = collectVaultReferences(text, vaultPath, index)
    for (const reference of references) {
      const { rawTarget, resolution } = reference
      const { status, entry: file, candidates = [] } = resolution
      if (file) {
        shown.set(file.vaultPath, file)
        referenced.add(file.vaultPath)
      } else if (status === 'ambiguous') {
        ambiguous.add(`${leftOut.missing(vaultPath, rawTarget)}（${candidates.join('、')}）`)
      } else if (leadsNowhere(reference)) missing.add(leftOut.missing(vaultPath, rawTarget))
    }
    const sent = { entry, note, place, links: noteLinksIn(references) }
    if (shown.size === 0) {
      await sender.add(sent)
      return
    }
    await sender.addWithFiles({
      sent,
      files: [...shown.values()],
      text,
      write(whole, urls) {
        result.attachmentCount += urls.size
        return convert(new Map([...noteAddresses, ...urls]), whole)
      },
    })
  }

  const pause = createYieldToMain()
  for (const [place, entry] of notes.entries()) {
    report('reading', place, `${t('vaultImport.reading')} ${place + 1}/${total}: ${entry.vaultPath}`)
    try {
      await bring(entry, place)
    } catch (error) {
      errors.push(`${entry.vaultPath}: ${messageOf(error)}`)
    }
    await pause()
  }
  await sender.end()
  for (const { path, written } of await ids.settleLinks((path) => awaited.has(path))) {
    missing.add(leftOut.missing(path, written))
  }
  if (errors.length === 0) ids.release()

  result.arrived.push(...before, ...result.stored)
  result.shown.push(...referenced)
  result.missingReferences.push(...missing)
  result.ambiguousReferences.push(...ambiguous)
  const unused = [...index.byPath.keys()].filter((path) => !referenced.has(path))

  function warn(count: number, what: 'unusedFiles' | 'missingFiles' | 'ambiguousFiles'): void {
    if (count > 0) result.warnings.push(t(`vaultImport.${what}`, { count }))
  }

  warn(unused.length, 'unusedFiles')
  warn(missing.size, 'missingFiles')
  warn(ambiguous.size, 'ambiguousFiles')
  result.leftOut.push(
    ...unused.map(leftOut.unused),
    ...(index.refused ?? []).map(({ vaultPath, isOutside }) => leftOut.refused(vaultPath, isOutside)),
  )
  const { noteCount } = result
  if (errors.length > 0) {
    report('error', total, t('vaultImport.finishedImportedErrors', { noteCount, length: errors.length }))
  } else report('done', total, importedText(result))
  return result
}

const noteName = ({ fileName }: VaultEntry) => fileName.replace(/\.(?:md|markdown)$/i, '')

/** The title in the front matter, the first `#` heading, or `fallback`. */
export function vaultNoteTitle(text: string, fallback: string): string {
  const stated = /^title:[ \t]*(.*)$/im.exec(frontMatterOf(text).settings)?.[1]?.trim()
  const title = (stated || headingIn(text) || fallback)
    .trim()
    .replace(/^["']|["']$/g, '')
    .slice(0, maxTitle)
  return title || t('vaultImport.untitledNote')
}

/** The front matter at the very top. Text between two horizontal rules isn't front matter. */
function frontMatterOf(text: string): { settings: string; body: string } {
  const [block = '', settings = ''] = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/.exec(text) ?? []
  const isSettings = /^\s*(?:$|[{#]|[^\s:][^:\n]*(?::(?:\s|$)|：))/.test(settings)
  return isSettings ? { settings, body: text.slice(block.length) } : { settings: '', body: text }
}

/** Ignores lines within code, which may begin with `#`, too. */
function headingIn(text: string): string | undefined {
  const code = findCodeRanges(text)
  for (const heading of text.matchAll(/^[ \t]*#[ \t]+(\S.*)$/gm)) {
    if (!code.some(({ from, to }) => from <= heading.index && heading.index < to)) return heading[1]?.trim()
  }
  return undefined
}

/** The note's content in `format`, with its plain text. */
function buildVaultNoteContent(
  markdown: string,
  { vaultPath }: Pick<VaultEntry, 'vaultPath'>,
  format: VaultNoteFormat,
): { content: string; text: string } {
  const whole = withoutOwnHead(markdown)
  const text = plainTextOf(whole).slice(0, maxText)
  if (format === 'markdown') return { content: whole, text }
  try {
    return { content: runConversion({ text: whole, from: 'markdown', to: 'tiptap-json' }).content, text }
  } catch (error) {
    console.warn(`[import] ${vaultPath} is kept as plain text:`, error)
    return { content: plainDocument(whole), text }
  }
}
