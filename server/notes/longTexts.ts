import { AsyncResource } from 'node:async_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fitsNote } from '@/content/noteLimits'
import { fileIdsIn } from '../files/fileUses'
import type { Input } from '../requests/input'
import type { RunTask } from '../scheduling/incrementalReader'
import type { Scheduler } from '../scheduling/scheduler'
import type { Database, Principal } from '../types'
import { noteFieldsOf } from './noteFields'
import type { NoteFields, StoredNote } from './notes'
import { prepareIndexing } from './searchIndex'
import { prepareVersion } from './versions'

/** Characters, or bytes in the database. Longer texts are parsed before the transaction. */
const maxShortLength = 2 ** 20

interface Services {
  db: Database
  scheduler: Scheduler
}

/** `find`: returns the note after a permission check. Absent for new notes. */
interface TextSave<T> {
  input: Input
  id?: string
  find?(): StoredNote
  save(input: Input): T
}

/** For routes that save a text from the request. Long texts are parsed before `save`. */
export function parseLongTextThenSave<T>(
  services: Services,
  user: Principal,
  { input, id = '', find, save }: TextSave<T>,
): T | Promise<T> {
  const isText = ['title', 'content', 'contentText', 'contentFormat'].some((name) => input[name] !== undefined)
  const isLong =
    Math.max(lengthOf(input.content), lengthOf(input.contentText)) > maxShortLength || isLongNote(services.db, id)
  if (!isText || !isLong) return save(input)
  const before = find?.()
  return services.scheduler
    .runTask(user.id, () => noteFieldsOf(input))
    .then(({ content, contentText, contentFormat }) => {
      // Other clients may omit `contentText`.
      const completeInput = contentText === undefined ? input : { ...input, contentText }
      return parseThenSave(services, user, before, { content, contentText, contentFormat }, () => save(completeInput))
    })
}

/**
 * For long texts. `save` also stores links, files and search terms, in the same transaction, and finding them takes
 * seconds. This finds them beforehand, in steps between other requests; `save` then uses the results.
 */
export async function parseThenSave<T>(
  { db, scheduler }: Services,
  user: Principal,
  before: StoredNote | undefined,
  text: Pick<NoteFields, 'content' | 'contentText' | 'contentFormat'>,
  save: () => T,
): Promise<T> {
  const runTask: RunTask = (piece) => scheduler.runTask(user.id, piece)
  // `bind` keeps the async context of this request (`currentClient`).
  const scheduledSave = () => runTask(AsyncResource.bind(save))
  const after = {
    id: before?.id ?? '',
    content: text.content ?? before?.content ?? '',
    contentText: text.contentText ?? before?.contentText ?? '',
    contentFormat: text.contentFormat ?? before?.contentFormat ?? 'tiptap-json',
  }
  if (!fitsNote(after.content, before?.content)) return scheduledSave()
  const cleanups: (() => void)[] = []
  try {
    cleanups.push(await fileIdsIn.readAhead(after.content, runTask))
    cleanups.push(await prepareIndexing(db, after, runTask))
    if (before && before.content !== after.content) cleanups.push(await fileIdsIn.readAhead(before.content, runTask))
    if (before) cleanups.push(await prepareVersion(db, before, after))
    const saved = await scheduledSave()
    // Serializing the response takes long, too: other requests go first.
    await nextTurn()
    return saved
  } finally {
    for (const cleanUp of cleanups) cleanUp()
  }
}

const lengthOf = (text: unknown) => (typeof text === 'string' ? text.length : 0)

/** Compares bytes, which SQLite knows without reading the text. */
export function isLongNote(db: Database, id: string): boolean {
  const size = db.prepare('SELECT octet_length(content) FROM notes WHERE id = ?').pluck().get(id)
  return ((size as number | undefined) ?? 0) > maxShortLength
}
