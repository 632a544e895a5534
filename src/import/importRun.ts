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
 * Shared by all imports of notes with files. Files can only be uploaded to an existing note: the note is stored first,
 * then `completeNote` adds the URLs of its files.
 *
 * `prefetchTexts` reads files ahead, `createNoteSender` sends notes and files, `reserveNoteIds` lets notes link to one
 * another, and `leftOut` describes missing files for `ImportReport`.
 */

type NoteText = Pick<ImportNote, 'content' | 'contentText' | 'contentFormat' | 'updatedAt'>

export interface CreatedNote extends NoteText {
  id: string
}

export interface PlacedNote {
  note: ImportNote
  /** Index among all notes of the import. */
  place: number
}

const maxWithFullText = 10_000_000
const maxPlainText = 1_000_000
/** Notes without files that are sent in one request. */
const maxBatchSize = 20
const maxRequests = 3
const readAhead = 50
const maxReadAhead = 2 ** 20
/** Ids of unconfirmed notes. The server may have stored them, so a retry sends them with the same ids. */
const unconfirmed = new Map<string, string[]>()
/** Ids of the notes of unfinished imports, by target, path and size. */
const reserved = new Map<string, string>()

export interface ImportedLink {
  path: string
  written: string
}

/**
 * Assigns ids to notes before they are stored, so that they can link to one another. A retry uses the same ids.
 * `target`: notebook and workspace of the import.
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
  const taken = new Set<string>()
  const stored = new Map<string, { created: CreatedNote; links: readonly ImportedLink[] }>()
  const addressOf = (path: string) => `note:${ids.get(path)}`
  return {
    addressOf,
    /** Returns the id of a path once: archives may contain the same path twice. */
    take(path: string): string | undefined {
      if (taken.has(path)) return undefined
      taken.add(path)
      return ids.get(path)
    },
    arrive(path: string, created: CreatedNote, links: readonly ImportedLink[]) {
      stored.set(path, { created, links })
    },
    /**
     * Call once all notes are stored. Adds titles to links without a label and resolves links to headings. Links to
     * notes that are neither stored nor `isAwaited` (a retry may store them) get back their original target: these are
     * returned, each with the path of the note that contains it.
     */
    async settleLinks(isAwaited: (path: string) => boolean = () => false): Promise<ImportedLink[]> {
      const found: ImportedLink[] = []
      const created = [...stored.values()].map((one) => one.created)
      const headings = await findHeadings(created.map(({ content }) => content).filter(namesHeading))
      for (const [from, { created, links }] of stored) {
        const missing = links.filter(({ path }) => ids.has(path) && !stored.has(path) && !isAwaited(path))
        const { content, contentFormat } = created
        const isUnnamed = contentFormat === 'tiptap-json' && hasUnnamedLinks(content)
        if (missing.length === 0 && !isUnnamed && !namesHeading(content)) continue
        found.push(...missing.map(({ written }) => ({ path: from, written })))
        await changeStoredText(created, async (text) => {
          const resolved = withHeadings(text, headings)
          const titled = isUnnamed ? JSON.stringify(await withLinkTitles(JSON.parse(resolved))) : resolved
          return missing.reduce((rest, { path, written }) => restoreTarget(rest, addressOf(path), written), titled)
        })
      }
      return found
    },
    release() {
      for (const key of keys) reserved.delete(key)
    },
  }
}

/** Restores the original target of a link. */
function restoreTarget(text: string, address: string, written: string): string {
  const target = encodeAddress(written)
  const links = findNoteLinkMarkup(text).filter(({ href }) => href.startsWith(address))
  const plain = links.reduceRight((rest, { from, to, alias }) => {
    const label = escapeLinkText(alias || vaultBaseName(written).replace(/\.md$/i, ''))
    return `${rest.slice(0, from)}[${label}](${target})${rest.slice(to)}`
  }, text)
  return plain.replace(new RegExp(`${address}(?:#blk:[\\w-]+)?`, 'g'), () => target)
}

/** Safe in Markdown, HTML and JSON. */
const encodeAddress = (written: string) =>
  encodeURI(written)
    .replaceAll('%25', '%')
    .replace(/[()]/g, (character) => `%${character.charCodeAt(0).toString(16)}`)

/** Changes the text of a stored note. Errors are logged, and the note stays as it is. */
export async function changeStoredText(
  { id, updatedAt }: Pick<CreatedNote, 'id' | 'updatedAt'>,
  change: (content: string) => string | Promise<string>,
): Promise<void> {
  try {
    const { content, contentText: before, contentFormat, version } = await api.getNote(id)
    const changed = await change(content)
    if (changed === content) return
    const contentText = contentFormat === 'tiptap-json' ? plainTextOf(changed) : before
    await api.updateNote(id, { content: changed, contentText, contentFormat, version, updatedAt })
  } catch (error) {
    console.warn(`[import] the links of ${id} stay as they are:`, error)
  }
}

/** Shortened for very long notes, since the size of a request is limited. Search then only finds their beginning. */
const plainTextOf = (content: string) =>
  richTextToPlainText(JSON.parse(content)).slice(0, content.length > maxWithFullText ? maxPlainText : undefined)

/** By default, notes go to their own folders in the current workspace. */
interface NoteTarget {
  notebookId?: string
  workspaceId?: string
}

/** Returns a function that stores a batch. All `total` notes keep their order, even if batches overtake one another. */
export function createNoteStore(total: number, { notebookId, workspaceId = getCurrentWorkspace() }: NoteTarget = {}) {
  /** `sortOrder` of the import's first note. Set by the first response. */
  let start: number | undefined
  let firstRequest: Promise<unknown> = Promise.resolve()

  function nameOf({ title, notebookPath, contentText }: ImportNote): string {
    return JSON.stringify([workspaceId, notebookId, notebookPath, title, contentText])
  }

  /** A list of ids, since several notes may be equal. */
  function keepId(note: ImportNote, id: string): void {
    const name = nameOf(note)
    unconfirmed.set(name, [...(unconfirmed.get(name) ?? []), id])
  }

  function takeId(note: ImportNote): string {
    const name = nameOf(note)
    const [id = randomUuid(), ...others] = unconfirmed.get(name) ?? []
    if (others.length > 0) unconfirmed.set(name, others)
    else unconfirmed.delete(name)
    return id
  }

  async function store(notes: readonly PlacedNote[]): Promise<CreatedNote[]> {
    // The first request determines `start`, which all others need.
    const before = firstRequest
    if (start === undefined) {
      const sent = before.then(() => send(notes))
      firstRequest = sent.catch(() => {})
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
        // After an error, the caller sends all of them again, including the first.
        if (created[0]?.id && !first.note.id) keepId(first.note, created[0].id)
        throw error
      }
    }
    const sent = notes.map(({ note, place }) => ({
      ...note,
      // See `plainTextOf`.
      ...(note.content.length > maxWithFullText && { contentText: note.contentText.slice(0, maxPlainText) }),
      id: note.id ?? takeId(note),
      ...(start !== undefined && { sortOrder: start + place }),
    }))
    const reserved = start === undefined ? total : undefined
    const answer = await api.importNotes(sent, notebookId, undefined, workspaceId, reserved).catch((error: unknown) => {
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

interface SenderEvents<T> {
  stored(sent: T, created: CreatedNote): void
  failed(sent: T, error: unknown): void
  /** The note is stored, but `file` is missing. Without `file`: the note doesn't show its files. */
  incomplete(sent: T, error: unknown, file?: VaultEntry): void
  uploading?(sent: T, file: VaultEntry, at: number, count: number): void
}

interface NoteWithFiles<T> {
  sent: T
  files: readonly VaultEntry[]
  text: string
  /** Converts the text. `addresses`: URLs of its files by path. */
  write(text: string, addresses: ReadonlyMap<string, string>): NoteText | Promise<NoteText>
}

/**
 * Sends notes while the page reads further files. Notes without files are sent in batches, others one by one with their
 * files. A rejected note or file doesn't affect the others.
 */
export function createNoteSender<T extends PlacedNote>(
  store: (notes: readonly T[]) => Promise<CreatedNote[]>,
  { stored, failed, incomplete, uploading }: SenderEvents<T>,
) {
  let waiting: T[] = []
  /** Current batch size. It grows from 1, so that the server has work from the start. */
  let batchSize = 1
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

  /** Stores the note, uploads its files to it, then adds their URLs to its text. */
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

  /** Starts the work, and waits while the maximum number of requests is running. */
  async function begin(work: Promise<void>): Promise<void> {
    const run: Promise<void> = work.finally(() => running.delete(run))
    running.add(run)
    if (running.size >= maxRequests) await Promise.race(running)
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
      if (waiting.length < batchSize) return
      batchSize = Math.min(2 * batchSize, maxBatchSize)
      await sendWaiting()
    },
    async end() {
      await sendWaiting()
      await Promise.all(running)
    },
  }
}

/** Whether the server has rejected these notes. Network errors, expired sessions and 403 affect the whole import. */
export function isRefusal(error: unknown): boolean {
  return classifyFailure(error) === 'rejected' && statusOf(error) !== 403
}

/** Whether a retry may succeed, since there was no response. It sends the note with the same id. */
export function isRetryableError(error: unknown): boolean {
  if (error instanceof UploadRequestError) return error.retryable
  // Excludes errors while reading a file.
  const isOfRequest = statusOf(error) !== undefined || error instanceof TypeError || isAbort(error)
  return isOfRequest && classifyFailure(error) !== 'rejected'
}

/** Saves the note's final text. Retries after a version conflict, unless the text was edited in the meantime. */
export async function completeNote(created: CreatedNote, text: NoteText): Promise<void> {
  const save = (version: number) => api.updateNote(created.id, { ...text, version })
  try {
    // Version 1 is the note as it was created. Fails if an earlier attempt or the user has changed it.
    await save(1)
  } catch (error) {
    const current = await api.getNote(created.id).catch(() => undefined)
    if (!current || isWrittenIn(current, created)) throw error
    await save(current.version)
  }
}

/** Replaces `data:` images by the files that the server has made of them, so that they aren't stored again. */
async function withStoredPictures(text: string, { id }: CreatedNote): Promise<string> {
  const pictures = listPictureData(text)
  if (pictures.length === 0) return text
  const addresses = (await api.getNote(id)).content.match(/\/api\/attachments\/[\w-]+/g) ?? []
  return addresses.length === pictures.length ? replacePictureData(text, (_, index) => addresses[index]) : text
}

/** Rich text with a paragraph for each line. */
export function plainDocument(text: string): string {
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  const content = lines.map((line) => ({ type: 'paragraph', content: [{ type: 'text', text: line }] }))
  return JSON.stringify({ type: 'doc', content: content.length > 0 ? content : [{ type: 'paragraph' }] })
}

/** Deletes a note whose file could not be uploaded, unless the user has edited it. */
export async function dropUnfinished(created: CreatedNote): Promise<void> {
  const current = await api.getNote(created.id)
  if (!isWrittenIn(current, created)) await api.deleteNote(created.id)
}

const isWrittenIn = (current: Note, created: CreatedNote) => current.content !== created.content

/** Replaces characters that are invalid in file names, and removes folders. */
export function safeUploadFileName(name: string): string {
  const plain = name.split(/[\\/]/).at(-1) ?? ''
  // biome-ignore lint/suspicious/noControlCharactersInRegex: names from archives may hold them
  return plain.replace(/[\u0000-\u001f\u007f<>:"|?*]+/g, '_') || 'file'
}

export function importedText({ noteCount, attachmentCount }: { noteCount: number; attachmentCount: number }): string {
  return t('importRun.notesImportedFiles', { noteCount, attachmentCount })
}

/** Lines of the import report: the file or reference, and why it is missing. */
export const leftOut = {
  unused: (path: string) => `${path}: ${t('importRun.shownNowhere')}`,
  refused: (path: string, isOutside = false) => `${path}: ${t(isOutside ? 'importRun.outside' : 'importRun.tooLarge')}`,
  missing: (path: string, target: string) => `${path} → ${target}`,
}

/** Asks for confirmation if the page is closed while `run` is running. */
export async function askBeforeLeaving<T>(run: () => Promise<T>): Promise<T> {
  const ask = (event: BeforeUnloadEvent) => event.preventDefault()
  window.addEventListener('beforeunload', ask)
  try {
    return await run()
  } finally {
    window.removeEventListener('beforeunload', ask)
  }
}

/** Returns a function that reads the text of an item, and starts reading the next 50. Each text can be read once. */
export function prefetchTexts<T extends { size: number }>(
  items: readonly T[],
  read: (item: T) => Promise<string>,
): (index: number) => Promise<string> {
  const started = new Map<number, Promise<string>>()
  return (index) => {
    for (let next = index; next < Math.min(items.length, index + readAhead); next += 1) {
      const item = items[next] as T
      // Large files would take too much memory.
      if (started.has(next) || (next > index && item.size > maxReadAhead)) continue
      const text = read(item)
      // Avoids an unhandled rejection. The caller gets the error when it asks for this text.
      text.catch(() => {})
      started.set(next, text)
    }
    const text = started.get(index) as Promise<string>
    started.delete(index)
    return text
  }
}

/** For sorting files by path, with numbers in numeric order. */
export const comparePaths = new Intl.Collator('zh', { numeric: true }).compare
