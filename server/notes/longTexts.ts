import { AsyncResource } from 'node:async_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fitsNote } from '@/content/noteLimits'
import { filesNamedIn } from '../files/fileUses'
import type { Input } from '../requests/input'
import type { RunInTimeSlice } from '../scheduling/incrementalReader'
import type { Scheduler } from '../scheduling/scheduler'
import type { Database, Principal } from '../types'
import { noteFieldsOf } from './noteFields'
import type { NoteFields, StoredNote } from './notes'
import { readForIndex } from './searchIndex'
import { packAhead } from './versions'

/** Characters. */
const maxShort = 2 ** 20

interface Services {
  db: Database
  turns: Scheduler
}

/** `find`: the note, once its writer may write in it; a new one has none. */
interface TextSave<T> {
  input: Input
  id?: string
  find?(): StoredNote
  save(input: Input): T
}

/** For a route that stores the text that it is sent: a long one is read ahead. */
export function parseLongTextThenSave<T>(
  services: Services,
  user: Principal,
  { input, id = '', find, save }: TextSave<T>,
): T | Promise<T> {
  const isText = ['title', 'content', 'contentText', 'contentFormat'].some((name) => input[name] !== undefined)
  const isLong =
    Math.max(lengthOf(input.content), lengthOf(input.contentText)) > maxShort || isLongNote(services.db, id)
  if (!isText || !isLong) return save(input)
  const before = find?.()
  return services.turns
    .inTurn(user.id, () => noteFieldsOf(input))
    .then(({ content, contentText, contentFormat }) => {
      // Other programs send the text alone.
      const whole = contentText === undefined ? input : { ...input, contentText }
      return parseThenSave(services, user, before, { content, contentText, contentFormat }, () => save(whole))
    })
}

/**
 * All that follows from a text is stored in one transaction with it, and takes seconds to read out of a long one: that happens
 * here, in turns, so that others are heard meanwhile. `save` finds it done.
 */
export async function parseThenSave<T>(
  { db, turns }: Services,
  user: Principal,
  before: StoredNote | undefined,
  text: Pick<NoteFields, 'content' | 'contentText' | 'contentFormat'>,
  save: () => T,
): Promise<T> {
  const inTurn: RunInTimeSlice = (piece) => turns.inTurn(user.id, piece)
  // It is for whoever has asked, whosever turn was before.
  const saveInTurn = () => inTurn(AsyncResource.bind(save))
  const after = {
    id: before?.id ?? '',
    content: text.content ?? before?.content ?? '',
    contentText: text.contentText ?? before?.contentText ?? '',
    contentFormat: text.contentFormat ?? before?.contentFormat ?? 'tiptap-json',
  }
  if (!fitsNote(after.content, before?.content)) return saveInTurn()
  const forget: (() => void)[] = []
  try {
    forget.push(await filesNamedIn.ahead(after.content, inTurn))
    forget.push(await readForIndex(db, after, inTurn))
    if (before && before.content !== after.content) forget.push(await filesNamedIn.ahead(before.content, inTurn))
    if (before) forget.push(await packAhead(db, before, after))
    const saved = await saveInTurn()
    // To write out the answer takes a while, too.
    await nextTurn()
    return saved
  } finally {
    for (const one of forget) one()
  }
}

const lengthOf = (text: unknown) => (typeof text === 'string' ? text.length : 0)

/** By its bytes, which the database knows without reading the text. */
export function isLongNote(db: Database, id: string): boolean {
  const size = db.prepare('SELECT octet_length(content) FROM notes WHERE id = ?').pluck().get(id)
  return ((size as number | undefined) ?? 0) > maxShort
}
