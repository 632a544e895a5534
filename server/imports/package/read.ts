/*
 * Opens an uploaded package, checks it and turns it into plain records that an import can use.
 * `openPackage` reads the manifest first, unpacks the record lists into a folder, and parses them
 * line by line while other requests get their turn. Note texts don't stay in memory: only their
 * hash, their file ids and their position in the unpacked list do, from which `readNote` fetches
 * them again. Problems with single records are collected in `errors`, while a package that can't
 * be used at all throws. The folder and the archive stay in use until `close`, which also runs if
 * opening fails.
 */
import { createHash } from 'node:crypto'
import { closeSync, createWriteStream, openSync, readSync } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import type { ContentFormat } from '@/api/records'
import type { WorkspaceRole } from '@/api/routes/accounts'
import type { PackageWarning } from '@/api/routes/packageImports'
import { fitsNote } from '@/content/noteLimits'
import { isRecord } from '@/lib/isRecord'
import { isDataImageIcon } from '@/lib/noteIcon'
import type { OnProgress } from '@/lib/transferProgress'
import { createYieldToMain } from '@/lib/yieldToMain'
import { fileIdsIn } from '../../files/fileUses'
import { type Archive, ArchiveError, openZip } from '../../files/zip'
import { HttpError, invalid, isUuid, type Localize } from '../../httpError'
import { contentOf, type FolderContent } from '../../notes/folderFields'
import { maxShortIcon } from '../../notes/folders'
import { noteFieldsOf, orderFieldsOf } from '../../notes/noteFields'
import { serverTimestamp } from '../../notes/time'
import { notebookKey, noteKey, splitNodeKey } from '../../notes/tree'
import {
  filePathOf,
  newestFormatVersion,
  type PackageFile,
  type PackageManifest,
  type PackageNote,
  type PackageNotebook,
  type PackagePermissions,
  type PackageTag,
  permissionsFile,
  recordFileNames,
} from '../../packageFormat'
import { anyLength, flagOf, type Input, inputOf, numberOf, shortName, textOf, textsOf } from '../../requests/input'
import { parseJson } from '../../requests/json'
import type { NodeKey } from '../../types'
import { textTooLong } from '../textLimit'

/** A note without its text. `readNote` returns the whole note. */
interface NoteHead extends Omit<PackageNote, 'content' | 'contentText'> {
  /**
   * Covers title, format and text, so changes can be found without the text.
   */
  hash: string
  /**
   * Ids of the files that the text mentions, collected before the text is dropped.
   */
  files: ReadonlySet<string>
}

/**
 * `depth` is 0 at the top of the package. `sortNodes` sets it, and uses -1 until it is known.
 */
export type PackageNode = { key: NodeKey; depth: number } & (
  | { kind: 'notebook'; record: PackageNotebook }
  | { kind: 'note'; record: NoteHead }
)

export interface OpenedPackage {
  manifest: PackageManifest
  /** Folders and notes, sorted by depth and then by their order. */
  nodes: PackageNode[]
  tags: ReadonlyMap<string, PackageTag>
  files: ReadonlyMap<string, PackageFile>
  permissions: PackagePermissions | undefined
  /**
   * Localized and limited to `maxErrors`. `checkFiles` adds to this same list later.
   */
  errors: string[]
  warnings: PackageWarning[]
  /** Reads the whole note from the disk. Not available after `close`. */
  readNote(id: string): PackageNote | undefined
  openFile(id: string): Promise<Readable>
  /**
   * Also deletes the folder with the unpacked lists.
   */
  close(): Promise<void>
}

/** Reading stops after this number of errors. */
const maxErrors = 20
/**
 * Further missing attachments are summed up in one more warning.
 */
const maxWarnings = 1000
/**
 * A package with more members is rejected as damaged, not shortened.
 */
const maxMembers = 10_000
/**
 * Tag ids of one note. Further ones are cut off without an error.
 */
const maxTags = 1000
/** Characters: a picture of 1 MB as Base64. */
const maxIconLength = 1_400_000
/** Bytes of the manifest, and characters of each of its fields. */
const maxManifestSize = 2 ** 20
const maxFieldLength = 200
/** Bytes of members and grants, which the preview contains. */
const maxPermissionsSize = 2 ** 25
/** Bytes of a note with the longest allowed text. Each note is parsed at once, which blocks other requests. */
const maxNoteLength = 96 * 2 ** 20
/** Bytes of other records. Their longest field is an icon. */
const maxRecordLength = 2 ** 23
/** Bytes of all records in memory, and the overhead of each. */
const maxMemoryUsed = 2 ** 28
/**
 * Makes small records count too: with 2 ** 10 bytes each, the limit of 2 ** 28 is reached before
 * 262,144 records, however short they are.
 */
const recordOverhead = 2 ** 10
/** Bytes. For larger records, other requests can run between parsing and validation. */
const maxUninterruptedSize = 2 ** 22

/** Opens an uploaded package, and validates everything except the content of its files (`checkFiles`). */
export async function openPackage(
  path: string,
  folder: string,
  localize: Localize,
  onProgress: OnProgress = () => {},
): Promise<OpenedPackage> {
  // Outside the `try` below, as there is nothing to clean up yet. Other errors, such as those of
  // the disk, are passed on and not blamed on the package.
  const archive = await openZip(path).catch(async (error: unknown) => {
    if (!(error instanceof ArchiveError)) throw error
    throw (await hasZipSignature(path)) ? packageDamaged() : notAPackage()
  })
  const errors: string[] = []
  const warnings: PackageWarning[] = []

  // Ignores errors beyond the limit, so follow-up errors after an early stop, such as counts that
  // don't match, aren't shown.
  function addError(en: string, zh: string): void {
    if (errors.length < maxErrors) errors.push(localize({ en, zh }))
  }

  async function close(): Promise<void> {
    archive.close()
    await rm(folder, { recursive: true, force: true })
  }

  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // Comes before unpacking, so that a foreign or too new package is refused before its lists are
    // written to the disk.
    const manifest = await readManifest(archive)
    // As plain files, the lists can be read again at any byte position, which `readNote` needs.
    for (const name of Object.values(recordFileNames)) await unpack(archive, name, join(folder, name))

    // One reader for all four lists, since it adds up their memory.
    const read = createListReader(addError, () => errors.length >= maxErrors)
    const notebooks = await read(join(folder, recordFileNames.notebooks), parseNotebook)
    const tags = await read(join(folder, recordFileNames.tags), parseTag)
    const files = await read(join(folder, recordFileNames.files), parseFile)
    const notePositions = new Map<string, Line['position']>()
    const heads = await read(
      join(folder, recordFileNames.notes),
      (input) => {
        const note = parseNote(input)
        // A text that is too long is an error, but the note stays in the list, so that the count
        // below still matches and its children find their parent.
        if (!fitsNote(note.content)) {
          const { en, zh } = textTooLong(note.title).text
          addError(en, zh)
        }
        return withoutText(note)
      },
      (current, id, position) => {
        // Damaged records have no id, and so no position.
        if (id) notePositions.set(id, position)
        onProgress({ phase: 'read', current, total: manifest.counts.notes, message: '' })
      },
      maxNoteLength,
      textTooLong,
    )

    // Finds lists that were cut off between two lines, where each remaining record is still valid.
    // The number of tags isn't compared.
    const { attachments, notes } = manifest.counts
    if (heads.size !== notes || files.size !== attachments || notebooks.size !== manifest.counts.notebooks) {
      addError(
        'The package is missing some of its content. It may not have been saved completely.',
        '数据包内容与清单数量不符，可能没有完整保存',
      )
    }
    let missing = 0
    for (const { id, filename, size, isMissing } of files.values()) {
      // Compares only the size that the archive states, which is quick. An absent entry has no
      // size and counts as damaged too, unless the package itself declares the file missing.
      const entry = archive.entries.get(filePathOf(id))
      if (isMissing) {
        missing += 1
        // With 1200 missing attachments, 1000 get their own warning and the one after the loop
        // names the other 200.
        if (missing > maxWarnings) continue
        const message = localize({
          en: `Attachment “${filename}” is missing from the package. Its note keeps the link.`,
          zh: `附件「${filename}」在数据包中缺失，笔记会保留原链接`,
        })
        warnings.push({ type: 'missing-attachment', message })
      } else if (entry?.size !== size) addError(`The attachment “${filename}” is damaged.`, `附件「${filename}」已损坏`)
    }
    if (missing > maxWarnings) {
      const rest = missing - maxWarnings
      const message = localize({
        en: `More attachments are missing from the package: ${rest}.`,
        zh: `另有 ${rest} 个附件在数据包中缺失`,
      })
      warnings.push({ type: 'missing-attachment', message })
    }
    const permissions = await archive.entries.get(permissionsFile)?.json(maxPermissionsSize)
    return {
      manifest,
      nodes: sortNodes(notebooks, heads, addError),
      tags,
      files,
      permissions: parsePermissions(permissions),
      errors,
      warnings,
      // Parses the line again with the same function as the first time. Expects the id in lower
      // case, as `parseRecord` stores it, and returns undefined for an unknown one.
      readNote(id) {
        const position = notePositions.get(id)
        return position && parseRecord(parseJson(readLine(join(folder, recordFileNames.notes), position)), parseNote)
      },
      async openFile(id) {
        const entry = archive.entries.get(filePathOf(id))
        if (!entry) throw new ArchiveError(`missing: ${id}`)
        return entry.open()
      },
      close,
    }
  } catch (error) {
    // Removes the unpacked lists, since the caller gets no object to close. Errors of the archive
    // become a message for the user; others are passed on.
    await close()
    throw error instanceof ArchiveError ? packageDamaged() : error
  }
}

/** Also true for an incomplete ZIP archive, whose directory at the end is missing. */
async function hasZipSignature(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    // If the file is shorter than two bytes, the rest of the buffer stays zero and doesn't match.
    return (await file.read(Buffer.alloc(2), 0, 2, 0)).buffer.toString() === 'PK'
  } finally {
    await file.close()
  }
}

/** Verifies the content of all files, for the preview. */
export async function checkFiles(opened: OpenedPackage, localize: Localize, onProgress: OnProgress): Promise<void> {
  let current = 0
  for (const { id, filename, sha256, isMissing } of opened.files.values()) {
    onProgress({ phase: 'check', current, total: opened.files.size, message: filename })
    // Raised before the check below, so that missing files count as progress as well.
    current += 1
    // After too many errors the loop only reports progress, without reading further files.
    if (isMissing || opened.errors.length >= maxErrors) continue
    // The stream goes straight into the hash, so large files are never in memory as a whole.
    const hash = createHash('sha256')
    const isIntact = await opened
      .openFile(id)
      .then((stream) => pipeline(stream, hash))
      .then(
        () => hash.digest('hex') === sha256,
        (error) => {
          // An entry that can't be unpacked is just another damaged file. Anything else, such as a
          // disk error, ends the check.
          if (error instanceof ArchiveError) return false
          throw error
        },
      )
    if (!isIntact) {
      opened.errors.push(localize({ en: `The attachment “${filename}” is damaged.`, zh: `附件「${filename}」已损坏` }))
    }
  }
}

/** Hashes of folders and notes. An import only updates a node whose hash is the one that the last import stored. */
export const hashFolder = (folder: FolderContent) => hashOf(...Object.values(contentOf(folder)))

/**
 * JSON keeps the borders between the parts: “ab”, “c” and “a”, “bc” give different hashes, which
 * joined text wouldn't. The results are compared with stored ones, so with another encoding a sync
 * would take unchanged nodes for changed.
 */
export function hashOf(...parts: readonly string[]): string {
  return createHash('sha256').update(JSON.stringify(parts)).digest('base64')
}

async function readManifest(archive: Archive): Promise<PackageManifest> {
  const manifest = await archive.entries.get('manifest.json')?.json(maxManifestSize)
  if (!isRecord(manifest) || manifest.format !== 'sorna-package' || manifest.app !== 'sorna-note') throw notAPackage()
  const formatVersion = numberOf(manifest, 'formatVersion') ?? Number(textOf(manifest, 'formatVersion', maxFieldLength))
  // Checked before the lists below, so that a newer package with another layout gets the advice to
  // update.
  if (formatVersion > newestFormatVersion) {
    throw invalid(
      'This package comes from a newer version. Please update this server first.',
      '该数据包由更新的版本导出，请先升级本服务器',
      'PACKAGE_TOO_NEW',
    )
  }
  // Only these two lists are required. If the lists of tags or files are absent, `unpack` writes
  // empty ones.
  if (!archive.entries.has(recordFileNames.notes) || !archive.entries.has(recordFileNames.notebooks)) {
    throw invalid('This kind of package can’t be read here.', '无法读取这种格式的数据包', 'PACKAGE_FORM_UNKNOWN')
  }
  const [counts, formats] = [inputOf(manifest.counts), inputOf(manifest.formatStats)]
  const count = (name: string) => numberOf(counts, name) ?? 0
  const formatCount = (name: string) => numberOf(formats, name) ?? 0
  const readField = (name: string) => textOf(manifest, name, maxFieldLength) ?? ''
  // Only known fields with limited length, since the preview contains the manifest.
  return {
    format: 'sorna-package',
    app: 'sorna-note',
    formatVersion,
    packageKind: readField('packageKind') || 'sorna',
    schemaVersion: numberOf(manifest, 'schemaVersion') ?? 0,
    exportedAt: readField('exportedAt'),
    sourceInstanceId: readField('sourceInstanceId'),
    exportBatchId: readField('exportBatchId'),
    counts: {
      notebooks: count('notebooks'),
      notes: count('notes'),
      tags: count('tags'),
      attachments: count('attachments'),
    },
    formatStats: {
      markdown: formatCount('markdown'),
      richText: formatCount('richText'),
      html: formatCount('html'),
    },
  }
}

async function unpack(archive: Archive, name: string, path: string): Promise<void> {
  const entry = archive.entries.get(name)
  const target = createWriteStream(path, { mode: 0o600 })
  // Without an entry an empty file is written, so the list reader needs no special case.
  if (entry) await pipeline(await entry.open(), target)
  else await new Promise((resolve) => target.end(resolve))
}

interface Line {
  bytes: Buffer
  /**
   * In bytes, without the line break at the end.
   */
  position: { from: number; length: number }
}

/** Splits at \n only, since JSON texts may contain other line separators. */
function* readLines(path: string, maxLength: number, tooLong: () => Error): Generator<Line> {
  const file = openSync(path, 'r')
  // Reused for each read, so whatever is kept beyond the next read has to be copied.
  const chunk = Buffer.allocUnsafe(2 ** 20)
  let buffered: Buffer[] = []
  let restLength = 0
  let start = 0
  function finishLine(part?: Buffer): Line {
    // `concat` copies the bytes, so the line stays valid when the chunk is overwritten.
    const bytes = Buffer.concat(part ? [...buffered, part] : buffered)
    const position = { from: start, length: bytes.length }
    // Plus 1 for the line break. In “ab\ncd” the first line is at 0 with length 2, the second at
    // 3.
    start += bytes.length + 1
    buffered = []
    restLength = 0
    return { bytes, position }
  }
  try {
    for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
      const bytes = chunk.subarray(0, length)
      let from = 0
      // Searching bytes is enough: in UTF-8, 10 never occurs inside a longer character.
      for (let position = bytes.indexOf(10); position !== -1; position = bytes.indexOf(10, from)) {
        yield finishLine(bytes.subarray(from, position))
        from = position + 1
      }
      // Skipped if the chunk ends with a line break, so a final \n doesn't produce an empty last
      // line.
      if (from < length) buffered.push(Buffer.from(bytes.subarray(from)))
      restLength += length - from
      // Stops a line without an end from filling the memory. It is checked once per chunk, so a
      // line can exceed the limit by up to one chunk if it ends there.
      if (restLength > maxLength) throw tooLong()
    }
    // The last line may lack its line break.
    if (buffered.length > 0) yield finishLine()
  } finally {
    // Also runs if the caller leaves its loop early, as the list reader does after too many
    // errors.
    closeSync(file)
  }
}

/**
 * The position must come from `readLines` for the same file, which must not have changed since.
 */
function readLine(path: string, { from, length }: Line['position']): Buffer {
  const file = openSync(path, 'r')
  try {
    const bytes = Buffer.allocUnsafe(length)
    readSync(file, bytes, 0, length, from)
    return bytes
  } finally {
    closeSync(file)
  }
}

/** Returns a function that reads a list into memory. Other requests can run in between. */
function createListReader(addError: (en: string, zh: string) => void, hasTooManyErrors: () => boolean) {
  const pause = createYieldToMain()
  // Shared by all lists that this reader reads, so the limit applies to their sum.
  let memoryUsed = 0
  return async <T extends { id: string }>(
    path: string,
    read: (input: Input) => T,
    onNext: (count: number, id: string | undefined, position: Line['position']) => void = () => {},
    maxLength = maxRecordLength,
    tooLong: () => Error = () => new ArchiveError('a record without an end'),
  ): Promise<Map<string, T>> => {
    const records = new Map<string, T>()
    for (const { bytes, position } of readLines(path, maxLength, tooLong)) {
      if (hasTooManyErrors()) break
      const parsed = parseJson(bytes)
      // Parsing a large record has already blocked the server for a while, so others get a turn
      // before the validation.
      if (bytes.length > maxUninterruptedSize) await yieldToOthers()
      const record = parseRecord(parsed, read)
      // A repeated id is an error as well, and the first record stays.
      if (!record || records.has(record.id)) addError('The package holds a damaged record.', '数据包中有一条记录已损坏')
      else {
        records.set(record.id, record)
        // Measures what is kept, so for notes the head without its text.
        memoryUsed += recordOverhead + sizeOf(record)
        if (memoryUsed > maxMemoryUsed) throw packageTooLarge()
      }
      // Called for damaged records too. The count then doesn't rise.
      onNext(records.size, record?.id, position)
      await pause()
    }
    return records
  }
}

function parseRecord<T extends { id: string }>(parsed: unknown, read: (input: Input) => T): T | undefined {
  try {
    const record = read(inputOf(parsed))
    // Ids are in lower case from here on. The parsers do the same with references such as
    // `parent`, `noteId` and `tagIds`, as the maps would otherwise miss them. An absent id was
    // read as empty text and fails here.
    return isUuid(record.id) ? { ...record, id: record.id.toLowerCase() } : undefined
  } catch (error) {
    // The input functions report a bad field this way. It makes this one record damaged and
    // doesn't end the reading.
    if (error instanceof HttpError) return undefined
    throw error
  }
}

/** Estimated size of a record in memory. */
function sizeOf(value: unknown): number {
  // Comes first, since strings are iterable too and would be taken apart below.
  if (typeof value === 'string') return value.length
  if (value === null || typeof value !== 'object') return 0
  const parts: Iterable<unknown> = Symbol.iterator in value ? (value as Iterable<unknown>) : Object.values(value)
  let size = 0
  // Adds 100 for each field or element. An id of 36 characters and a name of 4 make 240.
  for (const part of parts) size += 100 + sizeOf(part)
  return size
}

function parseNotebook(input: Input): PackageNotebook {
  const { createdAt = serverTimestamp(), updatedAt = serverTimestamp(), sortOrder = 0 } = orderFieldsOf(input)
  const [name, icon] = [shortName(textOf(input, 'name') || '—'), parseIcon(input) ?? '']
  const wasClosed = textOf(input, 'wasClosed')
  return {
    id: textOf(input, 'id') ?? '',
    name,
    icon,
    parent: parseParent(input),
    sortOrder,
    createdAt,
    updatedAt,
    ...((wasClosed === 'password' || wasClosed === 'members') && { wasClosed }),
  }
}

function parseParent(input: Input): NodeKey | null {
  const parent = textOf(input, 'parent')
  // An unreadable parent puts the node at the top level without an error. A readable one that
  // isn't in the package is reported by `sortNodes`.
  return parent && splitNodeKey(parent) ? (parent.toLowerCase() as NodeKey) : null
}

function parseTag(input: Input): PackageTag {
  const color = textOf(input, 'color') ?? ''
  const isColor = /^#[0-9a-f]{3,8}$/i.test(color)
  return { id: textOf(input, 'id') ?? '', name: textOf(input, 'name') || '—', color: isColor ? color : '#58a6ff' }
}

function parseFile(input: Input): PackageFile {
  // Only a bare type is accepted. With parameters, as in “text/plain; charset=utf-8”, it falls
  // back to the general binary type.
  const mimeType = textOf(input, 'mimeType') ?? ''
  return {
    id: textOf(input, 'id') ?? '',
    filename: shortName(textOf(input, 'filename') || 'file'),
    mimeType: /^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType.toLowerCase() : 'application/octet-stream',
    size: numberOf(input, 'size') ?? 0,
    sha256: textOf(input, 'sha256') ?? '',
    noteId: textOf(input, 'noteId')?.toLowerCase() ?? null,
    isDirect: flagOf(input, 'isDirect') ?? 0,
    createdAt: orderFieldsOf(input).createdAt ?? serverTimestamp(),
    ...(input.isMissing === true && { isMissing: true }),
  }
}

function parseNote(input: Input): PackageNote {
  const fields = noteFieldsOf(input)
  const { content = '', contentText = '', contentFormat = 'markdown' as ContentFormat } = fields
  const { createdAt = serverTimestamp(), updatedAt = serverTimestamp(), sortOrder = 0 } = fields
  const { isPinned = 0, isFavorite = 0, isLocked = 0, isArchived = 0 } = fields
  // Cut before filtering, so invalid ids count towards the limit too.
  const tagIds = (textsOf(input, 'tagIds') ?? [])
    .slice(0, maxTags)
    .filter(isUuid)
    .map((id) => id.toLowerCase())
  return {
    id: textOf(input, 'id') ?? '',
    // Limited in length, since all titles are in memory.
    title: textOf(input, 'title') ?? '',
    parent: parseParent(input),
    sortOrder,
    createdAt,
    updatedAt,
    isPinned,
    isFavorite,
    isLocked,
    isArchived,
    icon: parseIcon(input),
    tagIds,
    contentFormat,
    contentText,
    content,
  }
}

/**
 * The hash and the file ids need the text, so they are computed at the last moment it is
 * available.
 */
function withoutText({ content, contentText: _, ...head }: PackageNote): NoteHead {
  return {
    ...head,
    hash: hashOf(head.title, head.contentFormat, content),
    files: fileIdsIn(content),
  }
}

/** An emoji or a picture. Icons that are too large are dropped. */
function parseIcon(input: Input): string | null {
  const icon = textOf(input, 'icon', anyLength) ?? null
  const isWithinLimits = (text: string) =>
    text.length <= maxShortIcon || (text.length <= maxIconLength && isDataImageIcon(text))
  // Empty text becomes null as well.
  return icon && isWithinLimits(icon) ? icon : null
}

function parsePermissions(value: unknown): PackagePermissions | undefined {
  const permissions = value as Partial<PackagePermissions> | null | undefined
  // Without a list of members the whole part counts as absent, which is no error.
  if (!Array.isArray(permissions?.principals)) return undefined
  if (permissions.principals.length > maxMembers) throw new ArchiveError('more members than any workspace has')
  // Turns anything but text into null, and cuts longer text without an error.
  const shorten = (text: unknown, length = 200) => (typeof text === 'string' ? text.slice(0, length) : null)
  const principals = permissions.principals.flatMap((one: Partial<PackagePermissions['principals'][number]> | null) => {
    const [sourceUserId, username] = [shorten(one?.sourceUserId), shorten(one?.username)]
    // Members without an id or a user name are left out.
    if (!sourceUserId || username === null) return []
    const workspaceRole = shorten(one?.workspaceRole) as WorkspaceRole | null
    // Only known fields, since the preview contains all members.
    return {
      sourceUserId,
      username,
      displayName: shorten(one?.displayName),
      email: shorten(one?.email, 320),
      workspaceRole,
    }
  })
  // Entries that aren't objects are dropped, so `parseGrant` can read their fields.
  const readGrants = (value: unknown): Input[] => (Array.isArray(value) ? value.filter(isRecord) : [])
  const parseGrant = (grant: Input) => ({
    sourceUserId: shorten(grant.sourceUserId) ?? '',
    right: shorten(grant.right) as PackagePermissions['notebookGrants'][number]['right'],
    mayDownload: flagOf(grant, 'mayDownload') ?? 0,
    mayReshare: flagOf(grant, 'mayReshare') ?? 0,
  })
  return {
    principals,
    notebookGrants: readGrants(permissions.notebookGrants).map((grant) => ({
      ...parseGrant(grant),
      notebookId: shorten(grant.notebookId) ?? '',
    })),
    noteGrants: readGrants(permissions.noteGrants).map((grant) => ({
      ...parseGrant(grant),
      noteId: shorten(grant.noteId) ?? '',
    })),
  }
}

function sortNodes(
  notebooks: ReadonlyMap<string, PackageNotebook>,
  notes: ReadonlyMap<string, NoteHead>,
  addError: (en: string, zh: string) => void,
): PackageNode[] {
  // One map for folders and notes, since either can be the parent of a node. The prefix of the
  // keys keeps them apart.
  const nodes = new Map<NodeKey, PackageNode>()
  for (const record of notebooks.values()) {
    const key = notebookKey(record.id)
    nodes.set(key, { kind: 'notebook', key, depth: -1, record })
  }
  for (const record of notes.values()) {
    const key = noteKey(record.id)
    nodes.set(key, { kind: 'note', key, depth: -1, record })
  }
  // Climbs from each node to the first ancestor with a known depth, then numbers the path
  // downwards. If c is first in a > b > c, the path is c, b, a, and they get 2, 1 and 0. A later
  // child of c stops at c and gets 3.
  for (const node of nodes.values()) {
    const path = new Set<PackageNode>()
    let current: PackageNode | undefined = node
    while (current && current.depth === -1 && !path.has(current)) {
      path.add(current)
      const parent: NodeKey | null = current.record.parent
      // After this error the climb ends, as if the node were at the top level.
      if (parent && !nodes.has(parent)) {
        addError('The parent of a note or folder is missing from the package.', '数据包中有内容的上级目录缺失')
      }
      current = parent ? nodes.get(parent) : undefined
    }
    // A depth of -1 here means that the climb came back to its own path, so the folders form a
    // loop. Its nodes still get a depth below, which keeps the next climbs from running into it
    // and reporting it again.
    if (current && current.depth === -1)
      addError('Some folders of the package contain each other.', '数据包中的目录互相嵌套')
    let depth = current?.depth ?? -1
    for (const one of [...path].reverse()) {
      depth += 1
      one.depth = depth
    }
  }
  // `planImport` needs parents before their children, so depth comes first. Within a depth,
  // `sortOrder` decides, also between nodes of different parents.
  return [...nodes.values()].sort((a, b) => a.depth - b.depth || a.record.sortOrder - b.record.sortOrder)
}

const notAPackage = (): HttpError =>
  invalid('This file is no Sorna package.', '该文件不是 Sorna 数据包', 'NOT_A_PACKAGE')

function packageTooLarge(): HttpError {
  return new HttpError(413, 'PACKAGE_TOO_LARGE', {
    en: 'The package contains too many notes to import at once. Please export it in parts.',
    zh: '数据包中的笔记过多，无法一次导入，请分批导出',
  })
}

function packageDamaged(): HttpError {
  return invalid(
    'The package is damaged or incomplete. Please download or export it again.',
    '数据包已损坏或不完整，请重新下载或导出',
    'PACKAGE_DAMAGED',
  )
}
