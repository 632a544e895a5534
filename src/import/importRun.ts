import { api } from '@/api'
import { isAbort } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import type { ImportNote } from '@/api/importBatches'
import type { Note } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { UploadRequestError } from '@/api/upload'
import { escapeLinkText } from '@/content/fileLinks'
import { hasUnnamedLinks, withLinkTitles } from '@/content/linkTitles'
import { richTextToPlainText } from '@/content/noteBlocks'
import { findNoteLinkMarkup } from '@/content/noteLink'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { listPictureData, replacePictureData } from '@/lib/pictureData'
import { randomUuid } from '@/lib/randomUuid'
import { findHeadings, namesHeading, withHeadings } from './headingLinks'
import { openVaultFile, type VaultEntry } from './obsidian/scanVault'
import { vaultBaseName, vaultMimeType } from './obsidian/vaultPaths'
import './texts'

/*
 * What the imports share that bring notes together with files. A file can only be uploaded to a note, so the note is
 * there first; `completeNote` puts in what names its files.
 *
 * `prefetchTexts` reads the files ahead, `createNoteSender` brings the notes, `reserveNoteIds` lets them name one another, and
 * `leftOut` names what stays behind, which `ImportReport` shows.
 */

type NoteText = Pick<ImportNote, 'content' | 'contentText' | 'contentFormat' | 'updatedAt'>

export interface CreatedNote extends NoteText {
  id: string
}

export interface PlacedNote {
  note: ImportNote
  /** Among all of the import. */
  place: number
}

const maxWithWords = 10_000_000
const maxWords = 1_000_000
/** Notes without files travel together. */
const maxTogether = 20
const maxAtOnce = 3
const readAhead = 50
const maxReadAhead = 2 ** 20
/**
 * The ids of notes whose list was sent without an answer. The server may have stored them all the same, so another try
 * sends them under the same ids.
 */
const unanswered = new Map<string, string[]>()
/** Ids under which notes are being sent, until all of their import have arrived. */
const reserved = new Map<string, string>()

/** Between notes that come together. */
export interface ImportedLink {
  /** Of the note at the other end. */
  path: string
  /** As its writer has named it. */
  written: string
}

/**
 * Notes that arrive together name one another by ids that they have before they are stored. Another try sends each under
 * the same one. `target`: where all of them go.
 */
export function reserveNoteIds(target: readonly unknown[], notes: readonly { path: string; size: number }[]) {
  const ids = new Map<string, string>()
  const keys = notes.map(({ path, size }) => {
    const key = JSON.stringify([...target, path, size])
    const id = reserved.get(key) ?? randomUuid()
    reserved.set(key, id)
    ids.set(path, id)
    return key
  })
  const given = new Set<string>()
  const arrived = new Map<string, { created: CreatedNote; links: readonly ImportedLink[] }>()
  const addressOf = (path: string) => `note:${ids.get(path)}`
  return {
    addressOf,
    /** Archives may hold two files of one path. */
    take(path: string): string | undefined {
      if (given.has(path)) return undefined
      given.add(path)
      return ids.get(path)
    },
    arrive(path: string, created: CreatedNote, links: readonly ImportedLink[]) {
      arrived.set(path, { created, links })
    },
    /**
     * Once all have arrived: links without words of their own get the titles of their notes, those to headings find their
     * blocks, and those to notes that never came read as they were written. Answers in which notes these stand.
     */
    async settleLinks(isAwaited: (path: string) => boolean = () => false): Promise<ImportedLink[]> {
      const found: ImportedLink[] = []
      const created = [...arrived.values()].map((one) => one.created)
      const headings = await findHeadings(created.map(({ content }) => content).filter(namesHeading))
      for (const [from, { created, links }] of arrived) {
        const dead = links.filter(({ path }) => ids.has(path) && !arrived.has(path) && !isAwaited(path))
        const { content, contentFormat } = created
        const isUnnamed = contentFormat === 'tiptap-json' && hasUnnamedLinks(content)
        if (dead.length === 0 && !isUnnamed && !namesHeading(content)) continue
        found.push(...dead.map(({ written }) => ({ path: from, written })))
        await changeStoredText(created, async (text) => {
          const led = withHeadings(text, headings)
          const named = isUnnamed ? JSON.stringify(await withLinkTitles(JSON.parse(led))) : led
          return dead.reduce((rest, { path, written }) => asWritten(rest, addressOf(path), written), named)
        })
      }
      return found
    },
    release() {
      for (const key of keys) reserved.delete(key)
    },
  }
}

/** Takes a link back that leads nowhere. */
function asWritten(text: string, address: string, written: string): string {
  const target = encodeAddress(written)
  const links = findNoteLinkMarkup(text).filter(({ href }) => href.startsWith(address))
  const plain = links.reduceRight((rest, { from, to, alias }) => {
    const words = escapeLinkText(alias || vaultBaseName(written).replace(/\.md$/i, ''))
    return `${rest.slice(0, from)}[${words}](${target})${rest.slice(to)}`
  }, text)
  return plain.replace(new RegExp(`${address}(?:#blk:[\\w-]+)?`, 'g'), () => target)
}

/** Fits into Markdown, HTML and JSON. */
const encodeAddress = (written: string) =>
  encodeURI(written)
    .replaceAll('%25', '%')
    .replace(/[()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)

/** Of a note that has arrived. One that can't be changed stays as it is. */
export async function changeStoredText(
  { id, updatedAt }: Pick<CreatedNote, 'id' | 'updatedAt'>,
  change: (content: string) => string | Promise<string>,
): Promise<void> {
  try {
    const { content, contentText: before, contentFormat, version } = await api.getNote(id)
    const changed = await change(content)
    if (changed === content) return
    const contentText = contentFormat === 'tiptap-json' ? wordsOf(changed) : before
    await api.updateNote(id, { content: changed, contentText, contentFormat, version, updatedAt })
  } catch (error) {
    console.warn(`[import] the links of ${id} stay as they are:`, error)
  }
}

/** The longest texts leave little room beside them; search knows their first words. */
const wordsOf = (content: string) =>
  richTextToPlainText(JSON.parse(content)).slice(0, content.length > maxWithWords ? maxWords : undefined)

/** Where they go, when not below the folders that they bring in the workspace that is open at the beginning. */
interface NoteTarget {
  notebookId?: string
  workspaceId?: string
}

/** Stores notes one list after the other, each in its place among `total`. */
export function createNoteStore(total: number, { notebookId, workspaceId = getCurrentWorkspace() }: NoteTarget = {}) {
  /** Where the server has put the first place of all. */
  let start: number | undefined
  let beginning: Promise<unknown> = Promise.resolve()

  function nameOf({ title, notebookPath, contentText }: ImportNote): string {
    return JSON.stringify([workspaceId, notebookId, notebookPath, title, contentText])
  }

  /** Several notes may read the same. */
  function keepId(note: ImportNote, id: string): void {
    const name = nameOf(note)
    unanswered.set(name, [...(unanswered.get(name) ?? []), id])
  }

  function takeId(note: ImportNote): string {
    const name = nameOf(note)
    const [id = randomUuid(), ...others] = unanswered.get(name) ?? []
    if (others.length > 0) unanswered.set(name, others)
    else unanswered.delete(name)
    return id
  }

  /** Throws unless every one of them is stored. */
  async function store(notes: readonly PlacedNote[]): Promise<CreatedNote[]> {
    // All others take their places from the first answer.
    const before = beginning
    if (start === undefined) {
      const sent = before.then(() => send(notes))
      beginning = sent.catch(() => {})
      return sent
    }
    return send(notes)
  }

  async function send(notes: readonly PlacedNote[]): Promise<CreatedNote[]> {
    const [first, ...others] = notes
    if (start === undefined && first && others.length > 0) {
      const created = await send([first])
      try {
        return [...created, ...(await send(others))]
      } catch (error) {
        // The caller takes none of them for stored, and sends this one again, too.
        if (created[0]?.id && !first.note.id) keepId(first.note, created[0].id)
        throw error
      }
    }
    const sent = notes.map(({ note, place }) => ({
      ...note,
      // The longest texts leave little room beside them; search knows their first words.
      ...(note.content.length > maxWithWords && { contentText: note.contentText.slice(0, maxWords) }),
      id: note.id ?? takeId(note),
      ...(start !== undefined && { sortOrder: start + place }),
    }))
    const room = start === undefined ? total : undefined
    const answer = await api.importNotes(sent, notebookId, undefined, workspaceId, room).catch((error: unknown) => {
      for (const [at, note] of sent.entries()) if (!notes[at]?.note.id) keepId(note, note.id)
      throw error
    })
    if (!answer.success || answer.notes.length < notes.length) throw new Error(t('importRun.notStored'))
    const order = answer.notes[0]?.sortOrder
    if (order !== undefined && first) start ??= order - first.place
    return notes.map(({ note }, index) => ({ ...note, id: answer.notes[index]?.id ?? '' }))
  }

  return store
}

interface SenderTold<T> {
  stored(sent: T, created: CreatedNote): void
  failed(sent: T, error: unknown): void
  /** The note is there, but not this file, or none of them is shown in it. */
  incomplete(sent: T, error: unknown, file?: VaultEntry): void
  uploading?(sent: T, file: VaultEntry, at: number, count: number): void
}

interface NoteWithFiles<T> {
  sent: T
  files: readonly VaultEntry[]
  /** As it was read. */
  text: string
  /** Makes the note's text of it, with the addresses of its files, by their paths. */
  write(text: string, addresses: ReadonlyMap<string, string>): NoteText | Promise<NoteText>
}

/**
 * Brings notes to the server while the page reads on: those without files in lists, each with files by work of its own.
 * One that the server refuses costs only itself, and so does a file.
 */
export function createNoteSender<T extends PlacedNote>(
  store: (notes: readonly T[]) => Promise<CreatedNote[]>,
  { stored, failed, incomplete, uploading }: SenderTold<T>,
) {
  let waiting: T[] = []
  /** Few at first: these take the page the longest, and the server would wait for twenty. */
  let together = 1
  const running = new Set<Promise<void>>()

  async function deliver(notes: readonly T[]): Promise<void> {
    try {
      const created = await store(notes)
      for (const [at, note] of notes.entries()) stored(note, created[at] as CreatedNote)
    } catch (error) {
      if (notes.length > 1 && isRefusal(error)) for (const note of notes) await deliver([note])
      else for (const note of notes) failed(note, error)
    }
  }

  /** A file can only be uploaded to a note, so the note is there first. */
  async function deliverWithFiles({ sent, files, text, write }: NoteWithFiles<T>): Promise<void> {
    try {
      const [created] = await store([sent])
      if (!created) return
      try {
        const addresses = await upload(sent, created, files)
        if (addresses.size > 0) {
          const whole = await write(await withStoredPictures(text, created), addresses)
          await completeNote(created, { ...whole, updatedAt: sent.note.updatedAt })
        }
      } catch (error) {
        if (isRetryableError(error)) throw error
        incomplete(sent, error)
      }
      stored(sent, created)
    } catch (error) {
      failed(sent, error)
    }
  }

  async function upload(sent: T, { id }: CreatedNote, files: readonly VaultEntry[]): Promise<Map<string, string>> {
    const addresses = new Map<string, string>()
    for (const [index, entry] of files.entries()) {
      const { fileName, vaultPath, lastModified } = entry
      uploading?.(sent, entry, index + 1, files.length)
      try {
        const content = await openVaultFile(entry)
        const type = content.type || vaultMimeType(fileName)
        const options = { type, lastModified: lastModified || Date.now() }
        const { url } = await api.attachments.upload(id, new File([content], safeUploadFileName(fileName), options))
        if (!url) throw new Error(t('importRun.noAddress'))
        addresses.set(vaultPath, url)
      } catch (error) {
        if (isRetryableError(error)) throw error
        incomplete(sent, error, entry)
      }
    }
    return addresses
  }

  /** Goes on as soon as there is room for more. */
  async function begin(work: Promise<void>): Promise<void> {
    const run: Promise<void> = work.finally(() => running.delete(run))
    running.add(run)
    if (running.size >= maxAtOnce) await Promise.race(running)
  }

  async function sendWaiting(): Promise<void> {
    const notes = waiting
    waiting = []
    if (notes.length > 0) await begin(deliver(notes))
  }

  return {
    addWithFiles: (note: NoteWithFiles<T>) => begin(deliverWithFiles(note)),
    async add(note: T) {
      waiting.push(note)
      if (waiting.length < together) return
      together = Math.min(2 * together, maxTogether)
      await sendWaiting()
    },
    async end() {
      await sendWaiting()
      await Promise.all(running)
    },
  }
}

/** Of these very notes: a lost line or an ended session would stop any. */
export function isRefusal(error: unknown): boolean {
  return classifyFailure(error) === 'rejected' && statusOf(error) !== 403
}

/** The server could not be asked, so another try may go through. It sends the same note under the same id. */
export function isRetryableError(error: unknown): boolean {
  if (error instanceof UploadRequestError) return error.retryable
  // A file that can't be read is no failed request.
  const isOfRequest = statusOf(error) !== undefined || error instanceof TypeError || isAbort(error)
  return isOfRequest && classifyFailure(error) !== 'rejected'
}

/** The note's final text. Once more on top of what the server has by now, unless somebody has written there. */
export async function completeNote(created: CreatedNote, text: NoteText): Promise<void> {
  const save = (version: number) => api.updateNote(created.id, { ...text, version })
  try {
    // As it was made. An earlier try may have stored it, and somebody may have written there since.
    await save(1)
  } catch (error) {
    const current = await api.getNote(created.id).catch(() => undefined)
    if (!current || isWrittenIn(current, created)) throw error
    await save(current.version)
  }
}

/** The server has made files of the pictures in a text. They stay files when that text is saved again. */
async function withStoredPictures(text: string, { id }: CreatedNote): Promise<string> {
  const pictures = listPictureData(text)
  if (pictures.length === 0) return text
  const addresses = (await api.getNote(id)).content.match(/\/api\/attachments\/[\w-]+/g) ?? []
  return addresses.length === pictures.length ? replacePictureData(text, (_, index) => addresses[index]) : text
}

/** The last resort for a text that no conversion takes. */
export function plainDocument(text: string): string {
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  const content = lines.map((line) => ({ type: 'paragraph', content: [{ type: 'text', text: line }] }))
  return JSON.stringify({ type: 'doc', content: content.length > 0 ? content : [{ type: 'paragraph' }] })
}

/** A note that would only say that its file was on its way. */
export async function dropUnfinished(created: CreatedNote): Promise<void> {
  const current = await api.getNote(created.id)
  if (!isWrittenIn(current, created)) await api.deleteNote(created.id)
}

const isWrittenIn = (current: Note, created: CreatedNote) => current.content !== created.content

/** The name that a file is uploaded under. */
export function safeUploadFileName(name: string): string {
  const plain = name.split(/[\\/]/).at(-1) ?? ''
  // biome-ignore lint/suspicious/noControlCharactersInRegex: names from archives may hold them
  return plain.replace(/[\u0000-\u001f\u007f<>:"|?*]+/g, '_') || 'file'
}

export function importedText({ noteCount, attachmentCount }: { noteCount: number; attachmentCount: number }): string {
  return t('importRun.notesImportedFiles', { noteCount, attachmentCount })
}

/** How every import names what it left out: the thing, and why. */
export const leftOut = {
  unused: (path: string) => `${path}: ${t('importRun.shownNowhere')}`,
  refused: (path: string, isOutside = false) => `${path}: ${t(isOutside ? 'importRun.outside' : 'importRun.tooLarge')}`,
  missing: (path: string, target: string) => `${path} → ${target}`,
}

/** Whoever closes the page in the middle is asked first, wherever in it they are. */
export async function askBeforeLeaving<T>(run: () => Promise<T>): Promise<T> {
  const ask = (event: BeforeUnloadEvent) => event.preventDefault()
  window.addEventListener('beforeunload', ask)
  try {
    return await run()
  } finally {
    window.removeEventListener('beforeunload', ask)
  }
}

/**
 * Texts of files, each asked for a little before its turn: the way to the disk takes longer than the reading. Nobody keeps
 * them afterwards.
 */
export function prefetchTexts<T extends { size: number }>(
  items: readonly T[],
  read: (item: T) => Promise<string>,
): (index: number) => Promise<string> {
  const asked = new Map<number, Promise<string>>()
  return (index) => {
    for (let next = index; next < Math.min(items.length, index + readAhead); next += 1) {
      const item = items[next] as T
      // Large ones take memory, and the way to them matters little.
      if (asked.has(next) || (next > index && item.size > maxReadAhead)) continue
      const text = read(item)
      // Whoever takes its turn hears of a failure.
      text.catch(() => {})
      asked.set(next, text)
    }
    const text = asked.get(index) as Promise<string>
    asked.delete(index)
    return text
  }
}

/** Pickers and archives tell files in any order; people see them by name. */
export const comparePaths = new Intl.Collator('zh', { numeric: true }).compare
