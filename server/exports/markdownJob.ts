/*
 * Builds zip archives from notes that the client sends as one large JSON body. `start` stores the
 * body on the disk while checking it, then queues the job and returns its status. `run` later
 * packs the archive, offers it for download and records the result in that same status object,
 * which `getStatus` hands to polling clients. The body is parsed twice with the same parser: first
 * to check it and to collect titles, then to write the notes. In between, the titles settle every
 * file name, so that links can point to notes that come later.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { appendFile, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { JSONParser } from '@streamparser/json'
import type { FastifyError, FastifyRequest } from 'fastify'
import type { ContentFormat } from '@/api/records'
import type { ExportNoteRecord, MarkdownExportJob } from '@/api/routes/transfer'
import { type LinkedFile, replaceNoteLinks } from '@/export/archiveLinks'
import {
  type ArchivedNote,
  assetName,
  buildFrontMatter,
  createFormatCounter,
  createImageStats,
  createMetadataFile,
  createWarningsFile,
  describeMissingFile,
} from '@/export/archiveMetadata'
import {
  type ArchiveFolder,
  createArchiveFolder,
  createArchiveFolders,
  getAssetUrl,
  sanitizeFileName,
} from '@/export/archiveNames'
import { eachAttachment, isRelativeUrl } from '@/export/attachmentUrls'
import { replaceInSteps, splitText } from '@/export/longTexts'
import { createYieldToMain } from '@/lib/yieldToMain'
import { isFileRefused } from '../files/fileUses'
import { stageDownload } from '../files/stagedDownloads'
import { writeZip, type ZipPart } from '../files/zip'
import { forbidden, HttpError, invalid, localizerFor, notFound, toErrorResponse } from '../httpError'
import { findNotebook } from '../notes/folders'
import { findNote, findNoteHead } from '../notes/notes'
import { anyLength, inputOf, listOf, shortName, textOf } from '../requests/input'
import { createJsonMeter, parseStoredJson } from '../requests/json'
import { createClientSemaphore, createFairSemaphore } from '../scheduling/fairQueue'
import { serverBusy } from '../scheduling/scheduler'
import { createResponseRetention } from '../scheduling/storedResponses'
import type { Services } from '../services'
import type { SignedInUser } from '../types'
import { openWorkFolder } from './workFolder'

/**
 * `receive` creates this with defaults; the parser then fills in the options and the total as it
 * meets them in the body.
 */
interface ExportOptions {
  total: number
  inlineImages: boolean
  isFlat: boolean
  filenameBase: string
}

interface Job extends ExportOptions {
  user: SignedInUser
  request: FastifyRequest
  /** Path of the request body. A second file has only the titles, which links need before the first note is written. */
  source: string
  status: MarkdownExportJob
}

type NoteHeader = Pick<ExportNoteRecord, 'id' | 'title' | 'notebookName'>

interface StoredFile {
  id: string
  filename: string
  mimeType: string
}

/**
 * The message names this many missing files; `export-warnings.json` has the longer list.
 */
const maxNamedFailures = 3
/** Jobs per user whose archives are kept on the disk. */
const maxStoredArchives = 5
/**
 * Counted anew after each note. Also the limit for the pictures sent along with one note.
 */
const maxJsonValues = 100_000
/** Bytes per note. */
const maxNoteSize = 2 ** 28
/** Bytes of incomplete notes in memory, for all users. Notes below `minLimitedSize` bytes are always accepted. */
const maxIncompleteSize = 2 ** 28
const minLimitedSize = 2 ** 23
/** Bytes of the request besides its notes. */
const maxHeadSize = 2 ** 20
/** Maximum length in characters of ids and dates, and of the path of an asset. */
const maxShortFieldLength = 200
const maxPathLength = 1000
/** Characters of all titles, which are in memory while the archive is written. */
const maxTitlesLength = 2 ** 26
/** Characters of titles that are written to the disk at once. */
const maxBufferedLength = 2 ** 18
/** Missing files that are listed. The total is always reported. */
const maxFailures = 10_000

/** Packs notes that the client has converted to Markdown, together with their files. */
export function createMarkdownJobs({ settings, db, access, files }: Services) {
  const folder = openWorkFolder(settings.dataFolder, 'markdown')
  const findFile = db.prepare('SELECT id, filename, mimeType FROM attachments WHERE id = ?')
  const jobs = new Map<string, Job>()
  // `run` hands over each ended job, failed ones too, with the callback that takes it out of
  // `jobs`.
  const retainJob = createResponseRetention(maxStoredArchives)
  const withSlot = createFairSemaphore(1)
  const acquireUpload = createClientSemaphore(1)
  // Shared by all uploads: each adds its bytes and must take them back, or later uploads would be
  // refused for memory that nobody uses.
  let incompleteSize = 0

  async function start(request: FastifyRequest, user: SignedInUser, body: Readable): Promise<MarkdownExportJob> {
    const id = randomUUID()
    const source = join(folder, `${id}.json`)
    const release = await acquireUpload(user.id)
    try {
      const options = await receive(user, body, source)
      const status: MarkdownExportJob = { id, state: 'queued', current: 0, total: options.total }
      // `status` is the very object returned to the client's first request; `run` changes it in
      // place, so it must not be replaced by a copy.
      const job = { ...options, user, request, source, status }
      jobs.set(id, job)
      // Not awaited: the client gets its answer while the job waits for its turn. `run` catches
      // its own errors, as nobody else would hear of them.
      void withSlot(user.id, () => run(job))
      return status
    } catch (error) {
      // Until the job is queued, its files are removed here; from then on `run` does it.
      await discard(source)
      throw error
    } finally {
      release()
    }
  }

  const discard = (source: string) => Promise.all([source, titlesPath(source)].map((path) => rm(path, { force: true })))

  function getStatus(user: SignedInUser, id: string): MarkdownExportJob {
    const job = jobs.get(id)
    // A job of someone else looks just like one that doesn't exist.
    if (job?.user.id !== user.id) throw notFound()
    return job.status
  }

  /** Writes the request to the disk and checks it at the same time. Only one note is in memory at once. */
  async function receive(user: SignedInUser, body: Readable, source: string): Promise<ExportOptions> {
    const options: ExportOptions = { total: 0, inlineImages: false, isFlat: false, filenameBase: '' }
    const meter = createJsonMeter(maxJsonValues)
    let size = 0
    let headSize = 0
    let titleLines: string[] = []
    let bufferedLength = 0
    let titlesLength = 0
    // Appends, so lines keep the order of the notes, on which `pack` relies.
    async function flushTitles(): Promise<void> {
      await appendFile(titlesPath(source), titleLines.join(''), { mode: 0o600 })
      titleLines = []
      bufferedLength = 0
    }
    // Called from within `parser.write`, which can't wait. Titles are therefore only collected
    // here and written to the disk once the parser has returned. An error thrown here leaves
    // through `parser.write` and refuses the request.
    const parser = createParser((record) => {
      requireDownloadable(user, record)
      const { id, title, notebookName } = record
      const line = `${JSON.stringify({ id, title, notebookName } satisfies NoteHeader)}\n`
      titleLines.push(line)
      bufferedLength += line.length
      titlesLength += line.length
      if (titlesLength > maxTitlesLength) throw tooMany()
      options.total += 1
      meter.resetCount()
      // The note is complete and no longer held, so its bytes are given back and `size` starts at
      // zero for the next one.
      countBytes(-size)
    }, options)
    function countBytes(bytes: number): void {
      size += bytes
      incompleteSize += bytes
    }
    await pipeline(
      body,
      async function* (chunks: AsyncIterable<Buffer>) {
        let failure: unknown
        for await (const chunk of chunks) {
          // Reads to the end even after a failure, since clients only read the response then.
          if (failure) continue
          try {
            countBytes(chunk.length)
            // Refuses if all uploads together exceed the limit, this one is beyond the small size
            // that is accepted anyway, and others hold some of the memory. With 260 MB held by
            // others, a note of 9 MB is refused and one of 5 MB goes on. A lone upload is left to
            // the limit per note below.
            if (incompleteSize > maxIncompleteSize && size > minLimitedSize && incompleteSize > size) throw serverBusy()
            const isWithinLimits = meter.fits(chunk)
            // Inside the list of notes the depth is above 1, which sets the count back. Chunks
            // that end in the outer object add up, such as those of an endless `filenameBase`.
            headSize = meter.depth() > 1 ? 0 : headSize + chunk.length
            if (size > maxNoteSize || headSize > maxHeadSize || !isWithinLimits) throw tooLarge()
            parser.write(chunk)
            if (bufferedLength > maxBufferedLength) await flushTitles()
            // Passed on only after all checks, so a refused chunk never reaches the file. The next
            // chunk is read once the file can take more.
            yield chunk
          } catch (error) {
            failure = error
          }
        }
        // Thrown after the body has ended; it makes the pipeline fail, and `start` then removes
        // the files.
        if (failure) throw failure
      },
      createWriteStream(source, { mode: 0o600 }),
    ).finally(() => countBytes(-size))
    // A body that was cut off raises no error in the parser: it just hasn't ended.
    if (!parser.isEnded || options.total === 0) throw unreadable()
    // Titles below the buffer limit are still in memory, and `pack` needs a line for every note.
    await flushTitles()
    return options
  }

  function requireDownloadable(user: SignedInUser, { id }: ExportNoteRecord): void {
    // Refuses only where the server knows the note and the user's rights expressly deny the
    // download. The text itself comes from the client, so notes without an id are accepted.
    const note = id ? findNote(db, id) : undefined
    if (note && access.rightsOn(user, note)?.mayDownload === false) throw forbidden()
  }

  async function run(job: Job): Promise<void> {
    const { status, request, source, filenameBase } = job
    const target = join(folder, `${status.id}.zip`)
    try {
      status.state = 'building'
      const warnings = await pack(job, target)
      // If nothing is left of the requested name, the archive is called after the current day in
      // UTC.
      const filename = `${sanitizeFileName(filenameBase, '') || `sorna-note_${new Date().toISOString().slice(0, 10)}`}.zip`
      const file = { relativePath: `${status.id}.zip`, discard: () => rm(target, { force: true }) }
      status.downloadToken = stageDownload(files, { filename, folder, file }, job.user.id)
      // Nothing is awaited between the token and this line, so no client can see "done" without a
      // token.
      Object.assign(status, { filename, ...warnings, state: 'done' })
    } catch (error) {
      console.error('An export of notes has failed:', error)
      await rm(target, { force: true }).catch(() => {})
      // The request is kept in the job for this: the error is worded for whoever sent it, long
      // after it was answered.
      Object.assign(status, { message: toErrorResponse(error as FastifyError, request).error, state: 'error' })
    } finally {
      await discard(source).catch(() => {})
      retainJob(job.user.id, () => jobs.delete(status.id))
    }
  }

  async function pack(
    { user, request, source, isFlat, inlineImages, status }: Job,
    target: string,
  ): Promise<Pick<MarkdownExportJob, 'warnings' | 'message'>> {
    const localize = localizerFor(request)
    const folders = createArchiveFolders()
    const rootFolder = createArchiveFolder('')
    const images = createImageStats()
    const formats = createFormatCounter()
    const archivedNotes: ArchivedNote[] = []
    const findFolderNames = createFolderNameLookup(user)

    /** Folder and path of each note, in their order. `linkedNotes`: by id. */
    const noteLocations: { folder: ArchiveFolder; path: string }[] = []
    // Also holds the path and title of each target, which replace the id and an automatic label.
    const linkedNotes = new Map<string, LinkedFile>()
    const pause = createYieldToMain()
    // The first pass reads only titles. All names must be settled before any text is written,
    // since the first note may link to the last.
    for await (const line of createInterface({ input: createReadStream(titlesPath(source)) })) {
      const { id, title, notebookName } = parseStoredJson<NoteHeader>(line)
      const folder = isFlat ? rootFolder : folders.open(notebookName || localize({ en: 'Uncategorized', zh: '未分类' }))
      const name = folder.addNote(sanitizeFileName(title, localize({ en: 'Untitled note', zh: '无标题笔记' })))
      const path = folderPrefix(folder) + name
      noteLocations.push({ folder, path })
      // If an id occurs twice, both notes are packed, but links lead to the first.
      if (id && !linkedNotes.has(id)) linkedNotes.set(id, { file: path, title })
      await pause()
    }

    // Runs only as fast as `writeZip` asks for parts, so the archive is never in memory as a
    // whole.
    async function* parts(): AsyncGenerator<ZipPart> {
      for await (const note of readNotes(source)) {
        formats.count(note.contentFormat)
        // The number of finished notes is also the index of this one. It works because both passes
        // meet the notes in the same order and `current` rises once per note, at the very end.
        const { folder, path } = noteLocations[status.current] as (typeof noteLocations)[number]
        const pathPrefix = folderPrefix(folder)
        const parentNames = findFolderNames(note.id)
        function addFailure(src: string, error: string): void {
          images.failed += 1
          // The count goes on beyond the limit; only the list stops growing.
          if (images.failures.length >= maxFailures) return
          images.failures.push({ src, noteId: note.id, noteTitle: note.title, error, phase: 'download' })
        }
        for (const { relPath, base64 } of note.inlineAssets) {
          // The text already refers to this exact path. If the folder would give the asset another
          // one, it is left out and reported.
          if (folder.reserveAssetPath(relPath, relPath.slice('assets/'.length)) !== relPath)
            addFailure(relPath, 'name taken')
          else yield { name: pathPrefix + relPath, bytes: Buffer.from(base64, 'base64') }
        }
        // Outside the loop over the pieces, so that a file mentioned in several of them is looked
        // up once and has the same address in all.
        const fileUrls = new Map<string, string>()
        const seen = new Set<string>()
        const texts: string[] = []
        let linkForms = ''
        for (const piece of splitText(note.markdown)) {
          for (const mention of eachAttachment(piece)) {
            await pause()
            const { id } = mention
            if (seen.has(id) || !isRelativeUrl(mention)) continue
            seen.add(id)
            // Set if an earlier note in the same archive folder brought this file; it is then
            // linked again but not packed twice.
            const existingPath = folder.getAssetPath(id)
            const file = existingPath ? undefined : await fileFor(user, id, note.id)
            if (!existingPath && !file) {
              addFailure(`/api/attachments/${id}`, 'HTTP 404')
              continue
            }
            // Embedded pictures reserve no path, so each note that mentions one gets its own copy
            // of the data.
            if (file && inlineImages && file.mimeType.startsWith('image/')) {
              const bytes = await readFile(await files.localPath(id))
              fileUrls.set(id, `data:${file.mimeType};base64,${bytes.toString('base64')}`)
              images.ok += 1
              continue
            }
            if (file) {
              // Must come before the address is built below, which asks the folder for the path
              // reserved here.
              const relPath = folder.reserveAssetPath(id, sanitizeFileName(assetName(file), id))
              images.ok += 1
              yield { name: pathPrefix + relPath, path: await files.localPath(id) }
            }
            fileUrls.set(id, getAssetUrl(folder.getAssetPath(id) as string))
          }
          // Files that couldn't be packed get their plain path, without a signature that would
          // expire. `null` leaves addresses on other hosts untouched.
          const withFiles = await replaceInSteps(piece, eachAttachment(piece), (mention) =>
            isRelativeUrl(mention) ? (fileUrls.get(mention.id) ?? `/api/attachments/${mention.id}`) : null,
          )
          // The note's own path is needed, as links are relative to it: from "Work/Jam.md" to
          // "../My%20Garden/Plums.md".
          const linked = await replaceNoteLinks(withFiles, path, (id) => linkedNotes.get(id))
          texts.push(linked.text)
          linkForms += linked.forms
        }
        // `folders` are those of the server, or the archive's folder if there are none to show. In
        // a flat archive that has no name, so the path stands in.
        archivedNotes.push({
          id: note.id,
          title: note.title,
          file: path,
          folders: parentNames.length > 0 ? parentNames : [folder.name || path],
          ...(linkForms && { links: linkForms }),
        })
        // As a stream, so that the next note is only read once this one is written.
        yield { name: path, open: () => Readable.from([Buffer.from(buildFrontMatter(note) + texts.join(''))]) }
        status.current += 1
      }
      const scope = { scope: 'workspace', rootNotebookId: null, rootNotebookName: null } as const
      const content = { totalNotes: status.total, notebooks: folders.counts(), imageStats: images }
      // Comes last, since the counts and places are complete only after all notes.
      yield {
        name: 'metadata.json',
        bytes: createMetadataFile({ ...scope, ...content, formatStats: formats.stats, places: archivedNotes }),
      }
      if (images.failed > 0) yield { name: 'export-warnings.json', bytes: createWarningsFile(scope, images) }
    }

    await writeZip(target, parts())
    // `images` is final only now that `writeZip` has used up all parts.
    if (images.failed === 0) return {}
    // With five missing files the message names three and ends with an ellipsis.
    const failureTexts = images.failures.slice(0, maxNamedFailures).map(describeMissingFile)
    const count = images.failed
    const intro = localize({
      en: `${count === 1 ? '1 file is missing; its link was' : `${count} files are missing; their links were`} kept:`,
      zh: `有 ${count} 个文件无法导出，已保留原链接：`,
    })
    return {
      warnings: count,
      message: [intro, ...failureTexts, ...(count > maxNamedFailures ? ['…'] : [])].join('\n'),
    }
  }

  /** Names of the folders above a note, from the top, that the user may read. */
  function createFolderNameLookup(user: SignedInUser): (noteId: string) => string[] {
    const cache = new Map<string, string[]>()
    // Climbs from the note's folder to the top and stops at the first one the user may not read.
    // If that is the outermost of A/B/C, the result is B and C; if it is C itself, there are no
    // names at all. Notes in the same folder share the cached result.
    function findNames(id: string | null | undefined): string[] {
      const folder = id ? findNotebook(db, id) : undefined
      if (!folder || !access.may(user, 'read', folder)) return []
      const names = cache.get(folder.id) ?? [...findNames(folder.parentId), folder.name]
      cache.set(folder.id, names)
      return names
    }
    return (noteId) => findNames(findNoteHead(db, noteId)?.notebookId)
  }

  async function fileFor(user: SignedInUser, id: string, noteId: string): Promise<StoredFile | undefined> {
    const file = findFile.get(id) as StoredFile | undefined
    // Permission is needed for the file itself, and it must not be refused for this very note.
    if (!file || access.fileRight(user, id) !== 'download' || isFileRefused(db, 'noteId', noteId, id)) return undefined
    // The row can outlast its file, so the disk is asked too; a failure counts as missing.
    const stats = await stat(await files.localPath(id)).catch(() => undefined)
    return stats?.isFile() ? file : undefined
  }

  return { start, getStatus }
}

const titlesPath = (source: string) => `${source}.names`

const folderPrefix = ({ name }: ArchiveFolder) => (name ? `${name}/` : '')

/** Validates a note. All fields except its text and its pictures have a maximum length. */
function parseNote(value: unknown): ExportNoteRecord {
  const input = inputOf(value)
  const markdown = textOf(input, 'markdown', anyLength)
  const title = textOf(input, 'title')
  // Both must be present but may be empty: a note without any text is valid.
  if (title === undefined || markdown === undefined) throw unreadable()
  const readShortField = (name: string) => textOf(input, name, maxShortFieldLength) ?? ''
  return {
    id: readShortField('id'),
    title: shortName(title),
    notebookName: shortName(textOf(input, 'notebookName') ?? ''),
    createdAt: readShortField('createdAt'),
    updatedAt: readShortField('updatedAt'),
    contentFormat: readShortField('contentFormat') as ContentFormat,
    markdown,
    inlineAssets: listOf(input, 'inlineAssets', maxJsonValues).map((asset) => {
      const [relPath, base64] = [textOf(asset, 'relPath', maxPathLength) ?? '', textOf(asset, 'base64', anyLength)]
      // Allows a single name directly in `assets/`: "assets/ab.png" passes, while "assets/a/b.png"
      // and "assets/.." don't.
      if (base64 === undefined || !/^assets\/(?!\.+$)[^/\\]+$/.test(relPath)) throw unreadable()
      return { relPath, base64 }
    }),
  }
}

const tooLarge = () => new HttpError(413, 'TOO_LARGE', { en: 'One of these notes is too large.', zh: '有一篇笔记过大' })

const tooMany = () =>
  new HttpError(413, 'TOO_MANY', {
    en: 'There are too many notes for one archive. Please export the folders one by one.',
    zh: '笔记过多，无法放入一个压缩包，请分别导出各个目录',
  })

const unreadable = () => invalid('These notes can’t be exported.', '导出内容无法识别')

/** Calls `onNote` for each note of the stream, and stores the options of the request in `options`. */
function createParser(onNote: (record: ExportNoteRecord) => void, options?: ExportOptions): JSONParser {
  const paths = ['$.notes.*', '$.inlineImages', '$.layout', '$.filenameBase']
  // `keepStack` is off so that the parser lets go of each note once it has been reported;
  // otherwise all of them would pile up in memory.
  const parser = new JSONParser({ paths, keepStack: false })
  // Throwing here makes `parser.write` throw. Errors of our own, such as a forbidden note, keep
  // their status; broken JSON becomes an invalid request.
  parser.onError = (error) => {
    throw error instanceof HttpError ? error : unreadable()
  }
  parser.onValue = ({ value, key }) => {
    // Elements of the list have a number as key, which tells notes from options.
    if (typeof key === 'number') onNote(parseNote(value))
    else if (options && key === 'inlineImages') options.inlineImages = value === true
    else if (options && key === 'layout') options.isFlat = value === 'flat'
    else if (options && key === 'filenameBase') options.filenameBase = shortName(String(value ?? ''))
  }
  return parser
}

async function* readNotes(source: string): AsyncGenerator<ExportNoteRecord> {
  let parsedNotes: ExportNoteRecord[] = []
  const parser = createParser((record) => parsedNotes.push(record))
  for await (const chunk of createReadStream(source)) {
    parser.write(chunk as Buffer)
    // One chunk can complete several notes or none. They are handed out before the next chunk is
    // read, so reading waits for the archive.
    yield* parsedNotes
    parsedNotes = []
  }
}
