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
import {
  type ArchivedPlace,
  assetName,
  buildFrontMatter,
  describeMissingFile,
  formatCounter,
  metadataFile,
  noImagesYet,
  warningsFile,
} from '@/export/archiveForm'
import { type LinkedFile, linkToFiles } from '@/export/archiveLinks'
import {
  type ArchiveFolder,
  addressOfAsset,
  createArchiveFolder,
  createArchiveFolders,
  sanitizeFileName,
} from '@/export/archiveNames'
import { eachAttachment, isBareAddress } from '@/export/attachmentAddresses'
import { piecesOf, replaceInSteps } from '@/export/inSteps'
import { createYieldToMain } from '@/lib/yieldToMain'
import { isOnlyNamed } from '../files/fileUses'
import { stageDownload } from '../files/stagedDownloads'
import { writeZip, type ZipPart } from '../files/zip'
import { errorAnswer, forbidden, HttpError, invalid, localizerFor, notFound } from '../httpError'
import { findNotebook } from '../notes/folders'
import { findNote, findNoteHead } from '../notes/notes'
import { anyLength, inputOf, listOf, shortName, textOf } from '../requests/input'
import { createJsonMeter, parseStoredJson } from '../requests/json'
import { createClientSemaphore, createFairSemaphore } from '../scheduling/fairQueue'
import { tooMuchOfAll } from '../scheduling/scheduler'
import { createResponseRetention } from '../scheduling/storedResponses'
import type { Services } from '../services'
import type { SignedInUser } from '../types'
import { openWorkFolder } from './workFolder'

interface Order {
  total: number
  inlineImages: boolean
  isFlat: boolean
  filenameBase: string
}

interface Job extends Order {
  user: SignedInUser
  request: FastifyRequest
  /** Path of the request body. A second file has only the titles, which links need before the first note is written. */
  source: string
  shown: MarkdownExportJob
}

type Head = Pick<ExportNoteRecord, 'id' | 'title' | 'notebookName'>

interface StoredFile {
  id: string
  filename: string
  mimeType: string
}

const maxNamed = 3
/** Jobs per user whose archives are kept on the disk. */
const maxKept = 5
const maxValues = 100_000
/** Bytes per note. */
const maxNoteSize = 2 ** 28
/** Bytes of incomplete notes in memory, for all users together. Notes below `minCounted` bytes are always accepted. */
const maxArriving = 2 ** 28
const minCounted = 2 ** 23
/** Bytes of the request besides its notes. */
const maxHeadSize = 2 ** 20
/** Maximum length in characters of ids and dates, and of the path of an asset. */
const maxFactLength = 200
const maxPathLength = 1000
/** Characters of all titles, which are in memory while the archive is written. */
const maxNames = 2 ** 26
/** Characters of titles that are written to the disk at once. */
const maxGathered = 2 ** 18
/** Missing files that are listed. The total is always reported. */
const maxFailures = 10_000

/** Packs notes that the client has converted to Markdown, together with their files. */
export function createMarkdownJobs({ settings, db, access, files }: Services) {
  const folder = openWorkFolder(settings.dataFolder, 'markdown')
  const findFile = db.prepare('SELECT id, filename, mimeType FROM attachments WHERE id = ?')
  const jobs = new Map<string, Job>()
  const keep = createResponseRetention(maxKept)
  const withSlot = createFairSemaphore(1)
  const acquireUpload = createClientSemaphore(1)
  let arriving = 0

  async function start(request: FastifyRequest, user: SignedInUser, body: Readable): Promise<MarkdownExportJob> {
    const id = randomUUID()
    const source = join(folder, `${id}.json`)
    const release = await acquireUpload(user.id)
    try {
      const order = await receive(user, body, source)
      const shown: MarkdownExportJob = { id, state: 'queued', current: 0, total: order.total }
      const job = { ...order, user, request, source, shown }
      jobs.set(id, job)
      void withSlot(user.id, () => run(job))
      return shown
    } catch (error) {
      await drop(source)
      throw error
    } finally {
      release()
    }
  }

  const drop = (source: string) => Promise.all([source, namesBeside(source)].map((path) => rm(path, { force: true })))

  function look(user: SignedInUser, id: string): MarkdownExportJob {
    const job = jobs.get(id)
    if (job?.user.id !== user.id) throw notFound()
    return job.shown
  }

  /** Writes the request to the disk and checks it at the same time. Only one note is in memory at once. */
  async function receive(user: SignedInUser, body: Readable, source: string): Promise<Order> {
    const order: Order = { total: 0, inlineImages: false, isFlat: false, filenameBase: '' }
    const meter = createJsonMeter(maxValues)
    let size = 0
    let headSize = 0
    let names: string[] = []
    let gathered = 0
    let namesSize = 0
    async function keepNames(): Promise<void> {
      await appendFile(namesBeside(source), names.join(''), { mode: 0o600 })
      names = []
      gathered = 0
    }
    const parser = createParser((record) => {
      check(user, record)
      const { id, title, notebookName } = record
      const line = `${JSON.stringify({ id, title, notebookName } satisfies Head)}\n`
      names.push(line)
      gathered += line.length
      namesSize += line.length
      if (namesSize > maxNames) throw tooMany()
      order.total += 1
      meter.startOver()
      count(-size)
    }, order)
    function count(bytes: number): void {
      size += bytes
      arriving += bytes
    }
    await pipeline(
      body,
      async function* (chunks: AsyncIterable<Buffer>) {
        let failure: unknown
        for await (const chunk of chunks) {
          // Reads to the end even after a failure, since clients only read the response then.
          if (failure) continue
          try {
            count(chunk.length)
            if (arriving > maxArriving && size > minCounted && arriving > size) throw tooMuchOfAll()
            const isFitting = meter.fits(chunk)
            headSize = meter.depth() > 1 ? 0 : headSize + chunk.length
            if (size > maxNoteSize || headSize > maxHeadSize || !isFitting) throw tooLarge()
            parser.write(chunk)
            if (gathered > maxGathered) await keepNames()
            yield chunk
          } catch (error) {
            failure = error
          }
        }
        if (failure) throw failure
      },
      createWriteStream(source, { mode: 0o600 }),
    ).finally(() => count(-size))
    if (!parser.isEnded || order.total === 0) throw unreadable()
    await keepNames()
    return order
  }

  function check(user: SignedInUser, { id }: ExportNoteRecord): void {
    const note = id ? findNote(db, id) : undefined
    if (note && access.rightsOn(user, note)?.mayDownload === false) throw forbidden()
  }

  async function run(job: Job): Promise<void> {
    const { shown, request, source, filenameBase } = job
    const target = join(folder, `${shown.id}.zip`)
    try {
      shown.state = 'building'
      const warnings = await pack(job, target)
      const filename = `${sanitizeFileName(filenameBase, '') || `sorna-note_${new Date().toISOString().slice(0, 10)}`}.zip`
      const file = { relativePath: `${shown.id}.zip`, discard: () => rm(target, { force: true }) }
      shown.downloadToken = stageDownload(files, { filename, folder, file }, job.user.id)
      Object.assign(shown, { filename, ...warnings, state: 'done' })
    } catch (error) {
      console.error('An export of notes has failed:', error)
      await rm(target, { force: true }).catch(() => {})
      Object.assign(shown, { message: errorAnswer(error as FastifyError, request).error, state: 'error' })
    } finally {
      await drop(source).catch(() => {})
      keep(job.user.id, () => jobs.delete(shown.id))
    }
  }

  async function pack(
    { user, request, source, isFlat, inlineImages, shown }: Job,
    target: string,
  ): Promise<Pick<MarkdownExportJob, 'warnings' | 'message'>> {
    const localize = localizerFor(request)
    const folders = createArchiveFolders()
    const top = createArchiveFolder('')
    const images = noImagesYet()
    const formats = formatCounter()
    const archived: ArchivedPlace[] = []
    const foldersOf = folderNames(user)

    /** Folder and path of each note, in their order. `linkedNotes`: by id. */
    const notePlaces: { home: ArchiveFolder; path: string }[] = []
    const linkedNotes = new Map<string, LinkedFile>()
    const pause = createYieldToMain()
    for await (const line of createInterface({ input: createReadStream(namesBeside(source)) })) {
      const { id, title, notebookName } = parseStoredJson<Head>(line)
      const home = isFlat ? top : folders.open(notebookName || localize({ en: 'Uncategorized', zh: '未分类' }))
      const name = home.nextNote(sanitizeFileName(title, localize({ en: 'Untitled note', zh: '无标题笔记' })))
      const path = folderOf(home) + name
      notePlaces.push({ home, path })
      if (id && !linkedNotes.has(id)) linkedNotes.set(id, { file: path, title })
      await pause()
    }

    async function* parts(): AsyncGenerator<ZipPart> {
      for await (const note of notesIn(source)) {
        formats.count(note.contentFormat)
        const { home, path } = notePlaces[shown.current] as (typeof notePlaces)[number]
        const place = folderOf(home)
        const above = foldersOf(note.id)
        function lose(src: string, error: string): void {
          images.failed += 1
          if (images.failures.length >= maxFailures) return
          images.failures.push({ src, noteId: note.id, noteTitle: note.title, error, phase: 'download' })
        }
        for (const { relPath, base64 } of note.inlineAssets) {
          if (home.placeAsset(relPath, relPath.slice('assets/'.length)) !== relPath) lose(relPath, 'name taken')
          else yield { name: place + relPath, bytes: Buffer.from(base64, 'base64') }
        }
        const places = new Map<string, string>()
        const seen = new Set<string>()
        const texts: string[] = []
        let forms = ''
        for (const piece of piecesOf(note.markdown)) {
          for (const mention of eachAttachment(piece)) {
            await pause()
            const { id } = mention
            if (seen.has(id) || !isBareAddress(mention)) continue
            seen.add(id)
            const known = home.pathOf(id)
            const file = known ? undefined : await fileFor(user, id, note.id)
            if (!known && !file) {
              lose(`/api/attachments/${id}`, 'HTTP 404')
              continue
            }
            if (file && inlineImages && file.mimeType.startsWith('image/')) {
              const bytes = await readFile(await files.localPath(id))
              places.set(id, `data:${file.mimeType};base64,${bytes.toString('base64')}`)
              images.ok += 1
              continue
            }
            if (file) {
              const relPath = home.placeAsset(id, sanitizeFileName(assetName(file), id))
              images.ok += 1
              yield { name: place + relPath, path: await files.localPath(id) }
            }
            places.set(id, addressOfAsset(home.pathOf(id) as string))
          }
          const withFiles = await replaceInSteps(piece, eachAttachment(piece), (mention) =>
            isBareAddress(mention) ? (places.get(mention.id) ?? `/api/attachments/${mention.id}`) : null,
          )
          const linked = await linkToFiles(withFiles, path, (id) => linkedNotes.get(id))
          texts.push(linked.text)
          forms += linked.forms
        }
        archived.push({
          id: note.id,
          title: note.title,
          file: path,
          folders: above.length > 0 ? above : [home.name || path],
          ...(forms && { links: forms }),
        })
        // As a stream, so that the next note is only read once this one is written.
        yield { name: path, open: () => Readable.from([Buffer.from(buildFrontMatter(note) + texts.join(''))]) }
        shown.current += 1
      }
      const scope = { scope: 'workspace', rootNotebookId: null, rootNotebookName: null } as const
      const content = { totalNotes: shown.total, notebooks: folders.counts(), imageStats: images }
      yield {
        name: 'metadata.json',
        bytes: metadataFile({ ...scope, ...content, formatStats: formats.stats, places: archived }),
      }
      if (images.failed > 0) yield { name: 'export-warnings.json', bytes: warningsFile(scope, images) }
    }

    await writeZip(target, parts())
    if (images.failed === 0) return {}
    const named = images.failures.slice(0, maxNamed).map(describeMissingFile)
    const count = images.failed
    const lead = localize({
      en: `${count === 1 ? '1 file is missing; its link was' : `${count} files are missing; their links were`} kept:`,
      zh: `有 ${count} 个文件无法导出，已保留原链接：`,
    })
    return { warnings: count, message: [lead, ...named, ...(count > maxNamed ? ['…'] : [])].join('\n') }
  }

  /** Names of the folders above a note, from the top, that the user may read. */
  function folderNames(user: SignedInUser): (noteId: string) => string[] {
    const known = new Map<string, string[]>()
    function namesTo(id: string | null | undefined): string[] {
      const folder = id ? findNotebook(db, id) : undefined
      if (!folder || !access.may(user, 'read', folder)) return []
      const names = known.get(folder.id) ?? [...namesTo(folder.parentId), folder.name]
      known.set(folder.id, names)
      return names
    }
    return (noteId) => namesTo(findNoteHead(db, noteId)?.notebookId)
  }

  /** The file if the user may download it, the note shows it and it exists. */
  async function fileFor(user: SignedInUser, id: string, noteId: string): Promise<StoredFile | undefined> {
    const file = findFile.get(id) as StoredFile | undefined
    if (!file || access.fileRight(user, id) !== 'download' || isOnlyNamed(db, 'noteId', noteId, id)) return undefined
    const found = await stat(await files.localPath(id)).catch(() => undefined)
    return found?.isFile() ? file : undefined
  }

  return { start, look }
}

const namesBeside = (source: string) => `${source}.names`

const folderOf = ({ name }: ArchiveFolder) => (name ? `${name}/` : '')

/** Validates a note. All fields except its text and its pictures have a maximum length. */
function recordOf(value: unknown): ExportNoteRecord {
  const input = inputOf(value)
  const markdown = textOf(input, 'markdown', anyLength)
  const title = textOf(input, 'title')
  if (title === undefined || markdown === undefined) throw unreadable()
  const fact = (name: string) => textOf(input, name, maxFactLength) ?? ''
  return {
    id: fact('id'),
    title: shortName(title),
    notebookName: shortName(textOf(input, 'notebookName') ?? ''),
    createdAt: fact('createdAt'),
    updatedAt: fact('updatedAt'),
    contentFormat: fact('contentFormat') as ContentFormat,
    markdown,
    inlineAssets: listOf(input, 'inlineAssets', maxValues).map((asset) => {
      const [relPath, base64] = [textOf(asset, 'relPath', maxPathLength) ?? '', textOf(asset, 'base64', anyLength)]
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

/** Calls `onNote` for each note of the stream, and stores the options of the request in `order`. */
function createParser(onNote: (record: ExportNoteRecord) => void, order?: Order): JSONParser {
  const paths = ['$.notes.*', '$.inlineImages', '$.layout', '$.filenameBase']
  const parser = new JSONParser({ paths, keepStack: false })
  parser.onError = (error) => {
    throw error instanceof HttpError ? error : unreadable()
  }
  parser.onValue = ({ value, key }) => {
    if (typeof key === 'number') onNote(recordOf(value))
    else if (order && key === 'inlineImages') order.inlineImages = value === true
    else if (order && key === 'layout') order.isFlat = value === 'flat'
    else if (order && key === 'filenameBase') order.filenameBase = shortName(String(value ?? ''))
  }
  return parser
}

async function* notesIn(source: string): AsyncGenerator<ExportNoteRecord> {
  let arrived: ExportNoteRecord[] = []
  const parser = createParser((record) => arrived.push(record))
  for await (const chunk of createReadStream(source)) {
    parser.write(chunk as Buffer)
    yield* arrived
    arrived = []
  }
}
