/*
 * Imports an uploaded SiYuan archive as notes. Documents are rendered twice by the same function:
 * the first pass throws its HTML away and only collects block references and file paths, the
 * second writes the final text. Between the passes, note ids, links, block anchors and attachments
 * are settled, because a document may refer to one that comes later. Parsed trees are read again
 * when needed instead of being kept, and finished texts go through a spool. One report object
 * travels through all steps and becomes the warnings of the answer.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { ContentFormat } from '@/api/records'
import type { SiyuanImportAnswer } from '@/api/routes/transfer'
import type { ConvertedText } from '@/content/conversionJobs'
import { fitsNote } from '@/content/noteLimits'
import { isDataImageIcon, isShortIcon } from '@/lib/noteIcon'
import type { OnProgress } from '@/lib/transferProgress'
import { resolveMimeType } from '../../files/attachments'
import type { IncomingFile } from '../../files/fileStore'
import { type Archive, ArchiveError, openZip } from '../../files/zip'
import { type HttpError, invalid, type Localize, type LocalizedText } from '../../httpError'
import { serverTimestamp } from '../../notes/time'
import { instantOf } from '../../requests/clientTime'
import { shortName } from '../../requests/input'
import { convertText } from '../../scheduling/contentWorker'
import { createFairSemaphore } from '../../scheduling/fairQueue'
import type { Resource, SignedInUser } from '../../types'
import { importFiles } from '../importFiles'
import { type ImportContext, type ImportedNote, storeImportedNotes } from '../notes'
import { textTooLong } from '../textLimit'
import { createTextSpool } from '../textSpool'
import { maxDocumentSize, readJson, readLayout, type SiyuanArchive, type SiyuanFile, sortDocuments } from './archive'
import { findLinkTargets } from './blocks'
import { databaseToHtml } from './database'
import { type DocumentContext, documentToHtml, extractText, type StoredFile, toParagraphs } from './document'
import { childrenOf, numberIn, propertyOf, type SiyuanNode, textIn, typeOf } from './nodes'

export interface SiyuanImportOptions {
  user: SignedInUser
  space: Resource
  targetNotebookId?: string
  contentFormat: Extract<ContentFormat, 'markdown' | 'tiptap-json'>
  /** Time zone of the client, since times in the archive have none. */
  zone: string
  localize: Localize
}

/**
 * A document with a higher `Spec` is still imported; the number only decides whether the report
 * mentions a newer version.
 */
const newestFormatVersion = 2
/**
 * In bytes, so 262,144. Larger image files give no icon, and the note is imported without one.
 */
const maxIconSize = 2 ** 18
const maxListedNames = 100
const maxDocuments = 50_000
/** References that are remembered. Only crafted archives have more. */
const maxReferences = 500_000
/** Characters of ids and paths. */
const maxNameLength = 1000
/**
 * The cut comes before the list is split, so the last tag of an overlong list may be shortened.
 */
const maxTagsLength = 10_000
/** Characters of all tables in a document, which may show the same database many times. */
const maxTablesLength = 8 * 2 ** 20
/** Two imports at once, since their lists are in memory. */
const withSlot = createFairSemaphore(2)

/** Imports an uploaded archive, and deletes it. Documents become notes in the same hierarchy, with their files. */
export function importSiyuanArchive(
  context: ImportContext,
  incoming: IncomingFile,
  options: SiyuanImportOptions,
  onProgress: OnProgress,
): Promise<SiyuanImportAnswer> {
  // The slot is held until the upload is deleted, so opening, importing and cleaning up all count
  // towards the limit.
  return withSlot(options.user.id, () => importUploadedFile(context, incoming, options, onProgress))
}

async function importUploadedFile(
  context: ImportContext,
  incoming: IncomingFile,
  options: SiyuanImportOptions,
  onProgress: OnProgress,
): Promise<SiyuanImportAnswer> {
  const { files } = context.services
  // The outer `try` includes opening the archive, so an upload that is no zip file is deleted too.
  // The inner one exists only once there is an open archive to close.
  try {
    // Only an `ArchiveError` becomes a message about a damaged archive. Other errors, such as a
    // failing disk, keep their own meaning.
    const archive = await openZip(join(files.folder, incoming.relativePath)).catch((error: unknown) => {
      throw error instanceof ArchiveError ? unreadable() : error
    })
    try {
      return await importArchive(context, archive, options, onProgress)
    } finally {
      archive.close()
    }
  } finally {
    // Runs after the archive was closed, since some systems refuse to delete an open file. With
    // `force`, a file that is already gone is no error.
    await rm(join(files.folder, incoming.relativePath), { force: true })
  }
}

/**
 * What is remembered of a document between the passes. The parsed tree is left out on purpose, as
 * thousands of them would have to fit in memory. `updated` is still the raw text and is parsed
 * only when the note is built.
 */
interface Document extends SiyuanFile {
  noteId: string
  title: string
  icon: string
  tags: string[]
  updated: string
}

async function importArchive(
  context: ImportContext,
  archive: Archive,
  options: SiyuanImportOptions,
  onProgress: OnProgress,
): Promise<SiyuanImportAnswer> {
  const { localize, zone } = options
  const layout = await readLayout(archive)
  if (layout.documents.length > maxDocuments) throw tooMany()
  const report = createReport(localize)
  // Reported once per notebook here, so the loop below can skip its documents silently.
  for (const { name } of layout.notebooks.filter(({ isEncrypted }) => isEncrypted)) report.encrypted.add(name)
  // First pass: collects titles, references to blocks, and files.
  const unsortedDocuments: Document[] = []
  const referencedIds = new Set<string>()
  const usedFilePaths = new Set<string>()
  for (const [index, file] of layout.documents.entries()) {
    onProgress({ phase: 'look', current: index, total: layout.documents.length, message: '' })
    if (file.notebook?.isEncrypted) continue
    // Compares the size given by the archive entry, so an oversized document is never parsed. Its
    // title is unknown at this point, which is why the report gets the id.
    if ((archive.entries.get(file.path)?.size ?? 0) > maxDocumentSize) {
      report.tooLarge.add(file.id)
      continue
    }
    const root = await readJson(archive, file.path)
    if (!root) {
      report.damaged.add(file.id)
      continue
    }
    if ((numberIn(root, 'Spec') ?? 0) > newestFormatVersion) report.isNewer = true
    const document = { ...file, ...readMetadata(root, file) }
    unsortedDocuments.push(document)
    // Rendered only for the calls it makes to these functions. Using the real renderer means that
    // exactly the files and links the second pass will ask for are found. If rendering fails
    // halfway, what was collected until then stays.
    await renderDocument(root, archive, layout, document, zone, {
      findFile(path) {
        const found = layout.find(path, file.path)
        // Stores the resolved path, not the one written in the document, so different spellings of
        // one file are imported once.
        if (found && !found.endsWith('.sya')) usedFilePaths.add(found)
        else remember(report.missing, path)
        return undefined
      },
      findLink(id) {
        remember(referencedIds, id)
        return undefined
      },
      findAnchor: () => undefined,
      // Does nothing, or the second pass would count each simplified node again.
      reportSimplified: () => {},
    })
  }
  if (unsortedDocuments.length === 0) {
    // With nothing to import, encryption is named before size. An archive whose documents are all
    // damaged ends with the last error.
    throw report.encrypted.size > 0 ? encrypted() : report.tooLarge.size > 0 ? textTooLong() : noDocuments()
  }
  const documents = sortDocuments(unsortedDocuments, layout.notebooks)
  const noteIds = new Map(documents.map(({ id, noteId }) => [id, noteId]))
  // References to a whole document need no anchor. Ids that are missing from this map are looked
  // up as blocks below.
  const links = new Map([...noteIds].map(([id, noteId]) => [id, `note:${noteId}`]))
  const anchors = new Map<string, string>()
  const blockIds = new Set([...referencedIds].filter((id) => !links.has(id)))
  // Reads all documents once more, but only if some reference is not a document id.
  for (const { path, noteId } of blockIds.size > 0 ? documents : []) {
    const root = await readJson(archive, path)
    for (const [id, target] of root ? findLinkTargets(root, blockIds) : []) {
      // Blocks are keyed by their target, so ids that lead to the same one share an anchor. If A
      // and B both give target T, T gets one `blk_` id and both links end in it. Without a target,
      // the link opens the note itself.
      if (target && !anchors.has(target)) anchors.set(target, `blk_${randomUUID()}`)
      links.set(id, target ? `note:${noteId}#blk:${anchors.get(target)}` : `note:${noteId}`)
    }
  }
  // Counts different ids, not places: ten links to one unknown block add 1.
  report.lostLinks = [...referencedIds].filter((id) => !links.has(id)).length
  // Has to precede the second pass, which writes the addresses of the stored files into the HTML.
  const importedFiles = await importUsedFiles(context, archive, usedFilePaths, report, onProgress)
  const texts = createTextSpool(context.services.settings.dataFolder)
  try {
    const notes: ImportedNote[] = []
    const convertIcon = createIconConverter(archive, layout)
    for (const [index, document] of documents.entries()) {
      onProgress({ phase: 'read', current: index, total: documents.length, message: document.title })
      // A tree that cannot be read this time becomes an empty object, so the note keeps its title
      // and its place in the hierarchy.
      const root = (await readJson(archive, document.path)) ?? {}
      const html = await renderDocument(root, archive, layout, document, zone, {
        // Resolves the path exactly as the first pass did; the map is keyed by that result.
        findFile: (path) => importedFiles.filesByPath.get(layout.find(path, document.path) ?? ''),
        findLink: (id) => links.get(id),
        findAnchor: (id) => anchors.get(id),
        reportSimplified: report.countSimplified,
      })
      const text = await convert(html ?? '', root, options.contentFormat, () => report.plain.add(document.title))
      // Checked after conversion, because the converted text may be longer or shorter than its
      // source.
      if (!fitsNote(text.content)) {
        report.tooLarge.add(document.title)
        continue
      }
      // The creation time is taken from the document id, which begins with one. An unreadable
      // `updated` falls back to it.
      notes.push({
        text: await texts.add(text),
        id: document.noteId,
        parentNoteId: noteIds.get(document.parent ?? ''),
        title: document.title,
        icon: await convertIcon(document.icon, document.path),
        tags: document.tags,
        createdAt: timeOf(document.id, zone),
        updatedAt: timeOf(document.updated, zone) ?? timeOf(document.id, zone),
        folders: document.notebook ? [document.notebook.name || localize({ en: 'Notebook', zh: '笔记本' })] : [],
        folderIcon: await convertIcon(document.notebook?.icon ?? '', document.path),
      })
    }
    onProgress({ phase: 'store', current: 0, total: notes.length, message: '' })
    // `notes` and `stored` are taken out by name so that the rest can be spread into the answer
    // without them.
    const {
      notes: _,
      stored: __,
      ...importResult
    } = await storeImportedNotes(context, options.user, options.space, notes, {
      notebookId: options.targetNotebookId,
      folder: layout.name.trim() || localize({ en: 'SiYuan', zh: '思源笔记' }),
      files: importedFiles.files,
    })
    for (const name of archive.entries.keys()) {
      // Matches files below an `assets` folder at any depth. "data/assets/a.png" counts, the
      // folder entry "data/assets/" does not.
      const isAsset = /(?:^|\/)assets\/.*[^/]$/.test(name) && !name.endsWith('.sya')
      if (isAsset && !usedFilePaths.has(name)) report.unused.add(plainName(name))
    }
    return {
      ...importResult,
      warnings: report.warnings(),
      stats: { documents: notes.length, files: importedFiles.files.length, unsupportedNodes: report.counts() },
    }
  } catch (error) {
    // The attachments were stored before any note, so a failure from here on would leave them
    // behind without a note.
    await importedFiles.discard()
    throw error
  } finally {
    await texts.close()
  }
}

/** Copies a substring, which would otherwise keep the whole text in memory. */
const copied = (text: string) => Buffer.from(text).toString()

/**
 * Beyond the limits a name is dropped without an error. A dropped reference is then neither linked
 * nor counted as lost.
 */
function remember(names: Set<string>, name: string): void {
  if (names.size < maxReferences && name.length <= maxNameLength) names.add(copied(name))
}

function readMetadata(root: SiyuanNode, { id }: SiyuanFile) {
  return {
    noteId: randomUUID(),
    title: copied(shortName(propertyOf(root, 'title').trim())) || id,
    icon: copied(propertyOf(root, 'icon').trim().slice(0, maxNameLength)),
    tags: copied(propertyOf(root, 'tags').slice(0, maxTagsLength))
      .split(/[,，]/)
      .map((name) => name.trim())
      .filter(Boolean),
    updated: copied(propertyOf(root, 'updated').slice(0, 14)),
  }
}

/** Converts a document to HTML. undefined: this failed, and only its plain text can be imported. */
async function renderDocument(
  root: SiyuanNode,
  archive: Archive,
  layout: SiyuanArchive,
  { notebook }: SiyuanFile,
  zone: string,
  documentContext: Omit<DocumentContext, 'renderDatabase'>,
): Promise<string | undefined> {
  // Anything thrown while databases are read or the document is rendered ends in `undefined`, so
  // one bad document does not stop the import.
  try {
    const databases = new Map<string, SiyuanNode>()
    let remaining = maxTablesLength
    // Databases are loaded beforehand because `renderDatabase` returns its table directly and
    // cannot wait for a file. One that is missing or unreadable is left out and shows as nothing.
    for (const id of databaseIdsIn(root)) {
      const path = layout.findStored(`av/${id}.json`, notebook)
      const database = path && (await readJson(archive, path))
      if (database) databases.set(id, database)
    }
    return documentToHtml(root, {
      ...documentContext,
      renderDatabase(id) {
        const database = databases.get(id)
        // The budget is checked before a table is written, not after. With 10 characters left, a
        // table of 500 is still written whole, `remaining` becomes -490, and later tables are
        // empty.
        const table = database && remaining > 0 ? databaseToHtml(database, documentContext, zone) : ''
        remaining -= table.length
        return table
      },
    })
  } catch (error) {
    console.warn('A SiYuan document could not be written in full:', error)
    return undefined
  }
}

/**
 * The set is shared by the whole recursion, so a database shown several times in a document is
 * loaded once.
 */
function databaseIdsIn(node: SiyuanNode, found = new Set<string>()): Set<string> {
  if (typeOf(node) === 'NodeAttributeView') found.add(textIn(node, 'AttributeViewID'))
  for (const child of childrenOf(node)) databaseIdsIn(child, found)
  return found
}

/** Falls back to plain text if the conversion fails. */
async function convert(
  html: string,
  root: SiyuanNode,
  to: SiyuanImportOptions['contentFormat'],
  onPlainText: () => void,
): Promise<ConvertedText> {
  try {
    // Empty HTML is fine only for a document without text, which becomes an empty paragraph. If
    // there is text, rendering must have failed, and the plain text below is used.
    if (html || !extractText(root).trim()) return await convertText({ text: html || '<p></p>', from: 'html', to })
  } catch (error) {
    console.warn('A SiYuan document could not be converted:', error)
  }
  // Called before the second attempt, so the report names the document whichever fallback is
  // stored.
  onPlainText()
  const plain = extractText(root)
  try {
    return await convertText({ text: toParagraphs(plain), from: 'html', to })
  } catch {
    // Too long for any conversion: stored unchanged, as Markdown.
    return { content: plain, contentText: plain, contentFormat: 'markdown' as const }
  }
}

async function importUsedFiles(
  context: ImportContext,
  archive: Archive,
  paths: ReadonlySet<string>,
  report: ReturnType<typeof createReport>,
  onProgress: OnProgress,
) {
  const { files, urls, failed, discard } = await importFiles(
    context,
    paths,
    async (path) => {
      const filename = plainName(path)
      const entry = archive.entries.get(path)
      if (!entry) throw new ArchiveError(`missing: ${path}`)
      return { bytes: await entry.open(), filename, mimeType: resolveMimeType('', filename) }
    },
    (current, total, path) => onProgress({ phase: 'files', current, total, message: plainName(path) }),
  )
  for (const path of failed) report.missing.add(path)
  // Joins two results of `importFiles`: `urls` leads from path to address, `files` has the
  // details. The address built here must have the same form as those in `urls`, or no file is
  // found and documents lose their attachments.
  const filesByUrl = new Map(files.map((file) => [`/api/attachments/${file.id}`, file]))
  const filesByPath = new Map<string, StoredFile>()
  for (const [path, address] of urls) {
    const file = filesByUrl.get(address)
    if (file) filesByPath.set(path, { ...file, name: file.filename, address })
  }
  return { filesByPath, files, discard }
}

/** File name without the id that SiYuan adds. */
function plainName(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const ending = extname(name)
  return name.slice(0, name.length - ending.length).replace(/-\d{14}-[a-z0-9]{7}$/, '') + ending
}

/** Server timestamp of a local time such as "20250102030405". Ids begin with one as well. */
function timeOf(text: string, zone: string): string | undefined {
  // The pattern is open at the end, so "20250102030405-abc1234" gives 2025-01-02T03:04 and second
  // 05. Twelve digits are enough; the second is then 00.
  const [, year, month, day, hour, minute, second = '00'] = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)?/.exec(text) ?? []
  const local = `${year}-${month}-${day}T${hour}:${minute}`
  // `Date.parse` rejects values such as month 13. Seconds are not part of `local`, so they need
  // their own check and are added after the zone was applied.
  if (!year || Number.isNaN(Date.parse(`${local}Z`)) || Number(second) > 59) return undefined
  return serverTimestamp(new Date(instantOf(local, zone) + Number(second) * 1000))
}

/** Returns a function that converts icons: code points to an emoji, or a file in `emojis/` to a data URL. */
function createIconConverter(archive: Archive, layout: SiyuanArchive) {
  const cachedIcons = new Map<string, string | undefined>()
  return async (icon: string, document: string): Promise<string | undefined> => {
    if (/^[\da-f]{1,6}(?:-[\da-f]{1,6})*$/i.test(icon)) {
      const codes = icon.split('-').map((code) => Number.parseInt(code, 16))
      // Six hex digits can exceed the last code point, for which `String.fromCodePoint` throws.
      // Joined emoji work as well: "1f468-200d-1f4bb" becomes a single symbol.
      const emoji = codes.every((code) => code > 0 && code <= 0x10ffff) ? String.fromCodePoint(...codes) : ''
      return isShortIcon(emoji) ? emoji : undefined
    }
    if (!icon || icon.startsWith('api/')) return undefined
    // Asks with `has`, since `undefined` is a cached result too: an icon that failed once is not
    // read again for each document.
    if (!cachedIcons.has(icon)) {
      const entry = archive.entries.get(layout.find(`emojis/${icon}`, document) ?? '')
      // The size is checked before reading, and a read error costs only the icon, not the import.
      const bytes = entry && entry.size <= maxIconSize ? await entry.bytes().catch(() => undefined) : undefined
      const address = bytes && `data:${resolveMimeType('', icon)};base64,${bytes.toString('base64')}`
      cachedIcons.set(icon, address && isDataImageIcon(address) ? address : undefined)
    }
    return cachedIcons.get(icon)
  }
}

/**
 * Collects problems during the import. Names are in sets, so repeated ones are listed and counted
 * once.
 */
function createReport(localize: Localize) {
  const counts = new Map<string, number>()
  function list(names: ReadonlySet<string>): string {
    const first = [...names].slice(0, maxListedNames).join(localize({ en: ', ', zh: '、' }))
    // With 101 names, the first 100 are listed, followed by an ellipsis; the number in the message
    // remains 101.
    return names.size > maxListedNames ? `${first} …` : first
  }
  return {
    encrypted: new Set<string>(),
    damaged: new Set<string>(),
    tooLarge: new Set<string>(),
    plain: new Set<string>(),
    missing: new Set<string>(),
    lostLinks: 0,
    unused: new Set<string>(),
    isNewer: false,
    // Uses the closure instead of `this`, because it is handed to the renderer as a bare function.
    countSimplified(type: string) {
      counts.set(type, (counts.get(type) ?? 0) + 1)
    },
    counts: () => Object.fromEntries(counts),
    warnings(): string[] {
      // Reads the fields through `this`, so it must be called on the report itself, and only after
      // the last step has added its names.
      const { encrypted, damaged, tooLarge, plain, missing, lostLinks, unused, isNewer } = this
      const messages: (LocalizedText | false)[] = [
        encrypted.size > 0 && {
          en: `Encrypted notebooks could not be read: ${list(encrypted)}`,
          zh: `已加密的笔记本无法读取：${list(encrypted)}`,
        },
        damaged.size > 0 && {
          en: `Damaged documents were left out (${damaged.size}): ${list(damaged)}`,
          zh: `${damaged.size} 篇文档已损坏，未导入：${list(damaged)}`,
        },
        tooLarge.size > 0 && {
          en: `Documents that are too long for a note were left out (${tooLarge.size}): ${list(tooLarge)}`,
          zh: `${tooLarge.size} 篇文档过长，未导入：${list(tooLarge)}`,
        },
        plain.size > 0 && {
          en: `Some documents were imported as plain text (${plain.size}): ${list(plain)}`,
          zh: `${plain.size} 篇文档仅保留纯文本：${list(plain)}`,
        },
        missing.size > 0 && {
          en: `Files missing from the archive (${missing.size}): ${list(missing)}`,
          zh: `数据包中缺少 ${missing.size} 个文件：${list(missing)}`,
        },
        lostLinks > 0 && {
          en: `Links to content outside the archive are plain text now (${lostLinks}).`,
          zh: `${lostLinks} 个引用指向数据包之外的内容，已保留为文字。`,
        },
        isNewer && {
          en: 'Some documents come from a newer version of SiYuan. Unknown content was imported as plain text.',
          zh: '部分文档来自更新版本的思源笔记，已导入可识别的内容。',
        },
        unused.size > 0 && {
          en: `Files that no document shows were left out (${unused.size}): ${list(unused)}`,
          zh: `${unused.size} 个未被文档引用的资源文件未导入：${list(unused)}`,
        },
      ]
      // Conditions that did not apply left `false` in the list and vanish here; the others keep
      // their order.
      return messages.flatMap((one) => (one ? localize(one) : []))
    },
  }
}

function unreadable(): HttpError {
  return invalid(
    'This archive is damaged or incomplete. Please export it again.',
    '压缩包已损坏或不完整，请重新导出',
    'ARCHIVE_DAMAGED',
  )
}

function noDocuments(): HttpError {
  return invalid('This archive contains no SiYuan documents.', '压缩包中没有思源笔记文档', 'NO_SIYUAN_DOCUMENTS')
}

function tooMany(): HttpError {
  return invalid(
    `An archive can contain up to ${maxDocuments} documents. Please export your notebooks one by one.`,
    `每个压缩包最多包含 ${maxDocuments} 篇文档，请逐个导出笔记本`,
  )
}

/**
 * Thrown if no document could be read and at least one notebook is encrypted.
 */
function encrypted(): HttpError {
  return invalid(
    'All notebooks of this archive are encrypted. Please decrypt them in SiYuan and export them again.',
    '压缩包中的笔记本均已加密，请在思源笔记中解密后重新导出',
    'SIYUAN_ENCRYPTED',
  )
}
