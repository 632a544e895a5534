/*
 * Turns an uploaded package of WeChat favorites into notes of a space. The package is read into
 * memory and counted for a report, and a dry run ends there. Otherwise new favorites are stored in
 * batches, while changed ones update their notes one by one. Both ways copy the media first,
 * convert the text with the new URLs, then store everything in a transaction, and discard the
 * files if that fails. Each stored note gets a row in `import_origins` with two hashes, by which a
 * later import recognizes changed favorites and edited notes.
 */
import { rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { WechatImportConfig, WechatImportItem, WechatImportReport } from '@/api/favoritesImport'
import type { ConvertedText } from '@/content/conversionJobs'
import type { OnProgress } from '@/lib/transferProgress'
import { resolveMimeType } from '../../files/attachments'
import type { IncomingFile } from '../../files/fileStore'
import { inheritedFilesFrom } from '../../files/fileUses'
import { mediaExtension, mediaTypeOf } from '../../files/mediaType'
import { createPendingFiles } from '../../files/pendingFiles'
import { type Archive, ArchiveError, openZip } from '../../files/zip'
import { HttpError, invalid, type Localize, serverError } from '../../httpError'
import { findNote, type StoredNote, saveText } from '../../notes/notes'
import { serverTimestamp } from '../../notes/time'
import { spaceFilter, spaceIdOf } from '../../notes/tree'
import { beginVersion } from '../../notes/versions'
import { localDay } from '../../requests/clientTime'
import { convertText } from '../../scheduling/contentWorker'
import { createFairSemaphore } from '../../scheduling/fairQueue'
import { createWorkQueue } from '../../scheduling/workQueue'
import type { Resource, SignedInUser } from '../../types'
import { type ImportedFile, type ImportedFiles, importFiles } from '../importFiles'
import { type ImportContext, type ImportedNote, storeImportedNotes } from '../notes'
import { hashOf } from '../package/read'
import { type Favorite, readFavorites } from './read'

interface FavoritesImportOptions {
  user: SignedInUser
  space: Resource
  config: WechatImportConfig
  /**
   * Only the report is made, and no notes are stored. The upload is deleted in this case too, so
   * the actual import needs it again.
   */
  isDryRun: boolean
  /** Time zone of the client, for folders by year. */
  zone: string
  localize: Localize
}

/** Favorites per transaction. */
const batchSize = 25
/** Bytes. The type of larger files is taken from their name. */
const maxDetectedSize = 50 * 2 ** 20
/** Imports one package at a time, since its favorites are in memory. */
const withSlot = createFairSemaphore(1)
/**
 * Writes a favorite as HTML. `places` has the new URLs of its files.
 */
const toHtml = createWorkQueue<{ favorite: Favorite; places: ReadonlyMap<string, string> }>(
  new URL('./writeStart.mjs', import.meta.url),
)

/** Imports an uploaded package, and deletes it. Records the source of each note, so that it can be updated later. */
export function importFavorites(
  context: ImportContext,
  incoming: IncomingFile,
  options: FavoritesImportOptions,
  onProgress: OnProgress,
): Promise<WechatImportReport> {
  // The archive is opened only when it is this import's turn. Until then the upload stays on the
  // disk.
  return withSlot(options.user.id, () => importPackage(context, incoming, options, onProgress))
}

async function importPackage(
  context: ImportContext,
  incoming: IncomingFile,
  options: FavoritesImportOptions,
  onProgress: OnProgress,
): Promise<WechatImportReport> {
  const path = join(context.services.files.folder, incoming.relativePath)
  try {
    const archive = await openZip(path)
    // The inner `finally` closes the archive before the outer one deletes its file.
    try {
      const favorites = await readFavorites(archive, context.services.scheduler, options.user.id)
      const report = await createReport(context, archive, favorites, options)
      return options.isDryRun ? report : await storeFavorites(context, archive, favorites, options, report, onProgress)
    } finally {
      archive.close()
    }
  } catch (error) {
    // Only a broken archive is reported as the user's problem. Other errors, such as the refusal
    // of a package without favorites, pass through unchanged.
    if (!(error instanceof ArchiveError)) throw error
    throw invalid('This ZIP archive can’t be read.', '无法读取该 ZIP 压缩包', 'DAMAGED_PACKAGE')
  } finally {
    // With `force`, a file that is already gone doesn't cause an error that would hide the result.
    await rm(path, { force: true })
  }
}

/**
 * Counts the whole package, including types that aren't selected and favorites that were imported
 * before. Stores nothing.
 */
async function createReport(
  context: ImportContext,
  archive: Archive,
  favorites: readonly Favorite[],
  options: FavoritesImportOptions,
): Promise<WechatImportReport> {
  const findPreviousImport = createImportFinder(context, options)
  const types: Record<string, number> = {}
  const paths = new Set<string>()
  let available = 0
  let missing = 0
  let duplicates = 0
  // Adds one favorite to the totals. A part with `missing` 1 and two media paths, one of them in
  // the archive, adds 1 to `available` and 2 to `missing`, which makes three references.
  function count(favorite: Favorite): void {
    const { type, parts } = favorite
    types[type] = (types[type] ?? 0) + 1
    if (findPreviousImport(favorite)) duplicates += 1
    for (const part of parts) {
      missing += part.missing
      for (const { path } of part.media) {
        if (archive.entries.has(path)) {
          available += 1
          // A file that is used twice counts as two references, but the set makes sure that its
          // bytes are added once.
          paths.add(path)
        } else missing += 1
      }
    }
  }
  // Has to end before the report is built, since `count` fills the variables used there.
  await context.services.scheduler.runInPortions(options.user.id, favorites, (portion) => portion.forEach(count))
  const hasTags = favorites.some(({ tags }) => tags.length > 0)
  const noTags = { en: 'The package contains no tags.', zh: '数据包中不包含标签信息' }
  return {
    counts: { total: favorites.length, duplicateExisting: duplicates },
    stats: {
      types,
      mediaReferences: available + missing,
      mediaAvailable: available,
      mediaMissing: missing,
      mediaBytes: [...paths].reduce((sum, path) => sum + (archive.entries.get(path)?.size ?? 0), 0),
    },
    warnings: options.config.preserveTags && !hasTags && favorites.length > 0 ? [options.localize(noTags)] : [],
    items: [],
  }
}

/**
 * What is known from the last import of a favorite. `sourceState` is the content hash of the
 * favorite at that time, and `storedState` the hash of the note as it was stored. The first shows
 * whether the source has changed, the second whether the note was edited since.
 */
interface LastImport {
  noteId: string
  sourceState: string
  storedState: string
}

/** Finds the note that an earlier import into this space has created, unless it is in the trash. */
function createImportFinder(
  { services: { db } }: ImportContext,
  { space }: FavoritesImportOptions,
): (favorite: Favorite) => LastImport | undefined {
  // `substr` counts from 1, so this drops the first five characters of `node` and leaves the
  // note's id. One favorite can have several notes if it was imported with `duplicate`; the latest
  // one is used. `importedAt` is an ISO time in UTC, so its order as text is its order in time.
  const find = db.prepare(
    `SELECT notes.id AS noteId, sourceState, storedState FROM import_origins JOIN notes ON notes.id = substr(node, 6)
     WHERE sourceInstanceId = ? AND sourceId = ? AND ${spaceFilter(space, 'notes.')} AND isTrashed = 0
     ORDER BY importedAt DESC LIMIT 1`,
  )
  // The values must keep the order of the placeholders; the space belongs to the one from
  // `spaceFilter`.
  return (favorite: Favorite) => find.get(sourceOf(favorite), favorite.id, spaceIdOf(space)) as LastImport | undefined
}

/**
 * Part of the key of `import_origins`, such as `wechat:demo`. With another format, earlier imports
 * would no longer be found, and their favorites would be imported again.
 */
const sourceOf = ({ account }: Favorite) => `wechat:${account}`

/**
 * Decides for each selected favorite whether it fails, is skipped, updates its note or is added. A
 * failed batch doesn't stop the later ones.
 */
async function storeFavorites(
  context: ImportContext,
  archive: Archive,
  favorites: readonly Favorite[],
  options: FavoritesImportOptions,
  { stats, warnings }: WechatImportReport,
  onProgress: OnProgress,
): Promise<WechatImportReport> {
  const { config, localize } = options
  const selected = favorites.filter(({ type }) => config.selectedTypes.includes(type))
  const findPreviousImport = createImportFinder(context, options)
  const items: WechatImportItem[] = []
  let attachments = 0
  // Sort order of position 0, known once a batch has been stored. Later batches derive theirs from
  // it, so that the notes keep the order of the package.
  let firstSortOrder: number | undefined
  // With 60 favorites, the batches start at 0, 25 and 50, and the last one has 10.
  for (let offset = 0; offset < selected.length; offset += batchSize) {
    // New favorites of this batch. `position` is the index in `selected`, not in the batch.
    const added: { favorite: Favorite; position: number; item: WechatImportItem }[] = []
    for (const [index, favorite] of selected.slice(offset, offset + batchSize).entries()) {
      const item: WechatImportItem = {
        externalId: favorite.id,
        title: favorite.title || localize({ en: 'Untitled favorite', zh: '未命名收藏' }),
        status: 'imported',
      }
      // Added before its outcome is known. The steps below change this same object, and the counts
      // are taken from it at the end.
      items.push(item)
      onProgress({ phase: 'store', current: offset + index, total: selected.length, message: item.title })
      // Adds files that the package itself reports as missing to paths that aren't in the archive.
      const missingFiles = favorite.parts.reduce(
        (sum, part) => sum + part.missing + part.media.filter(({ path }) => !archive.entries.has(path)).length,
        0,
      )
      if (missingFiles > 0) {
        const text = localize({ en: `Missing files: ${missingFiles}`, zh: `缺失 ${missingFiles} 个媒体文件` })
        if (!config.continueOnMissingMedia) {
          Object.assign(item, { status: 'failed', error: text })
          continue
        }
        // Provisional: the status can still become `skipped` or `failed`, but an update leaves it
        // `partial`.
        Object.assign(item, { status: 'partial', warnings: [text] })
      }
      // With `duplicate`, earlier imports are ignored, and each favorite becomes a new note.
      const previousImport = config.duplicateStrategy === 'duplicate' ? undefined : findPreviousImport(favorite)
      if (!previousImport) added.push({ favorite, position: offset + index, item })
      else if (config.duplicateStrategy === 'skip' || previousImport.sourceState === favorite.contentHash)
        item.status = 'skipped'
      else attachments += await updateNote(context, archive, favorite, previousImport, options, item)
    }
    if (added.length === 0) continue
    try {
      // `remainingCount` includes this batch: with 60 favorites and an offset of 25 it is 35.
      const stored = await addNotes(context, archive, added, options, {
        firstSortOrder,
        remainingCount: selected.length - offset,
      })
      attachments += stored.attachments
      // Keeps the value of the first batch that stored a note.
      firstSortOrder ??= stored.firstSortOrder
    } catch (error) {
      // The batch is stored as a whole, so all of its favorites fail together.
      for (const { item } of added) markFailed(item, error, localize)
    }
  }
  // Each item has one status, so these counts add up to the selected favorites, while `total`
  // includes the others.
  const count = (status: WechatImportItem['status']) => items.filter((item) => item.status === status).length
  return {
    counts: {
      total: favorites.length,
      imported: count('imported'),
      updated: count('updated'),
      skipped: count('skipped'),
      partial: count('partial'),
      failed: count('failed'),
      attachments,
    },
    stats,
    warnings,
    items,
  }
}

/**
 * Stores the new favorites of one batch, with their files. A favorite that can't be converted is
 * marked and left out; an error while storing is thrown to `storeFavorites`, which marks the whole
 * batch.
 */
async function addNotes(
  context: ImportContext,
  archive: Archive,
  added: { favorite: Favorite; position: number; item: WechatImportItem }[],
  { user, space, config, zone, localize }: FavoritesImportOptions,
  { firstSortOrder, remainingCount }: { firstSortOrder?: number; remainingCount: number },
): Promise<{ attachments: number; firstSortOrder?: number }> {
  const importedFiles = await importMedia(context, archive, added)
  try {
    const root = config.rootNotebookName.trim() || localize({ en: 'WeChat Favorites', zh: '微信收藏' })
    const notes: ImportedNote[] = []
    const storedFavorites: typeof added = []
    for (const one of added) {
      const { favorite, position, item } = one
      try {
        const time = favorite.time && serverTimestamp(favorite.time)
        // The year is that of the client's time zone: 20:00 UTC on December 31, 2024 belongs to
        // `2025` in Shanghai. Favorites without a time go directly into the root folder.
        const year = config.groupByYear && favorite.time ? [localDay(zone, favorite.time).slice(0, 4)] : []
        // Fields after the spread win over those of the converted text. With a `firstSortOrder` of
        // 100, position 27 gets 127; skipped favorites leave gaps.
        notes.push({
          ...(await convertFavorite(favorite, importedFiles.urls)),
          title: item.title,
          folders: [root, ...year],
          createdAt: time,
          updatedAt: time,
          tags: config.preserveTags ? favorite.tags : [],
          ...(firstSortOrder !== undefined && { sortOrder: firstSortOrder + position }),
        })
        // Must stay in step with `notes`, since `storeRelated` pairs both by index. It is
        // therefore reached only if the conversion succeeded.
        storedFavorites.push(one)
        reportDamaged(favorite, importedFiles, item, localize)
      } catch (error) {
        markFailed(item, error, localize)
      }
    }
    // Every favorite has failed and is already marked, so only the files have to go.
    if (notes.length === 0) {
      await importedFiles.discard()
      return { attachments: 0 }
    }
    const { stored } = await storeImportedNotes(context, user, space, notes, {
      folder: root,
      remainingCount,
      files: importedFiles.files,
      storeRelated(all) {
        for (const [index, note] of all.entries()) {
          const favorite = storedFavorites[index]?.favorite
          // Reads the stored note back, so that the hash covers what is in the database and not
          // what was passed in.
          const storedNote = favorite && findNote(context.services.db, note.id)
          if (storedNote) recordImport(context, favorite, storedNote)
        }
      },
    })
    const [firstNote] = stored
    // Calculates back to position 0: if the first stored note has position 3 and sort order 103,
    // this is 100.
    return {
      attachments: importedFiles.files.length,
      firstSortOrder: firstNote && firstNote.sortOrder - (storedFavorites[0]?.position ?? 0),
    }
  } catch (error) {
    await importedFiles.discard()
    throw error
  }
}

/** Updates the note of a changed favorite, unless the note was edited here. Returns the number of new files. */
async function updateNote(
  context: ImportContext,
  archive: Archive,
  favorite: Favorite,
  previousImport: LastImport,
  { user, localize }: FavoritesImportOptions,
  item: WechatImportItem,
): Promise<number> {
  const { services, library } = context
  const { access, transaction, realtime } = services

  // Returns nothing if the note is gone, locked, not writable for this user, or differs from what
  // the last import stored.
  function findUneditedNote(): StoredNote | undefined {
    const note = library.find(previousImport.noteId)
    const isWritable = note && !note.isLocked && access.forFeature('notes').may(user, 'write', note)
    return isWritable && hashNote(note) === previousImport.storedState ? note : undefined
  }

  // Keeps an earlier warning about missing files, but replaces the status.
  function skipEdited(): number {
    const text = localize({ en: 'The note was edited here and stays as it is.', zh: '笔记已在本地修改，保持不变' })
    item.status = 'skipped'
    item.warnings = [...(item.warnings ?? []), text]
    return 0
  }

  // Checked before any file is copied, and again in the transaction, since someone can edit the
  // note while files and text are being prepared.
  if (!findUneditedNote()) return skipEdited()
  const importedFiles = await importMedia(context, archive, [{ favorite }])
  try {
    const text = await convertFavorite(favorite, importedFiles.urls)
    const saved = transaction(() => {
      const note = findUneditedNote()
      if (!note) return undefined
      for (const file of importedFiles.files) file.storeRecord(user, { noteId: note.id })
      // Comes after the records of the files have been stored for the note.
      createPendingFiles(services).confirm(importedFiles.files.map(({ id }) => id))
      const summary = localize({ en: 'WeChat favorites', zh: '微信收藏导入' })
      // Gets the note before `saveText` replaces its text.
      beginVersion(services, note, 'edit', summary)
      const origin = inheritedFilesFrom(
        text.content,
        importedFiles.files.map(({ id }) => id),
      )
      saveText(library, user, note, { ...text, title: item.title, origin }, note.version, 'edit', summary)
      // Has to follow `saveText`: it hashes the title and content that `note` has at this point.
      recordImport(context, favorite, note)
      return note
    })
    // The note was edited in the meantime, so the new files have no use.
    if (!saved) {
      await importedFiles.discard()
      return skipEdited()
    }
    const actor = { id: user.id, connectionId: null }
    // Clients are told only after the transaction, so they never hear of an update that was rolled
    // back.
    realtime.publishNoteUpdated(saved, actor)
    library.publishListItem(actor, saved)
    reportDamaged(favorite, importedFiles, item, localize)
    // Runs after `reportDamaged`, so that a favorite with missing or damaged files stays
    // `partial`.
    if (item.status === 'imported') item.status = 'updated'
    return importedFiles.files.length
  } catch (error) {
    await importedFiles.discard()
    markFailed(item, error, localize)
    return 0
  }
}

/**
 * Defines what counts as an edit: title, format and content. Moving or tagging a note doesn't.
 * With other fields here, the notes of earlier imports would all look edited.
 */
const hashNote = ({ title, contentFormat, content }: StoredNote) => hashOf(title, contentFormat, content)

/**
 * Stores both hashes for the next import. Call it when the note has its final text.
 */
function recordImport({ services: { db } }: ImportContext, favorite: Favorite, note: StoredNote): void {
  db.prepare(
    `INSERT OR REPLACE INTO import_origins (node, sourceInstanceId, sourceId, sourceState, storedState, importedAt)
     VALUES (?, ?, ?, ?, ?, ?)`,
  ).run(note.node, sourceOf(favorite), favorite.id, favorite.contentHash, hashNote(note), new Date().toISOString())
}

async function convertFavorite(favorite: Favorite, places: ReadonlyMap<string, string>): Promise<ConvertedText> {
  const html = (await toHtml({ favorite, places })) as string
  // A favorite without content becomes an empty paragraph, so the conversion still gets a
  // document.
  return convertText({ text: html || '<p></p>', from: 'html', to: 'tiptap-json' })
}

/**
 * Copies the media of the given favorites into the attachments.
 */
function importMedia(
  context: ImportContext,
  archive: Archive,
  favorites: readonly { favorite: Favorite }[],
): Promise<ImportedFiles> {
  const media = favorites.flatMap(({ favorite }) => favorite.parts.flatMap(({ media }) => media))
  // If several parts use the same path, the last title wins.
  const titles = new Map(media.map(({ path, title }) => [path, title]))
  // Paths that aren't in the archive already count as missing. Without this filter they would be
  // reported as damaged as well.
  const available = media.map(({ path }) => path).filter((path) => archive.entries.has(path))
  return importFiles(context, available, async (path): Promise<ImportedFile> => {
    const entry = archive.entries.get(path)
    if (!entry) throw new ArchiveError(`missing: ${path}`)
    // Without a title, the name comes from the path: `media/images/0f0f.dat` gives `0f0f.dat`.
    const filename = titles.get(path) || path.split('/').at(-1) || 'file'
    const declaredType = resolveMimeType('', filename)
    // Larger files are opened instead of being loaded into memory as a whole.
    if (entry.size > maxDetectedSize) return { bytes: await entry.open(), filename, mimeType: declaredType }
    const bytes = await entry.bytes()
    // `latin1` makes one character of each byte, so the signature at the start of the file is kept
    // as it is.
    const detectedType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!detectedType) return { bytes, filename, mimeType: declaredType }
    const extension = `.${mediaExtension(detectedType)}`
    // Compares types and not extensions, so a name whose extension already stands for the detected
    // type is kept.
    const hasRightExtension = resolveMimeType('', filename) === detectedType
    // Replaces a wrong extension: `0f0f.dat` with the detected extension `.png` becomes
    // `0f0f.png`. Without an extension the length is 0, and `undefined` keeps the whole name,
    // where `slice(0, -0)` would return an empty one.
    return {
      bytes,
      mimeType: detectedType,
      filename: hasRightExtension ? filename : filename.slice(0, -extname(filename).length || undefined) + extension,
    }
  })
}

/** Adds a warning for files that are in the package, but can't be read. */
function reportDamaged(
  { parts }: Favorite,
  { failed }: ImportedFiles,
  item: WechatImportItem,
  localize: Localize,
): void {
  // `failed` covers all favorites that were imported together, so only the paths of this one are
  // counted.
  const count = parts.flatMap(({ media }) => media).filter(({ path }) => failed.includes(path)).length
  if (count === 0) return
  const text = localize({ en: `Damaged files: ${count}`, zh: `${count} 个媒体文件已损坏` })
  Object.assign(item, { status: 'partial', warnings: [...(item.warnings ?? []), text] })
}

/**
 * Errors meant for users show their own text. Others go to the log, and the item gets a general
 * message.
 */
function markFailed(item: WechatImportItem, error: unknown, localize: Localize): void {
  if (!(error instanceof HttpError)) console.error('A favorite could not be imported:', error)
  Object.assign(item, { status: 'failed', error: localize(error instanceof HttpError ? error.text : serverError) })
}
