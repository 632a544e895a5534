import { api } from '@/api'
import { isAbort } from '@/api/callServer'
import { classifyFailure } from '@/api/failures'
import type { ImportNote } from '@/api/importBatches'
import type { ContentFormat, Note } from '@/api/records'
import { getCurrentWorkspace } from '@/api/session'
import { UploadRequestError } from '@/api/upload'
import { escapeLinkText } from '@/content/linkText'
import { hasUnnamedLinks, withLinkTitles } from '@/content/linkTitles'
import { richTextToPlainText } from '@/content/noteBlocks'
import { findNoteLinkMarkup } from '@/content/noteLink'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { listPictureData, replacePictureData } from '@/lib/pictureData'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope } from '@/offline'
import { hasHeadingLink, replaceHeadingLinks, resolveHeadingLinks } from './headingLinks'
import { openVaultFile, type VaultEntry } from './obsidian/scanVault'
import { vaultBaseName, vaultMimeType } from './obsidian/vaultPaths'
import { reserveIds } from './unfinishedImports'
import './texts'

/*
 * Shared by all imports of notes with files. Files can only be uploaded to an existing note: the note is stored first,
 * then `completeNote` adds the URLs of its files.
 *
 * `prefetchTexts` reads files ahead, `createNoteSender` sends notes and files, `reserveNoteIds` lets notes link to one
 * another, and `missingFileLines` describes missing files for `ImportReport`.
 */

type NoteText = Pick<ImportNote, 'content' | 'contentText' | 'contentFormat' | 'updatedAt'>

export interface CreatedNote extends NoteText {
  id: string
  /** 1, unless an earlier attempt has stored the note. */
  version: number
}

export interface PositionedNote {
  note: ImportNote
  /** Index among all notes of the import. */
  place: number
}

const maxFullTextLength = 10_000_000
const plainTextLimit = 1_000_000
/** Notes without files that are sent in one request. */
const maxBatchSize = 20
const maxRequests = 3
const prefetchCount = 50
const fileUrl = /\/api\/attachments\/[\da-f-]{36}/y
const maxPrefetchSize = 2 ** 20
/** Ids of unconfirmed notes. The server may have stored them, so a retry sends them with the same ids. */
const unconfirmedIds = new Map<string, string[]>()

export interface ImportedLink {
  path: string
  originalTarget: string
}

interface ReservationTarget {
  workspaceId: string
  /** The target folder or its name. */
  folder: string | undefined
  format: ContentFormat | undefined
}

/**
 * Assigns ids to notes before they are stored, so that they can link to one another. A retry uses the same ids until all
 * notes are released, also after the window was closed.
 */
export async function reserveNoteIds(
  { workspaceId, folder, format }: ReservationTarget,
  notes: readonly { path: string; size: number; lastModified?: number }[],
) {
  const target = [getOfflineScope(), workspaceId, folder, format]
  const keyOf = ({ path, size, lastModified }: (typeof notes)[number]) =>
    JSON.stringify([...target, path, size, lastModified])
  const reserved = await reserveIds(notes.map(keyOf), workspaceId)
  const ids = new Map(notes.map((note) => [note.path, reserved.ids.get(keyOf(note)) as string]))
  const takenPaths = new Set<string>()
  const stored = new Map<string, { created: CreatedNote; links: readonly ImportedLink[] }>()
  const urlOf = (path: string) => `note:${ids.get(path)}`
  return {
    urlOf,
    /** Returns the id of a path once: archives may contain the same path twice. */
    takeId(path: string): string | undefined {
      if (takenPaths.has(path)) return undefined
      takenPaths.add(path)
      return ids.get(path)
    },
    addStored(path: string, created: CreatedNote, links: readonly ImportedLink[]) {
      stored.set(path, { created, links })
    },
    /**
     * Call once all notes are stored. Links to notes that are missing and not `isExpected` get back their original
     * target: these are returned, each with the path of the note that contains it.
     */
    async completeLinks(isExpected: (path: string) => boolean = () => false): Promise<ImportedLink[]> {
      const unresolvedLinks: ImportedLink[] = []
      const created = [...stored.values()].map((one) => one.created)
      const headings = await resolveHeadingLinks(created.map(({ content }) => content).filter(hasHeadingLink))
      for (const [from, { created, links }] of stored) {
        const missing = links.filter(({ path }) => ids.has(path) && !stored.has(path) && !isExpected(path))
        const { content, contentFormat } = created
        const isUnnamed = contentFormat === 'tiptap-json' && hasUnnamedLinks(content)
        if (missing.length === 0 && !isUnnamed && !hasHeadingLink(content)) continue
        unresolvedLinks.push(...missing.map(({ originalTarget }) => ({ path: from, originalTarget })))
        await changeStoredText(created, async (text) => {
          const resolved = replaceHeadingLinks(text, headings)
          const titled = isUnnamed ? JSON.stringify(await withLinkTitles(JSON.parse(resolved))) : resolved
          return missing.reduce(
            (rest, { path, originalTarget }) => restoreTarget(rest, urlOf(path), originalTarget),
            titled,
          )
        })
      }
      return unresolvedLinks
    },
    /** Call at the end of the import. `paths`: the notes that are stored, by default all. */
    releaseIds(paths: Iterable<string> = ids.keys()): Promise<void> {
      const finishedPaths = new Set(paths)
      return reserved.release(notes.filter(({ path }) => finishedPaths.has(path)).map(keyOf))
    },
  }
}

function restoreTarget(text: string, url: string, originalTarget: string): string {
  const target = encodeTarget(originalTarget)
  const links = findNoteLinkMarkup(text).filter(({ href }) => href.startsWith(url))
  const plain = links.reduceRight((rest, { from, to, alias }) => {
    const label = escapeLinkText(alias || vaultBaseName(originalTarget).replace(/\.md$/i, ''))
    return `${rest.slice(0, from)}[${label}](${target})${rest.slice(to)}`
  }, text)
  return plain.replace(new RegExp(`${url}(?:#blk:[\\w-]+)?`, 'g'), () => target)
}

/** Safe in Markdown, HTML and JSON. */
const encodeTarget = (originalTarget: string) =>
  encodeURI(originalTarget)
    .replaceAll('%25', '%')
    .replace(/[()]/g, (character) => `%${character.charCodeAt(0).toString(16)}`)

/** Changes the text of a stored note. Errors are logged, and the note stays as it is. */
export async function changeStoredText(
  { id, updatedAt }: Pick<CreatedNote, 'id' | 'updatedAt'>,
  change: (content: string) => string | Promise<string>,
): Promise<void> {
  try {
    const { content, contentText: previousText, contentFormat, version } = await api.getNote(id)
    const changed = await change(content)
    if (changed === content) return
    const contentText = contentFormat === 'tiptap-json' ? limitedPlainText(changed) : previousText
    await api.updateNote(id, { content: changed, contentText, contentFormat, version, updatedAt })
  } catch (error) {
    console.warn(`[import] the links of ${id} stay as they are:`, error)
  }
}

/** Shortened for very long notes, since the size of a request is limited. Search then only finds their beginning. */
const limitedPlainText = (content: string) =>
  richTextToPlainText(JSON.parse(content)).slice(0, content.length > maxFullTextLength ? plainTextLimit : undefined)

/** By default, notes go to their own folders in the current workspace. */
interface NoteTarget {
  notebookId?: string
  workspaceId?: string
}

/** Returns a function that stores a batch. All `total` notes keep their order, even if batches overtake one another. */
export function createNoteStore(total: number, { notebookId, workspaceId = getCurrentWorkspace() }: NoteTarget = {}) {
  /** `sortOrder` of the import's first note. Set by the first response. */
  let firstSortOrder: number | undefined
  let firstRequest: Promise<unknown> = Promise.resolve()

  function createKey({ title, notebookPath, contentText }: ImportNote): string {
    return JSON.stringify([workspaceId, notebookId, notebookPath, title, contentText])
  }

  /** A list of ids, since several notes may be equal. */
  function rememberId(note: ImportNote, id: string): void {
    const key = createKey(note)
    unconfirmedIds.set(key, [...(unconfirmedIds.get(key) ?? []), id])
  }

  function takeId(note: ImportNote): string {
    const key = createKey(note)
    const [id = randomUuid(), ...others] = unconfirmedIds.get(key) ?? []
    if (others.length > 0) unconfirmedIds.set(key, others)
    else unconfirmedIds.delete(key)
    return id
  }

  async function store(notes: readonly PositionedNote[]): Promise<CreatedNote[]> {
    // The first request determines `firstSortOrder`, which all others need.
    const previousRequest = firstRequest
    if (firstSortOrder === undefined) {
      const sent = previousRequest.then(() => send(notes))
      firstRequest = sent.catch(() => {})
      return sent
    }
    return send(notes)
  }

  async function send(notes: readonly PositionedNote[]): Promise<CreatedNote[]> {
    const [first, ...others] = notes
    if (firstSortOrder === undefined && first && others.length > 0) {
      const created = await send([first])
      try {
        return [...created, ...(await send(others))]
      } catch (error) {
        // After an error, the caller sends all of them again, including the first.
        if (created[0]?.id && !first.note.id) rememberId(first.note, created[0].id)
        throw error
      }
    }
    const sent = notes.map(({ note, place: position }) => ({
      ...note,
      // See `limitedPlainText`.
      ...(note.content.length > maxFullTextLength && {
        contentText: note.contentText.slice(0, plainTextLimit),
      }),
      id: note.id ?? takeId(note),
      ...(firstSortOrder !== undefined && { sortOrder: firstSortOrder + position }),
    }))
    const reserved = firstSortOrder === undefined ? total : undefined
    const answer = await api.importNotes(sent, notebookId, undefined, workspaceId, reserved).catch((error: unknown) => {
      for (const [index, note] of sent.entries()) if (!notes[index]?.note.id) rememberId(note, note.id)
      throw error
    })
    if (!answer.success || answer.notes.length < notes.length) throw new Error(t('importRun.notStored'))
    const order = answer.notes[0]?.sortOrder
    if (order !== undefined && first) firstSortOrder ??= order - first.place
    return notes.map(({ note }, index) => {
      const { id = '', version = 1 } = answer.notes[index] ?? {}
      return { ...note, id, version }
    })
  }

  return store
}

interface SenderEvents<T> {
  onStored(sent: T, created: CreatedNote): void
  onFailed(sent: T, error: unknown): void
  /** The note is stored, but `file` is missing. Without `file`: the note doesn't show its files. */
  onIncomplete(sent: T, error: unknown, file?: VaultEntry): void
  onUploading?(sent: T, file: VaultEntry, fileNumber: number, count: number): void
}

interface NoteWithFiles<T> {
  sent: T
  files: readonly VaultEntry[]
  /** Converts the note's text with the URLs of its files. */
  convertText(urls: ReadonlyMap<string, string>): NoteText | Promise<NoteText>
}

/** Sends notes while the page reads further files, in batches or with files. A rejected one doesn't affect others. */
export function createNoteSender<T extends PositionedNote>(
  store: (notes: readonly T[]) => Promise<CreatedNote[]>,
  { onStored, onFailed, onIncomplete, onUploading }: SenderEvents<T>,
) {
  let pendingNotes: T[] = []
  /** Current batch size. It grows from 1, so that the server has work from the start. */
  let batchSize = 1
  const running = new Set<Promise<void>>()

  async function sendNotes(notes: readonly T[]): Promise<void> {
    try {
      const created = await store(notes)
      for (const [index, note] of notes.entries()) onStored(note, created[index] as CreatedNote)
    } catch (error) {
      if (notes.length > 1 && isRejectedByServer(error)) for (const note of notes) await sendNotes([note])
      else for (const note of notes) onFailed(note, error)
    }
  }

  async function sendNoteWithFiles({ sent, files, convertText }: NoteWithFiles<T>): Promise<void> {
    try {
      const [created] = await store([sent])
      if (!created) return
      try {
        const urls = (await hasFiles(created)) ? new Map() : await upload(sent, created, files)
        if (urls.size > 0) {
          const finalText = await convertText(urls)
          const content = await replaceStoredImages(finalText.content, created)
          await completeNote(created, { ...finalText, content, updatedAt: sent.note.updatedAt })
        }
      } catch (error) {
        if (isRetryableError(error)) throw error
        onIncomplete(sent, error)
      }
      onStored(sent, created)
    } catch (error) {
      onFailed(sent, error)
    }
  }

  async function upload(sent: T, { id }: CreatedNote, files: readonly VaultEntry[]): Promise<Map<string, string>> {
    const urls = new Map<string, string>()
    for (const [index, entry] of files.entries()) {
      const { fileName, vaultPath, lastModified } = entry
      onUploading?.(sent, entry, index + 1, files.length)
      try {
        const content = await openVaultFile(entry)
        const type = content.type || vaultMimeType(fileName)
        const options = { type, lastModified: lastModified || Date.now() }
        const { url } = await api.attachments.upload(id, new File([content], safeUploadFileName(fileName), options))
        if (!url) throw new Error(t('importRun.noAddress'))
        urls.set(vaultPath, url)
      } catch (error) {
        if (isRetryableError(error)) throw error
        onIncomplete(sent, error, entry)
      }
    }
    return urls
  }

  /** Registers a request that has started, and waits while the maximum number is running. */
  async function runLimited(request: Promise<void>): Promise<void> {
    const run: Promise<void> = request.finally(() => running.delete(run))
    running.add(run)
    if (running.size >= maxRequests) await Promise.race(running)
  }

  async function sendPending(): Promise<void> {
    const notes = pendingNotes
    pendingNotes = []
    if (notes.length > 0) await runLimited(sendNotes(notes))
  }

  return {
    addWithFiles: (note: NoteWithFiles<T>) => runLimited(sendNoteWithFiles(note)),
    async add(note: T) {
      pendingNotes.push(note)
      if (pendingNotes.length < batchSize) return
      batchSize = Math.min(2 * batchSize, maxBatchSize)
      await sendPending()
    },
    async end() {
      await sendPending()
      await Promise.all(running)
    },
  }
}

/** Whether the server has rejected these notes. Network errors, expired sessions and 403 affect the whole import. */
export function isRejectedByServer(error: unknown): boolean {
  return classifyFailure(error) === 'rejected' && statusOf(error) !== 403
}

/** Whether a retry may succeed, since there was no response. It sends the note with the same id. */
export function isRetryableError(error: unknown): boolean {
  if (error instanceof UploadRequestError) return error.retryable
  // Excludes errors while reading a file.
  const isRequestError = statusOf(error) !== undefined || error instanceof TypeError || isAbort(error)
  return isRequestError && classifyFailure(error) !== 'rejected'
}

/** Whether an earlier attempt has uploaded the note's files and saved its final text. */
export const hasFiles = async ({ id, version }: CreatedNote): Promise<boolean> =>
  version > 1 && (await api.getNote(id)).content.includes('/api/attachments/')

/** Saves the note's final text. Retries after a version conflict, unless the text was edited in the meantime. */
export async function completeNote(created: CreatedNote, text: NoteText): Promise<void> {
  const save = (version: number) => api.updateNote(created.id, { ...text, version })
  try {
    // Version 1 is the note as it was created. Fails if an earlier attempt or the user has changed it.
    await save(1)
  } catch (error) {
    const current = await api.getNote(created.id).catch(() => undefined)
    if (!current || isEdited(current, created)) throw error
    await save(current.version)
  }
}

/** Replaces `data:` images by the files that the server has made of them, so that they aren't stored again. */
async function replaceStoredImages(content: string, created: CreatedNote): Promise<string> {
  const pictures = listPictureData(created.content)
  if (pictures.length === 0) return content
  const stored = (await api.getNote(created.id)).content
  // The stored text differs from the sent one only in these pictures. Some are unchanged, such as those in code.
  let offset = 0
  const urls = pictures.map(({ from, to }) => {
    fileUrl.lastIndex = from + offset
    const url = fileUrl.exec(stored)?.[0]
    if (url) offset += url.length - (to - from)
    return url
  })
  return replacePictureData(content, (_, index) => urls[index])
}

export function plainDocument(text: string): string {
  const lines = text.split(/\r?\n/).filter((line) => line.trim())
  const content = lines.map((line) => ({ type: 'paragraph', content: [{ type: 'text', text: line }] }))
  return JSON.stringify({ type: 'doc', content: content.length > 0 ? content : [{ type: 'paragraph' }] })
}

/** Deletes a note whose file could not be uploaded, unless the user has edited it. */
export async function deleteIncompleteNote(created: CreatedNote): Promise<void> {
  const current = await api.getNote(created.id)
  if (!isEdited(current, created)) await api.deleteNote(created.id)
}

const isEdited = (current: Note, created: CreatedNote) => current.content !== created.content

/** Replaces characters that are invalid in file names, and removes folders. */
export function safeUploadFileName(name: string): string {
  const plain = name.split(/[\\/]/).at(-1) ?? ''
  // biome-ignore lint/suspicious/noControlCharactersInRegex: names from archives may hold them
  return plain.replace(/[\u0000-\u001f\u007f<>:"|?*]+/g, '_') || 'file'
}

export function importSummary({ noteCount, attachmentCount }: { noteCount: number; attachmentCount: number }): string {
  return t('importRun.notesImportedFiles', { noteCount, attachmentCount })
}

/** Lines of the import report: the file or reference, and why it is missing. */
export const missingFileLines = {
  unused: (path: string) => `${path}: ${t('importRun.shownNowhere')}`,
  rejected: (path: string, isOutside = false) =>
    `${path}: ${t(isOutside ? 'importRun.outside' : 'importRun.tooLarge')}`,
  missing: (path: string, target: string) => `${path} → ${target}`,
}

/** Asks for confirmation if the page is closed while `run` is running. */
export async function confirmBeforeUnload<T>(run: () => Promise<T>): Promise<T> {
  const onBeforeUnload = (event: BeforeUnloadEvent) => event.preventDefault()
  window.addEventListener('beforeunload', onBeforeUnload)
  try {
    return await run()
  } finally {
    window.removeEventListener('beforeunload', onBeforeUnload)
  }
}

/** Returns a function that reads the text of an item, and starts reading the next 50. Each text can be read once. */
export function prefetchTexts<T extends { size: number }>(
  items: readonly T[],
  read: (item: T) => Promise<string>,
): (index: number) => Promise<string> {
  const started = new Map<number, Promise<string>>()
  return (index) => {
    for (let next = index; next < Math.min(items.length, index + prefetchCount); next += 1) {
      const item = items[next] as T
      // Large files would take too much memory.
      if (started.has(next) || (next > index && item.size > maxPrefetchSize)) continue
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
