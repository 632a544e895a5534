/*
 * Puts notes, folders, tasks and documents into prompts, and checks what the model answers before
 * anything is returned or saved. Short questions go through `askAbout` and end when the client
 * disconnects; answers in JSON pass through `readList`, after which each entry is validated.
 * Importing and batch formatting run as `longWork` jobs that count successes and failures and
 * collect the reasons. Uploads come from `receiveDocuments`, whose caller has to see that
 * `discard` is called. `format` saves a note only if its content survived and its version is still
 * the one it read.
 */
import { basename, extname, join } from 'node:path'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { estimateTokens, truncateToTokenBudget } from '@/ai/text/tokens'
import type { BatchCounts, NotebookSuggestion } from '@/api/routes/ai'
import type { SuggestedSubtask } from '@/api/routes/tasks'
import { stripBlockMarkers } from '@/content/blockMarkers'
import { clamp } from '@/lib/clamp'
import { isSupportedDay } from '@/lib/dateKeys'
import type { OnProgress } from '@/lib/transferProgress'
import { createConfiguration } from '../ai/configuration'
import { createEvidence } from '../ai/evidence/evidence'
import {
  addTitlesToLinks,
  isContentPreserved,
  removeAddedTitles,
  restoreBlockIds,
  toLosslessMarkdown,
  unwrapFence,
} from '../ai/formatting'
import { textForModels } from '../ai/noteText'
import { diagramInstructions, textMessages, withoutDelimiters, writingMessages } from '../ai/prompts'
import { collectAnswer, createProvider, isTooLong } from '../ai/provider'
import { createAttachments } from '../files/attachments'
import { readDocumentMarkdown, readDocumentText } from '../files/documentText'
import type { IncomingFile } from '../files/fileStore'
import { HttpError, invalid, type LocalizedText, localizerFor, notFound } from '../httpError'
import { listOf as recordsOf } from '../imports/looseJson'
import { type ImportedNote, requireImportSpace, storeImportedNotes } from '../imports/notes'
import { listNotebooks } from '../notes/folders'
import { titlesFor } from '../notes/linkTitles'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { type StoredNote, saveText } from '../notes/notes'
import type { IndexedText } from '../notes/searchIndex'
import { beginVersion } from '../notes/versions'
import { localDay, timeZoneOf } from '../requests/clientTime'
import { anyLength, type Input, idOf, inputOf, textOf, textsOf } from '../requests/input'
import { parseJson } from '../requests/json'
import { convertText } from '../scheduling/contentWorker'
import { createClientSemaphore } from '../scheduling/fairQueue'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { createTaskStore } from '../tasks/tasks'
import type { SignedInUser } from '../types'

/**
 * The most notes in one formatting job, counted after duplicates are removed.
 */
const maxNotes = 20
/** Tokens of a note to format, and of all notes of a folder together. */
const maxFormattedTokens = 8000
const maxFolderTokens = 6000
/**
 * Folders beyond this number are left out of the prompt, so they can't be suggested.
 */
const maxFolders = 300
const maxSuggestions = 5
const maxImported = 50
/**
 * Bytes: 50 * 2 ** 20 is 52,428,800, or 50 MiB for one file. The 200 MiB below apply to all files
 * of one upload together, the size of four such files.
 */
const maxDocumentSize = 50 * 2 ** 20
const maxBatchSize = 200 * 2 ** 20
// Reasons why a note stays unchanged, or a document isn't imported.
const notEditable = { en: 'Some notes are locked or may not be changed.', zh: '有的笔记已锁定或无权修改。' }
/**
 * Returned when `toLosslessMarkdown` gives no result. Like the other reasons it is one shared
 * object, so a `Set` holds it once however many notes it applies to.
 */
const tooRich = {
  en: 'Some notes have colours, merged cells or other things that formatting would lose.',
  zh: '有的笔记含有颜色、合并单元格等格式化后会丢失的内容。',
}
const noText = { en: 'Some notes have no text.', zh: '有的笔记没有文字。' }
const tooLong = { en: 'Some notes are too long for the AI.', zh: '有的笔记过长，AI 无法处理。' }
const emptyAnswer = { en: 'The AI answered without a word.', zh: 'AI 没有给出任何内容。' }

/**
 * Covers two checks in `format`: block ids that can't be put back, and content that differs after
 * the conversion.
 */
const textChanged = {
  en: 'The AI changed words or links instead of the format alone.',
  zh: 'AI 改动了文字或链接，而不只是格式。',
}

const changedMeanwhile = { en: 'Some notes were changed by somebody meanwhile.', zh: '有的笔记在此期间被修改。' }
/**
 * Stands in for errors that aren't an `HttpError`; their own message goes to the log, not to the
 * user.
 */
const unreadable = { en: 'Some texts cannot be read.', zh: '有的内容无法读取。' }

/**
 * Whoever receives this owns the files: they stay on disk, and the upload slot stays taken, until
 * `discard` runs.
 */
interface SentDocuments {
  files: { filename: string; path: string }[]
  discard(): Promise<void>
}

/** AI actions on whole notes, folders, tasks and documents. */
export const aiToolRoutes: RouteFamily = (app, services) => {
  const { auth, db, access, secrets, transaction, realtime, longWork } = services
  const configuration = createConfiguration(db, secrets)
  const { askModel } = createProvider(configuration)
  const { createNoteFilter, createTitleReplacer } = createEvidence(services)
  const library = createNodeLibrary(services)
  const taskStore = createTaskStore(services)
  const attachments = createAttachments(services)
  // Slots are taken by user id in `receiveDocuments` and given back by `discard`.
  const takeUploadSlot = createClientSemaphore(2)

  // `withoutDelimiters` gets the same messages that are sent to the model. The signal ends the
  // request to the model when the client goes away.
  function askAbout(reply: FastifyReply, user: SignedInUser, instruction: string, text: string): Promise<string> {
    const messages = textMessages(instruction, text)
    return collectAnswer(withoutDelimiters(messages, askModel(user, messages, { signal: abortOnClose(reply) })))
  }

  /** Suggests a folder for a note, among those where the user may write. */
  app.post('/ai/classify', async (request, reply) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    const locked = access.lockedFoldersFor(request, user)
    const note = library.note(user, textOf(input, 'noteId') ?? '', 'read')
    // A note in a locked folder is answered like a missing one, which doesn't reveal that it
    // exists.
    if (note.isTrashed || (note.notebookId && locked.has(note.notebookId))) throw notFound()
    const writable = access.rowFilter(user, note, 'write', { table: 'notebooks', locked })
    const ids = new Set(
      db
        .prepare(`SELECT id FROM notebooks WHERE ${writable.where} AND isDeleted = 0`)
        .pluck()
        .all(...writable.values),
    )
    // Readable folders supply the names for paths, while `ids` limits what may be suggested. A
    // parent that the user can only read therefore still appears in the path.
    const readable = new Map(listNotebooks(services, user, note).map((folder) => [folder.id, folder]))
    // Climbs from a folder to its parents and puts each name in front. For Alpha in Projects in
    // Work, `below` grows from [] to [Alpha], [Projects, Alpha] and [Work, Projects, Alpha], which
    // gives "Work / Projects / Alpha". It stops at a parent that isn't readable, and after 20
    // names, so that folders which contain each other can't cause endless recursion.
    function pathOf(id: string | null, below: readonly string[] = []): string {
      const folder = id ? readable.get(id) : undefined
      return folder && below.length < 20 ? pathOf(folder.parentId, [folder.name, ...below]) : below.join(' / ')
    }
    // The position in this array is the number that the model sees, so the order must not change
    // until the answer has been read.
    const folders = [...readable.values()].filter(({ id }) => ids.has(id)).slice(0, maxFolders)
    // Without a folder to choose from, the model isn't asked at all.
    if (folders.length === 0) return { suggestions: [] }
    // Text sent by the client takes precedence over the stored note. The stored text is first cut
    // to 6000 * 8 = 48,000 characters, so that tokens needn't be counted for a very long note, and
    // then to 2000 tokens.
    const text = truncateToTokenBudget(
      textOf(input, 'content', anyLength) ??
        createTitleReplacer(request, user)(textForModels(note)).slice(0, maxFolderTokens * 8),
      2000,
    )
    const list = folders.map(({ id }, index) => `${index + 1}: ${pathOf(id)}`).join('\n')
    const instruction = `Choose the folders that this note fits best, at most ${maxSuggestions}, best first, out of this list:\n${list}\n\nAnswer with a JSON list such as [{"folder": 3, "confidence": 0.8, "reason": "…"}]: the folder's number, how sure you are from 0 to 1, and why in a few words in ${languageOf(request)}. When none fits, answer [].`
    const answer = await askAbout(
      reply,
      user,
      instruction,
      `${textOf(input, 'title', anyLength) ?? note.title}\n\n${text}`,
    )
    const chosen = new Set<string>()
    const suggestions = readList(answer).flatMap((entry): NotebookSuggestion[] => {
      // Numbers in the prompt start at 1, so folder 3 is `folders[2]`. Numbers such as 0 or 999
      // and words give undefined, and the entry is dropped.
      const folder = folders[Number(entry.folder) - 1]
      // The model was asked for the best first, so of two entries for one folder the first is
      // kept.
      if (!folder || chosen.has(folder.id)) return []
      chosen.add(folder.id)
      // Something that isn't a number counts as 0, and 1.7 becomes 1.
      const confidence = clamp(Number(entry.confidence) || 0, 0, 1)
      const reason = typeof entry.reason === 'string' ? entry.reason : undefined
      return [{ notebookId: folder.id, notebookName: folder.name, path: pathOf(folder.id), confidence, reason }]
    })
    // The model may list more folders than it was asked for.
    return { suggestions: suggestions.slice(0, maxSuggestions) }
  })

  /** The texts of a folder's notes, each shortened so that all of them fit. */
  function textOfFolder(request: FastifyRequest<SpaceQuery>, input: Input) {
    const user = auth.requireSession(request)
    const folder = library.notebook(user, textOf(input, 'notebookId') ?? '', 'read')
    // Subfolders are included unless the client sends exactly `false`; a missing value includes
    // them.
    const { where, values } = createNoteFilter(request, user, folder, {
      mode: 'knowledge',
      notebookId: folder.id,
      includeChildren: input.includeChildren !== false,
    })
    // Has to come before the query, which reads from the database and would miss edits that
    // haven't been flushed.
    services.documents.flush()
    const notes = db
      .prepare(
        `SELECT title, content, contentText, contentFormat FROM notes WHERE ${where} ORDER BY updatedAt DESC LIMIT 100`,
      )
      .all(...values) as (IndexedText & { title: string })[]
    // Also keeps the division below from dividing by zero.
    if (notes.length === 0) throw invalid('There are no notes in this folder.', '此文件夹中没有笔记')
    // All notes get an equal share: 10 notes have 600 tokens each, 100 notes have 60. What a short
    // note doesn't use isn't passed on, and the headings come on top.
    const tokensPerNote = Math.floor(maxFolderTokens / notes.length)
    const withTitles = createTitleReplacer(request, user)
    const texts = notes.map((note) => {
      return `# ${note.title}\n\n${truncateToTokenBudget(withTitles(textForModels(note)).slice(0, tokensPerNote * 8), tokensPerNote)}`
    })
    return { user, text: texts.join('\n\n') }
  }

  app.post<SpaceQuery>('/ai/notebook-summary', async (request, reply) => {
    const { user, text } = textOfFolder(request, inputOf(request.body))
    const instruction = `Summarise these notes of one folder in ${languageOf(request)}: what they are about, what matters, what is open.`
    return { summary: (await askAbout(reply, user, instruction, text)).trim() }
  })

  app.post<SpaceQuery>('/ai/notebook-mermaid', async (request, reply) => {
    const input = inputOf(request.body)
    const type = textOf(input, 'diagramType') ?? 'mindmap'
    // `hasOwn` keeps a type such as "constructor" from finding a property that every object
    // inherits. The check comes before the notes are read.
    const instruction = Object.hasOwn(diagramInstructions, type) ? diagramInstructions[type] : undefined
    if (!instruction) throw invalid('This kind of diagram is not known.', '不支持此类图表')
    const { user, text } = textOfFolder(request, input)
    const answer = await askAbout(reply, user, instruction, text)
    // Removes a code fence around the diagram. The first alternative matches the opening fence
    // with its language, the second the closing one, and the `g` flag lets both be replaced.
    return { mermaid: answer.replace(/^\s*```\w*\s*|\s*```\s*$/g, '') }
  })

  app.post<IdParams>('/tasks/:id/ai-breakdown', async (request, reply) => {
    const user = auth.requireSession(request)
    // Asks for the right to write although nothing is stored here; the answer holds mere
    // suggestions.
    const task = taskStore.task(user, request.params.id, 'write')
    // Taken from the body, not from the language of the request: "zh-CN" gives Chinese, a missing
    // value English.
    const language = /^zh/i.test(textOf(inputOf(request.body), 'lang') ?? '') ? 'Chinese' : 'English'
    // The day in the user's time zone, as it may differ from the server's and the model derives
    // due dates from it.
    const today = localDay(timeZoneOf(request))
    const due = task.dueDate ? ` The task is due on ${task.dueDate}.` : ''
    const instruction = `Break this task down into 3 to 8 steps that can each be done in one go. Today is ${today}.${due} Answer with a JSON list such as [{"title": "…", "priority": 2, "dueDate": "${today}", "reason": "…"}], titles and short reasons in ${language}; priority is 1 (low) to 3 (high), dueDate a day or null.`
    const text = truncateToTokenBudget(`${task.title}\n\n${task.description ?? ''}`, 2000)
    const subtasks = readList(await askAbout(reply, user, instruction, text)).flatMap((entry): SuggestedSubtask[] => {
      // Entries without a usable title are dropped; the other fields have fallbacks instead.
      const title = typeof entry.title === 'string' ? entry.title.trim().slice(0, 200) : ''
      if (!title) return []
      // The string "3" is accepted as 3, whereas 5 or a missing value becomes the middle priority
      // 2.
      const priority = [1, 2, 3].includes(Number(entry.priority)) ? (Number(entry.priority) as 1 | 2 | 3) : 2
      const dueDate = typeof entry.dueDate === 'string' && isSupportedDay(entry.dueDate) ? entry.dueDate : null
      return [{ title, priority, dueDate, reason: typeof entry.reason === 'string' ? entry.reason : undefined }]
    })
    return { subtasks: subtasks.slice(0, 20) }
  })

  app.post('/ai/parse-document', async (request) => {
    const { id } = auth.requireSession(request)
    const documents = await receiveDocuments(request, id, 1)
    try {
      const [file] = documents.files
      if (!file) throw invalid('The file is missing.', '缺少文件')
      return { markdown: (await readDocumentText(file.path, file.filename)).trim() }
    } finally {
      // Runs after the text has been read, because the `await` is inside the returned object, and
      // also when reading fails.
      await documents.discard()
    }
  })

  /** Imports each document as a note, with its images as attachments. */
  app.post<SpaceQuery>('/ai/import-to-knowledge', async (request) => {
    const user = auth.requireSession(request)
    // Filled while the upload is being read, so `notebookId` is available only after
    // `receiveDocuments` has returned.
    const fields: Input = {}
    const documents = await receiveDocuments(request, user.id, maxImported, fields)
    try {
      return importDocuments(request, user, documents, idOf(fields, 'notebookId'))
    } catch (error) {
      // Handles errors from before the job starts. A `finally` would be wrong here: it would
      // delete the files while the job still has to read them.
      await documents.discard()
      throw error
    }
  })

  function importDocuments(
    request: FastifyRequest<SpaceQuery>,
    user: SignedInUser,
    { files, discard }: SentDocuments,
    notebookId: string | undefined,
  ) {
    if (files.length === 0) throw invalid('The file is missing.', '缺少文件')
    // The user may have rights on the folder but not on its space.
    const target = notebookId ? library.notebook(user, notebookId, 'write') : undefined
    // With a folder given, the folder itself stands in for the space, and the right to write to it
    // is what counts.
    const space = target ? { ...target, node: null } : requireImportSpace(services, user, request.query.workspaceId)
    // Checked before the job starts, so a refusal is the direct answer to the upload.
    access.requireTransferEnabled(user, space, 'import')
    const folder = localizerFor(request)({ en: 'Imported documents', zh: '导入的文档' })

    async function importAll(onProgress: OnProgress): Promise<BatchCounts> {
      const notes: ImportedNote[] = []
      const reasons = new Set<LocalizedText>()
      for (const [current, { filename, path }] of files.entries()) {
        onProgress({ phase: 'read', current, total: files.length, message: filename })
        // Each document fails on its own, and the loop goes on with the next.
        try {
          // Converting Markdown to Markdown looks idle, but it also yields the `contentText` that
          // is stored with the note.
          const { content, contentText } = await convertText({
            text: await readDocumentMarkdown(path, filename),
            from: 'markdown',
            to: 'markdown',
          })
          // Only the last extension is removed: "report.v2.docx" becomes "report.v2".
          notes.push({ title: basename(filename, extname(filename)), content, contentText, contentFormat: 'markdown' })
        } catch (error) {
          if (!(error instanceof HttpError)) console.error('Importing a document:', error)
          reasons.add(error instanceof HttpError ? error.text : unreadable)
        }
      }
      if (notes.length > 0) {
        await storeImportedNotes({ services, library, attachments }, user, space, notes, { notebookId, folder })
      }
      // Of 5 files with 2 unreadable ones, `success` is 3 and `failed` is 2. An error while
      // storing isn't counted here; it fails the whole job.
      return { success: notes.length, failed: files.length - notes.length, ...summarizeReasons(request, reasons) }
    }

    // From here on the job owns the files and gives them up when it ends, whether it succeeded or
    // not.
    return longWork.start(user, (onProgress) => importAll(onProgress).finally(discard))
  }

  /** Stores uploaded documents on disk. `discard` deletes them and allows the next upload of this user. */
  async function receiveDocuments(
    request: FastifyRequest,
    userId: string,
    maxFiles: number,
    fields: Input = {},
  ): Promise<SentDocuments> {
    // Waits for a slot before reading the body, so a waiting upload has nothing on disk yet.
    const releaseSlot = await takeUploadSlot(userId)
    // Holds every stored file, including one that is then refused for its size, so that `discard`
    // deletes that one as well.
    const received: IncomingFile[] = []
    const files: SentDocuments['files'] = []

    async function discard(): Promise<void> {
      // Released first, so that a file which can't be deleted doesn't keep the slot occupied.
      releaseSlot()
      for (const file of received) await file.discard()
    }

    try {
      let size = 0
      for await (const part of request.parts({ limits: { fileSize: maxDocumentSize, files: maxFiles, fields: 10 } })) {
        if (part.type === 'field') {
          fields[part.fieldname] = part.value
          continue
        }
        // The stream has to be consumed before the next part can arrive.
        const file = await services.files.receive(part.file)
        received.push(file)
        size += file.size
        // Whether a file was cut off at the limit is known only after its stream has been read, so
        // this check can't come earlier.
        if (part.file.truncated || size > maxBatchSize) {
          throw new HttpError(413, 'TOO_LARGE', { en: 'This file is too large.', zh: '文件过大' })
        }
        // Browsers write a double quote in the file name of a form upload as %22.
        const filename = part.filename?.replace(/%22/g, '"') || 'file'
        files.push({ filename, path: join(services.files.folder, file.relativePath) })
      }
      return { files, discard }
    } catch (error) {
      // The caller gets no `discard` when this function throws, so it has to clean up itself.
      await discard()
      throw error
    }
  }

  /** Runs as a job, because it takes longer than proxies wait for an answer. */
  app.post('/ai/batch-format', (request) => {
    const user = auth.requireSession(request)
    // A note named twice would otherwise be formatted twice and count twice towards the limit.
    const ids = [...new Set(textsOf(inputOf(request.body), 'noteIds'))]
    if (ids.length === 0) throw invalid('Choose the notes to format.', '请选择要格式化的笔记')
    if (ids.length > maxNotes) {
      throw invalid(`At most ${maxNotes} notes can be formatted at once.`, `一次最多格式化 ${maxNotes} 篇笔记`)
    }
    // Checked before the job starts, so that the user needn't wait for the job to learn of it.
    configuration.requireChatModel(user.id)
    const locked = access.lockedFoldersFor(request, user)
    const summary = localizerFor(request)({ en: 'Formatted by AI', zh: 'AI 格式化' })
    return longWork.start(user, async (onProgress): Promise<BatchCounts> => {
      const counts = { success: 0, failed: 0 }
      const reasons = new Set<LocalizedText>()
      for (const [done, id] of ids.entries()) {
        onProgress({ phase: 'format', current: done, total: ids.length, message: '' })
        // Undefined means that the note was saved. A returned reason and a caught error are
        // counted alike as a failure.
        const skipReason = await format(user, id, locked, summary).catch((error: unknown) => {
          // If the provider is unavailable, the other notes would fail as well.
          const isProviderUnavailable =
            error instanceof HttpError && (error.status === 409 || error.status === 502) && !isTooLong(error)
          // A 502 on the first note fails the job at once. After one success the error becomes a
          // reason and the loop continues, so the counts of finished notes aren't lost. A note
          // that is too long for the model concerns that note alone and doesn't end the job.
          if (isProviderUnavailable && counts.success === 0) throw error
          if (!(error instanceof HttpError)) console.error('Formatting a note:', error)
          return error instanceof HttpError ? error.text : unreadable
        })
        counts[skipReason ? 'failed' : 'success'] += 1
        if (skipReason) reasons.add(skipReason)
      }
      return { ...counts, ...summarizeReasons(request, reasons) }
    })
  })

  /** Formats one note. If anything is uncertain, the note stays unchanged and the reason is returned. */
  async function format(
    user: SignedInUser,
    id: string,
    locked: ReadonlySet<string>,
    summary: string,
  ): Promise<LocalizedText | undefined> {
    // Called again just before saving, because the note may have been locked, moved or put in the
    // trash while the model was answering.
    function find(): StoredNote | undefined {
      const note = library.find(id)
      const isOpen = note && !note.isTrashed && !note.isLocked && !(note.notebookId && locked.has(note.notebookId))
      return isOpen && library.access.may(user, 'write', note) ? note : undefined
    }
    const note = find()
    if (!note) return notEditable
    const titleOf = titlesFor(services, user, locked, '')
    // `named` has the titles of linked notes written into the links. It is the basis for the
    // prompt and for the comparison; the titles are taken out again before saving.
    const named = addTitlesToLinks(note, titleOf)
    const markdown = await toLosslessMarkdown(named)
    if (markdown === undefined) return tooRich
    if (!markdown.trim()) return noText
    // A cheap check first: more than 8000 * 8 = 64,000 characters are refused without estimating
    // tokens.
    if (markdown.length > maxFormattedTokens * 8) return tooLong
    // The model gets the text without block markers. `markdown` keeps them, because
    // `restoreBlockIds` needs them to put the ids back.
    const text = stripBlockMarkers(markdown)
    if (estimateTokens(text) > maxFormattedTokens) return tooLong
    const messages = writingMessages('format_markdown', text, undefined, undefined)
    // No abort signal, unlike in `askAbout`: the job goes on after the request that started it has
    // been answered.
    const answer = unwrapFence(await collectAnswer(withoutDelimiters(messages, askModel(user, messages))))
    // The ids of the blocks in this note that stored links point to.
    const linked = db.prepare('SELECT targetBlockId FROM note_links WHERE targetNoteId = ?').pluck().all(id) as string[]
    const formatted = restoreBlockIds(markdown, answer, new Set(linked))
    // Tested before `formatted`, so that an empty answer gets its own reason instead of counting
    // as changed text.
    if (!answer.trim()) return emptyAnswer
    if (formatted === undefined) return textChanged
    // Goes back to the note's own kind of storage: Markdown stays Markdown, anything else becomes
    // editor JSON.
    const next = await convertText({
      text: formatted,
      from: 'markdown',
      to: note.contentFormat === 'markdown' ? 'markdown' : 'tiptap-json',
    })
    // Both sides still contain the added titles, so this comparison has to come before
    // `removeAddedTitles`.
    if (!(await isContentPreserved(named, next))) return textChanged
    const stored = removeAddedTitles(next, note, titleOf)
    const saved = transaction(() => {
      const latest = find()
      // The answer is based on the version read at the start. If somebody saved meanwhile, the
      // result is dropped rather than written over their text.
      if (!latest || latest.version !== note.version) return undefined
      beginVersion(services, latest, 'edit', summary)
      saveText(services, user, latest, stored, latest.version, 'edit', summary)
      return latest
    })
    if (!saved) return changedMeanwhile
    // Published after the transaction, so other clients don't hear of a change that was rolled
    // back.
    realtime.publishNoteUpdated(saved, user)
    library.publishListItem(user, saved)
    return undefined
  }
}

/** The reasons why notes or documents were skipped. */
function summarizeReasons(request: FastifyRequest, reasons: ReadonlySet<LocalizedText>): { reason?: string } {
  // No skipped items means no `reason` property at all, not an empty one.
  if (reasons.size === 0) return {}
  const localize = localizerFor(request)
  // Different reasons can read the same once localized, so duplicates are removed again here. At
  // most three sentences are shown.
  const sentences = new Set([...reasons].map(localize))
  return { reason: [...sentences].slice(0, 3).join(localize({ en: ' ', zh: '' })) }
}

/**
 * Names the language in English, because it is inserted into English instructions.
 */
const languageOf = (request: FastifyRequest) => localizerFor(request)({ en: 'English', zh: 'Chinese' })

function abortOnClose(reply: FastifyReply): AbortSignal {
  const controller = new AbortController()
  // This event also follows a normally finished response; the answer has been collected by then,
  // so aborting changes nothing.
  reply.raw.once('close', () => controller.abort())
  return controller.signal
}

/**
 * Takes everything from the first "[" to the last "]", because models like to add words or a code
 * fence around the list. Without brackets both searches give -1, and `slice(-1, 0)` is an empty
 * string.
 */
function readList(answer: string): Record<string, unknown>[] {
  return recordsOf(parseJson(answer.slice(answer.indexOf('['), answer.lastIndexOf(']') + 1)))
}
