import type { Note } from '@/api/records'
import { mergeTexts } from '@/lib/threeWayMerge'
import { descendsFrom, hasContentFields, isOtherFormat, isTextField, mergeNoteTitle } from './mergeBase/ancestry'
import type { Ancestry, MergeFunction, NotePayload, TextFingerprints } from './mergeBase/ancestryRecords'
import { contentFingerprint } from './mergeBase/snapshots'
import { isVersionConflictItem, type OfflineQueueItem } from './queue/items'

/*
 * Has this text arrived? Each text carries fingerprints of those that it grew from, and these rules read them. They stand in
 * the order in which a text meets them on its way from the keys to the server, and the first that fits decides.
 *
 * A note's trace (`trace.ts`), which people save with the diagnostics, has one line for each decision: when, in which window,
 * by which rule, and what it looked at. Of each text it tells the version that it was written on, and a fingerprint, its length
 * and a mark, by which it is known again further up and down. `0:811c9dc5` is the empty text.
 * - `own` is the text that is decided about, `asked` the same as its window has it, `server` what the server has, `queued` what
 *   waits already, `joined` the words of both writers.
 * - `base` is what the server had when `own` was begun (`mergeBase/ancestry.ts`, `mergeBase/mergeBases.ts`); without one, nobody knows.
 *   It moves on with each save that is confirmed and each text that is shown. By a wrong one, words seem new that aren't.
 * - `why` is what kept a text from the server: a status, or the lack of one. `newNote`: its note waits, too. `nameAlone`: others
 *   have changed the text, and the queue brings the name.
 *
 * Words are missing: look for the last line that has them. Words stand there twice: look for the first text that is too long. Was
 * it joined over a `base` older than what `own` had grown from? A copy is needless: its own steps begin with `copy.made`, which
 * names the note by `of`, and there `meet.clashes` or `queue.refused` tells the reason.
 */

/** All that is decided on the way, and where. */
export type Rule =
  /** The server has made it. Without its answer, `queue.creates` follows instead, under the same id. */
  | 'note.made'
  // ---- the pane: `src/pane/controller/` ----
  | 'pane.typed'
  | 'pane.named'
  /** The note has got another format, and the words that wait here move into the new text. */
  | 'pane.takesAlong'
  | 'pane.showsServer'
  /** The server has a newer text, but something here is still on its way. */
  | 'pane.keepsOwn'
  // ---- long notes, of which only changed blocks are sent: `src/editor/noteSaver.ts` ----
  | 'blocks.sent'
  | 'blocks.confirmed'
  /** The server's text is not the writer's yet: the rest follows. */
  | 'blocks.incomplete'
  /** The whole text goes instead. */
  | 'blocks.refused'
  // ---- one save: `saveChain/safety.ts` ----
  | 'save.sent'
  /** With what others have changed meanwhile. */
  | 'save.sentJoined'
  | 'save.confirmed'
  /** By 409, the server has a newer version: the next lines tell what becomes of both. */
  | 'save.refused'
  /** The server lacks words of other windows that this text grew from, though it says the same version. */
  | 'save.aheadOfServer'
  /** Left to the queue, whose line before this one tells why. */
  | 'save.waits'
  /** The queue has newer words, which hold these. */
  | 'save.overtaken'
  // ---- the server has a newer version: `mergeBase/rebase.ts` ----
  | `meet.${MeetingRule}`
  // ---- a text joins the queue: `queue/coalesce.ts` ----
  | `queue.${QueueRule}`
  | 'queue.creates'
  /** The note goes for good, and with it what waits of it. */
  | 'queue.deletes'
  // ---- and leaves it: `queue/replay.ts` ----
  /** By POST, a note is made, blank if it has been written in since: its text follows by PUT. */
  | 'queue.sent'
  | 'queue.delivered'
  /** Newer words have come to it meanwhile, and wait on. */
  | 'queue.typedOn'
  /** The session or the moment is refused, or notes are switched off there: the text stays as it is. */
  | 'queue.postponed'
  /** No answer, a broken server, or a web page in its place. The text goes again. */
  | 'queue.unanswered'
  /**
   * What was asked by this `request`: by GET, it was the server's text. By 409, the server has a newer text, or the note. Text
   * that is refused by 403, 404 or a lock is filed, and any other write stops. Where the server itself refuses, there is a
   * `code`: an answer without one comes from something in between.
   */
  | 'queue.refused'
  /** The note has another format: whoever writes in it brings the words along. */
  | 'queue.leftToPane'
  /** As a conflict, which ends in a copy. */
  | 'queue.filed'
  // ---- drafts: `drafts/` ----
  /** The server has a text that has grown from this one. */
  | 'draft.outgrown'
  /** It was written before a save left that has arrived. */
  | 'draft.typedBefore'
  | 'draft.takenOver'
  | 'draft.dropped'
  | 'draft.discarded'
  /** Its writer is asked. */
  | 'draft.offered'
  /** Its window is gone: it joins the queue. */
  | 'draft.queued'
  // ---- a note is opened while words wait: `drafts/unsent.ts`, `reading/notesWithUnsentText.ts` ----
  | 'open.onQueued'
  | 'open.withWaiting'
  /** These words clash with others that wait, and are not shown. */
  | 'open.withoutClashing'
  /** With the words that wait in the note's document. */
  | 'open.withDocument'
  /** The server has a newer text, but something here has yet to get there. */
  | 'open.keepsOwn'
  /** Other windows have opened, closed or sent something since the note was read. */
  | 'open.again'
  // ---- conflicts, and the copies that they end in: `conflicts/` ----
  /** Without `server`, the note is gone, or closed to its writer. */
  | 'conflict.filed'
  /** Typed on in a text that is in conflict. */
  | 'conflict.held'
  | 'conflict.outgrown'
  | 'conflict.same'
  | 'conflict.saysNothingNew'
  | 'conflict.copied'
  | 'conflict.restBrought'
  | 'copy.made'
  | 'copy.grows'
  // ---- notes that are written together: `shared/`, and `sharedText.ts` of the pane ----
  | 'document.joined'
  | 'document.inStep'
  | 'document.bringsWords'
  /** The server has stored what was typed here. */
  | 'document.confirmed'
  /** The note's row has this text now: what is written in the document reaches it at pauses. */
  | 'document.newVersion'
  | 'document.exchanged'
  | `document.left.${string}`
  | 'document.leftAsWhole'

// ---- a text joins the queue (`queue/coalesce.ts`) ----

type QueueRule =
  /** The note itself is still to be made: it is made with this text. */
  | 'joinsCreate'
  /** Its page has an older text there that is in conflict, and goes on from it. */
  | 'heldInConflict'
  /** It was written before the one that waits, on an older state of the note: what others have changed since is in the newer one. */
  | 'goesFirst'
  /** It goes on from the one that waits, and takes its place. */
  | 'merged'
  /** It doesn't, and stands beside it. */
  | 'added'

/** `host`: the write in question that waits already. */
export function decideEnqueue(
  queue: readonly OfflineQueueItem[],
  item: OfflineQueueItem,
): { rule: QueueRule; host?: OfflineQueueItem | undefined } {
  const hasText = hasContentFields(item.body)
  const create = queue.findLast(({ noteId, type }) => noteId === item.noteId && type === 'createNote')
  if (create && (!hasText || create.page === item.page)) return { rule: 'joinsCreate', host: create }
  const own = queue.filter((other) => isOfSamePage(other, item))
  const conflicted = own.findLast(isVersionConflictItem)
  if (conflicted && hasText && !isPastConflict(versionOf(item.body), conflicted)) {
    return { rule: 'heldInConflict', host: conflicted }
  }
  const host = own.findLast((other) => !isVersionConflictItem(other))
  if (host && isBehind(host, item)) return { rule: 'goesFirst', host }
  return { rule: host && (!hasText || continues(host, item)) ? 'merged' : 'added', host }
}

/** An update of the same note by the same page. */
export const isOfSamePage = ({ noteId, type, page }: OfflineQueueItem, item: OfflineQueueItem) =>
  noteId === item.noteId && type === 'updateNote' && page === item.page

export const versionOf = (body: OfflineQueueItem['body']) =>
  typeof body?.version === 'number' ? body.version : undefined

/** Whether the new text was written on top of the queued one. Not when the note was read afresh in between. */
export function continues(host: OfflineQueueItem, item: Pick<OfflineQueueItem, 'body' | 'ancestry'>): boolean {
  const { content, title } = host.body ?? {}
  if (typeof content !== 'string') {
    const next = item.body?.title
    const isRenamed = typeof title === 'string' && typeof next === 'string' && next !== title
    return !isRenamed || descendsFrom(item.ancestry, 'title', title)
  }
  const version = versionOf(item.body)
  return (
    version === undefined ||
    version <= (versionOf(host.body) ?? 0) ||
    item.body?.content === content ||
    descendsFrom(item.ancestry, 'content', content)
  )
}

/** Whether the new text was written before the queued one, on an older state of the note. */
function isBehind(host: OfflineQueueItem, { body, ancestry }: OfflineQueueItem): boolean {
  const [queued, content] = [host.body?.content, body?.content]
  if (typeof queued !== 'string' || typeof content !== 'string' || queued === content) return false
  return (
    (versionOf(body) ?? Number.POSITIVE_INFINITY) < (versionOf(host.body) ?? 0) &&
    !descendsFrom(ancestry, 'content', queued)
  )
}

/** The writer has gone on from the server's copy; the conflicted text is left as it is. */
export function isPastConflict(version: number | undefined, conflict: { serverVersion?: number }): boolean {
  return version !== undefined && conflict.serverVersion !== undefined && version >= conflict.serverVersion
}

// ---- a text meets a newer one on the server (`mergeBase/rebase.ts`) ----

/** Asked for the title, then for the text. */
type MeetingRule =
  /** The server's text is one that this one has passed through: it was this writer's own, and the newer one takes its place. */
  | 'goesOn'
  /** It says what it began with, but words that stood there in between may have arrived: they are taken back. */
  | 'takenBack'
  /** It says what it began with: only others have changed something, and theirs stays. */
  | 'untouched'
  /** Both have changed it, and both changes count. */
  | 'joined'
  /** All that was changed here is there already. */
  | 'arrived'
  /** Both have put something in the same place, or nobody knows what this text grew from. It becomes a copy. */
  | 'clashes'
  /** The same of a title. */
  | 'unknown'

export type Rebased<T> =
  /** `isJoined`: with the changes of others, which its writer's editor lacks. */
  { kind: 'send'; payload: T; isJoined: boolean } | { kind: 'delivered' } | { kind: 'conflict' }

export interface RebaseOptions {
  /** No editor still shows the older text. */
  isUnattended: boolean
  join?: MergeFunction
}

type Decision = [field: 'title' | 'content', rule: MeetingRule]
export type Decided<T> = Rebased<T> & { decisions: Decision[] }

/** `join` is given once what this text grew from is at hand: without it, nothing that both have changed fits. */
export function decideRebase<T extends object>(
  payload: T,
  ancestry: Ancestry | undefined,
  server: Note,
  { isUnattended, join }: RebaseOptions,
): Decided<T> {
  const decisions: Decision[] = []
  const decide = (...decision: Decision) => decisions.push(decision)
  const next = { ...payload } as T & NotePayload
  let changes = false
  let isJoined = false
  const isConverted = isOtherFormat(payload, server)
  /** A note may be given back an older format, with the text it had then: the newer one is no successor to that. */
  const isOwnPast = (field: 'title' | 'content') =>
    descendsFrom(ancestry, field, server[field]) && !(isConverted && field === 'content')
  for (const field of ['title', 'content'] as const) {
    const mine = next[field]
    if (typeof mine !== 'string' || mine === server[field]) continue
    if (isOwnPast(field)) {
      decide(field, 'goesOn')
      changes = true
    } else if (contentFingerprint(mine) === ancestry?.base?.[field] && (field === 'title' || isUnattended)) {
      // A word of it that had arrived unanswered is to go again.
      const joined = field === 'content' && !isConverted ? join?.(next, server) : null
      if (joined && !joined.isDelivered) {
        decide(field, 'takenBack')
        next.content = joined.content
        next.contentText = joined.contentText
        isJoined = true
        changes = true
        continue
      }
      decide(field, 'untouched')
      delete next[field]
      if (field === 'content') delete next.contentText
    } else if (field === 'title') {
      const title = mergeNoteTitle(server, mine, ancestry)
      decide(field, title === null ? 'unknown' : 'joined')
      if (title === null && typeof next.content === 'string') return { kind: 'conflict', decisions }
      // For a title alone, nobody needs a second note.
      next.title = title ?? mergeTexts('', mine, server.title)
      if (next.title !== mine) isJoined = true
      if (next.title !== server.title) changes = true
    } else {
      const joined = join?.(next, server)
      decide(field, !joined ? 'clashes' : joined.isDelivered ? 'arrived' : 'joined')
      if (!joined) return { kind: 'conflict', decisions }
      next.content = joined.content
      next.contentText = joined.contentText
      if (isConverted) next.contentFormat = server.contentFormat ?? 'tiptap-json'
      isJoined = true
      if (!joined.isDelivered) changes = true
    }
  }
  if (next.contentFormat && next.contentFormat !== (server.contentFormat ?? 'tiptap-json')) {
    // On a text that somebody else wrote, the format would be a wrong label.
    if (typeof next.content === 'string' || isOwnPast('content')) changes = true
    else delete next.contentFormat
  }
  const hasOthers = Object.keys(next).some((name) => name !== 'version' && !isTextField(name))
  if (!changes && !hasOthers) return { kind: 'delivered', decisions }
  return { kind: 'send', payload: { ...next, version: server.version }, isJoined, decisions }
}

/** The text says again what it began with, and words that stood there in between may have arrived. */
export function hasTakenBack({ content }: NotePayload, ancestry: Ancestry | undefined): boolean {
  const mark = contentFingerprint(content)
  return (
    !!mark && mark === ancestry?.base?.content && ancestry.passed.some((passed) => (passed.content ?? mark) !== mark)
  )
}

// ---- both changes count: whose words are these? ----

/*
 * A join has rules of its own. Without them, words would stand there twice, or pass for words that others have removed:
 * - `hasArrived` (`lib/threeWayMerge.ts`, `merging/mergeWithServerNote.ts`): a text was sent, and its answer got lost. Where all of it is there,
 *   the rest has been changed by others since.
 * - `withoutReturned` (`mergeWithServerNote.ts`): a paragraph was taken out and put back, and only the first of the two has arrived.
 * - `withKnownLines` (`mergeWithServerNote.ts`): after a conversion, or cut and put elsewhere, a line has another id, and says the same.
 * - `isTyped` (`threeWayMerge.ts`, `mergeWithServerNote.ts`): of two words that begin alike, one is half of the other only if this device has
 *   typed both.
 * - `takenIn` (`mergeBase/ancestry.ts`): a name was typed on that of another window, which brings its words itself.
 * - `withoutOlder` (`merging/mergeWithConvertedNote.ts`): pane and queue bring the same words into a note's new format, one of them as they
 *   were a moment earlier.
 */

// ---- a note takes no more words: where do they go? ----

/*
 * What can't get into its note ends in a copy. Where a note is locked, thrown away, closed to its writer or gone, these decide;
 * without them, a locked note would change, or words stay where nobody is shown them:
 * - `hasUnsentTaskChanges` (`saveChain/safety.ts`): a lock holds against words that were typed before it came, not against those that
 *   somebody is typing on a good line.
 * - `unlessLocked` (`queue/replay.ts`, `conflicts/sendNonConflictingText.ts`): the same for what comes late, where only the server knows.
 * - `isNoteInaccessible` (`reading/serverNote.ts`): the note is gone, or the right to it. Where notes are switched off, words wait.
 * - `isAsked` (`drafts/orphanedDrafts.ts`): in such a note, nobody is asked what becomes of a draft.
 * - `isOpen` and `isShared` (`conflicts/copies.ts`): a copy may be closed, too, or have been taken elsewhere. The next one takes
 *   the words.
 */

// ---- the server has got a text: drafts that it makes needless (`drafts/drafts.ts`) ----

interface Draft {
  title: string
  content: string
  ancestry?: Ancestry
}

type DraftRule =
  /** It is the very text. */
  | 'same'
  /** The text has grown from it. */
  | 'outgrown'

/** null: the draft holds words that have yet to arrive. `ancestry`: of the text. */
export function checkDraftDelivered(
  draft: Draft,
  text: { title?: string; content?: string },
  ancestry: Ancestry | undefined,
): DraftRule | null {
  const { title, content } = draft
  if (content === text.content && (text.title === undefined || title === text.title)) return 'same'
  // The same text under a title that came later, and was still being typed when the browser died.
  if (content === text.content && !descendsFrom(ancestry, 'title', title)) return null
  const isOlder = text.content !== undefined && descendsFrom(ancestry, 'content', content)
  return isOlder && (!hasGoneOnFrom(draft, text) || isTakenBack(draft, text, ancestry)) ? 'outgrown' : null
}

/** A save that failed late may have been queued after the draft, and is older all the same. */
export function hasGoneOnFrom({ content, ancestry }: Draft, text: { content?: string }): boolean {
  return text.content !== undefined && content !== text.content && descendsFrom(ancestry, 'content', text.content)
}

/** Both texts have grown from each other, since the later one says again what was there before: its past knows the draft. */
function isTakenBack({ content, ancestry }: Draft, text: { content?: string }, later?: Ancestry): boolean {
  const [draft, now] = [content, text.content].map((written) => contentFingerprint(written))
  const isNow = (mark: TextFingerprints) => mark.content === now
  const at = later?.passed.findLastIndex((mark) => mark.content === draft) ?? -1
  return at >= 0 && !!later?.passed.slice(at).some(isNow) && !ancestry?.passed.some(isNow)
}

/** The versions since have come about by this very text. */
export function grewThrough(draft: Draft, base: TextFingerprints | undefined): boolean {
  return !!base?.content && !!draft.ancestry?.passed.some(({ content }) => content === base.content)
}
