import { AsyncResource } from 'node:async_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fitsNote } from '@/content/noteLimits'
import { filesNamedIn } from '../files/fileUses'
import type { Input } from '../requests/input'
import type { InTurn } from '../turns/reading'
import type { Turns } from '../turns/turns'
import type { Asker, Database } from '../types'
import { noteFieldsOf } from './noteFields'
import type { StoredNote } from './notes'
import { readForIndex } from './searchIndex'
import { packAhead } from './versions'

/** Characters. */
const maxShort = 2 ** 20

/** `find`: the note, once its writer may write in it; a new one has none. */
interface TextSave<T> {
  input: Input
  id?: string
  find?(): StoredNote
  save(input: Input): T
}

/**
 * For a route that stores a note's text. All that follows from it is stored in the same transaction, and takes seconds to read
 * out of a long one: that happens beforehand, so that others are heard meanwhile. `save` finds it done.
 */
export function saveAfterReading<T>(
  { db, turns }: { db: Database; turns: Turns },
  user: Asker,
  { input, id, find, save }: TextSave<T>,
): T | Promise<T> {
  const inTurn: InTurn = (piece) => turns.inTurn(user.id, piece)
  const isText = ['title', 'content', 'contentText', 'contentFormat'].some((name) => input[name] !== undefined)
  return isText && Math.max(lengthOf(input.content), lengthOf(input.contentText), storedLength(db, id)) > maxShort
    ? readAndSave(db, inTurn, { input, find, save })
    : save(input)
}

async function readAndSave<T>(db: Database, inTurn: InTurn, { input, find, save }: TextSave<T>): Promise<T> {
  // These are for whoever has asked, whosever turn was before.
  const saveInTurn = (all: Input) => inTurn(AsyncResource.bind(() => save(all)))
  const before = find?.()
  const fields = await inTurn(() => noteFieldsOf(input))
  const content = fields.content ?? before?.content ?? ''
  const contentText = fields.contentText ?? before?.contentText ?? ''
  const contentFormat = fields.contentFormat ?? before?.contentFormat ?? 'tiptap-json'
  // Other programs send the text alone.
  const whole = fields.contentText === undefined ? input : { ...input, contentText: fields.contentText }
  if (!fitsNote(content, before?.content)) return saveInTurn(whole)
  const after = { id: before?.id ?? '', content, contentText, contentFormat }
  const forget: (() => void)[] = []
  try {
    forget.push(await filesNamedIn.ahead(content, inTurn))
    forget.push(await readForIndex(db, after, inTurn))
    if (before && before.content !== content) forget.push(await filesNamedIn.ahead(before.content, inTurn))
    if (before) forget.push(await packAhead(db, before, after))
    const saved = await saveInTurn(whole)
    // To write out the answer takes a while, too.
    await nextTurn()
    return saved
  } finally {
    for (const one of forget) one()
  }
}

const lengthOf = (text: unknown) => (typeof text === 'string' ? text.length : 0)

/** In bytes, which the database knows without reading the text. */
function storedLength(db: Database, id = ''): number {
  const size = db.prepare('SELECT octet_length(content) FROM notes WHERE id = ?').pluck().get(id)
  return (size as number | undefined) ?? 0
}
