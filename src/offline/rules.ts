import type { Note } from '@/api/records'
import { mergeTexts } from '@/lib/threeWayMerge'
import { descendsFrom, hasContentFields, isOtherFormat, isTextField, mergeNoteTitle } from './mergeBase/ancestry'
import type { Ancestry, MergeFunction, NotePayload, TextFingerprints } from './mergeBase/ancestryRecords'
import { contentFingerprint } from './mergeBase/snapshots'
import { isVersionConflictItem, type OfflineQueueItem } from './queue/items'

/*
 * The rules that decide whether a text has reached the server, and what happens to it, in the order in which they
 * apply, from typing to the server. The first match decides.
 *
 * A note's trace (`trace.ts`), which users can save with the diagnostics, has one line for each decision: time, window,
 * rule and the texts involved, each with the version that it is based on and its fingerprint. `0:811c9dc5` is the empty
 * text.
 * - `own` is the text to decide about, `asked` that text without merged changes of others, `joined` the merged text.
 * - `base` is the server's text when `own` was begun. With a wrong base, old text is treated as new.
 * - `why` is the reason why a text wasn't saved: a status, or no response. `newNote`: its note isn't created yet.
 *   `nameAlone`: others have changed the text, so the queue sends only the title.
 *
 * If text is missing, find the last line that has it. If text is duplicated, find the first text that is too long, and
 * check whether it was merged over a `base` older than that of `own`. For an unnecessary copy, `copy.made` in its trace
 * names the original note (`of`), whose trace has the reason: `meet.clashes` or `queue.refused`.
 */

/** All rules, by the module that applies them. */
export type Rule =
  /** The server has created the note. If the response is lost, `queue.creates` follows with the same id. */
  | 'note.made'
  // ---- the pane: `src/pane/controller/` ----
  | 'pane.typed'
  | 'pane.named'
  /** The note was converted to another format, and unsent text is moved into the new text. */
  | 'pane.takesAlong'
  | 'pane.showsServer'
  /** The server has a newer text, but there are unsent changes here. */
  | 'pane.keepsOwn'
  // ---- long notes, of which only changed blocks are sent: `src/editor/noteSaver.ts` ----
  | 'blocks.sent'
  | 'blocks.confirmed'
  /** The server doesn't have all of the user's text yet: the rest follows. */
  | 'blocks.incomplete'
  /** The complete text is sent instead. */
  | 'blocks.refused'
  // ---- one save: `saveChain/safety.ts` ----
  | 'save.sent'
  /** The text was merged with others' changes first. */
  | 'save.sentJoined'
  | 'save.confirmed'
  /** With status 409, the server has a newer version: the next lines show how both are merged. */
  | 'save.refused'
  /** The server has the same version, but lacks text of other windows that this text is based on. */
  | 'save.aheadOfServer'
  /** The queue sends the text later. Its line before this one gives the reason. */
  | 'save.waits'
  /** The queue has newer text that includes this one. */
  | 'save.overtaken'
  // ---- the server has a newer version: `mergeBase/rebase.ts` ----
  | `meet.${RebaseRule}`
  // ---- adding a text to the queue: `queue/coalesce.ts` ----
  | `queue.${QueueRule}`
  | 'queue.creates'
  /** The note is permanently deleted, with all of its queued changes. */
  | 'queue.deletes'
  // ---- sending the queue: `queue/replay.ts` ----
  /** POST creates the note, blank if it was edited since: its text follows with PUT. */
  | 'queue.sent'
  | 'queue.delivered'
  /** Newer text was merged in during the request, and stays queued. */
  | 'queue.typedOn'
  /** The session has expired, the failure is temporary, or notes are disabled there: the text stays queued. */
  | 'queue.postponed'
  /** No response, a server error, or a web page instead of a response. The text is sent again. */
  | 'queue.unanswered'
  /**
   * 409: the server has a newer text, or already has the note. Text refused with 403 or 404, or because of a lock,
   * becomes a conflict; other writes are blocked. Without a `code`, the response is from a proxy, not from our server.
   */
  | 'queue.refused'
  /** The note was converted: the pane that shows it moves the text into the new format. */
  | 'queue.leftToPane'
  /** Marked as a conflict, which becomes a copy. */
  | 'queue.filed'
  // ---- drafts: `drafts/` ----
  /** The server has a later version of this text. */
  | 'draft.outgrown'
  /** It was written before a confirmed save was sent. */
  | 'draft.typedBefore'
  | 'draft.takenOver'
  | 'draft.dropped'
  | 'draft.discarded'
  /** The user is asked whether to restore it. */
  | 'draft.offered'
  /** Its window is closed: the draft is added to the queue. */
  | 'draft.queued'
  // ---- opening a note with unsent text: `drafts/unsentText.ts`, `reading/notesWithUnsentText.ts` ----
  | 'open.onQueued'
  | 'open.withWaiting'
  /** This text conflicts with other unsent text, and isn't shown. */
  | 'open.withoutClashing'
  /** Includes unsent text of the note's shared document. */
  | 'open.withDocument'
  /** The server has a newer text, but there are unsent changes here. */
  | 'open.keepsOwn'
  /** Other windows have opened, closed or sent something since the note was read. */
  | 'open.again'
  // ---- conflicts and their copies: `conflicts/` ----
  /** Without `server`, the note was deleted or the user has lost access. */
  | 'conflict.filed'
  /** The user kept typing in a text that is in conflict. */
  | 'conflict.held'
  | 'conflict.outgrown'
  | 'conflict.same'
  | 'conflict.saysNothingNew' // The user has only moved, removed or undone something.
  | 'conflict.copied'
  | 'conflict.restBrought' // The blocks without conflict are sent to the note.
  | 'copy.made'
  | 'copy.grows' // Later text is added to the existing copy.
  // ---- collaboratively edited notes: `shared/`, and `startCollaboration.ts` of the pane ----
  | 'document.joined'
  | 'document.inStep' // The server has all local changes.
  /** The local document has changes that the server lacks. */
  | 'document.bringsWords'
  /** The server has stored the changes made here. */
  | 'document.confirmed'
  /** The server has copied the document's text to the note, which it does when typing pauses. */
  | 'document.newVersion'
  | 'document.exchanged' // By a request instead of the realtime connection.
  | `document.left.${string}`
  /** The server doesn't accept the document: its text is saved as a whole. */
  | 'document.leftAsWhole'

// ---- adding a text to the queue (`queue/coalesce.ts`) ----

type QueueRule =
  /** The note isn't created yet: the text is added to the create request. */
  | 'joinsCreate'
  /** It continues an older text of its page that is in conflict. */
  | 'heldInConflict'
  /** It was written before the queued text, on an older version: others' later changes are in the queued one. */
  | 'goesFirst'
  /** It continues the queued text, and replaces it. */
  | 'merged'
  /** It doesn't continue any queued text, and is queued separately. */
  | 'added'

/** Decides how a write is added to the queue. `queuedItem`: the queued write that the rule refers to. */
export function decideEnqueue(
  queue: readonly OfflineQueueItem[],
  item: OfflineQueueItem,
): { rule: QueueRule; queuedItem?: OfflineQueueItem | undefined } {
  const hasText = hasContentFields(item.body)
  const create = queue.findLast(({ noteId, type }) => noteId === item.noteId && type === 'createNote')
  if (create && (!hasText || create.page === item.page)) return { rule: 'joinsCreate', queuedItem: create }
  const samePage = queue.filter((other) => isOfSamePage(other, item))
  const conflicted = samePage.findLast(isVersionConflictItem)
  if (conflicted && hasText && !isPastConflict(versionOf(item.body), conflicted)) {
    return { rule: 'heldInConflict', queuedItem: conflicted }
  }
  const queuedItem = samePage.findLast((other) => !isVersionConflictItem(other))
  if (queuedItem && isNewerThan(queuedItem, item)) return { rule: 'goesFirst', queuedItem }
  return { rule: queuedItem && (!hasText || isContinued(queuedItem, item)) ? 'merged' : 'added', queuedItem }
}

export const isOfSamePage = ({ noteId, type, page }: OfflineQueueItem, item: OfflineQueueItem) =>
  noteId === item.noteId && type === 'updateNote' && page === item.page

export const versionOf = (body: OfflineQueueItem['body']) =>
  typeof body?.version === 'number' ? body.version : undefined

/** Whether the new text is based on the queued one. False if the note was read again in between. */
export function isContinued(queuedItem: OfflineQueueItem, item: Pick<OfflineQueueItem, 'body' | 'ancestry'>): boolean {
  const { content, title } = queuedItem.body ?? {}
  if (typeof content !== 'string') {
    const next = item.body?.title
    const isRenamed = typeof title === 'string' && typeof next === 'string' && next !== title
    return !isRenamed || descendsFrom(item.ancestry, 'title', title)
  }
  const version = versionOf(item.body)
  return (
    version === undefined ||
    version <= (versionOf(queuedItem.body) ?? 0) ||
    item.body?.content === content ||
    descendsFrom(item.ancestry, 'content', content)
  )
}

/** Whether the new text was written before the queued one, on an older version of the note. */
function isNewerThan(queuedItem: OfflineQueueItem, { body, ancestry }: OfflineQueueItem): boolean {
  const [queued, content] = [queuedItem.body?.content, body?.content]
  if (typeof queued !== 'string' || typeof content !== 'string' || queued === content) return false
  return (
    (versionOf(body) ?? Number.POSITIVE_INFINITY) < (versionOf(queuedItem.body) ?? 0) &&
    !descendsFrom(ancestry, 'content', queued)
  )
}

/** Whether a text on this version continues the server's text, and no longer the one in conflict. */
export function isPastConflict(version: number | undefined, conflict: { serverVersion?: number }): boolean {
  return version !== undefined && conflict.serverVersion !== undefined && version >= conflict.serverVersion
}

// ---- rebasing a text on a newer one of the server (`mergeBase/rebase.ts`) ----

/** Decided for the title, then for the text. */
type RebaseRule =
  /** The server has an earlier version of this text, which is replaced. */
  | 'goesOn'
  /** The text equals its base, but the server may have received a version in between, which is undone. */
  | 'takenBack'
  /** The text equals its base: only others have changed something, and their text is kept. */
  | 'untouched'
  /** Both have changed it, and the changes are merged. */
  | 'joined'
  /** The server already has all changes made here. */
  | 'arrived'
  /** Both have changed the same place, or the merge base is unknown. The text becomes a copy. */
  | 'clashes'
  /** The merge base of a title is unknown. */
  | 'unknown'

export type Rebase<T> =
  /** `isMerged`: includes changes of others that the user's editor doesn't have yet. */
  { kind: 'send'; payload: T; isMerged: boolean } | { kind: 'delivered' } | { kind: 'conflict' }

export interface RebaseOptions {
  /** No open editor still shows the older text. */
  isUnattended: boolean
  merge?: MergeFunction
}

type Decision = [field: 'title' | 'content', rule: RebaseRule]
export type TracedRebase<T> = Rebase<T> & { decisions: Decision[] }

/** `merge` is set once the merge base is loaded. Without it, changes by both sides are a conflict. */
export function decideRebase<T extends object>(
  payload: T,
  ancestry: Ancestry | undefined,
  server: Note,
  { isUnattended, merge }: RebaseOptions,
): TracedRebase<T> {
  const decisions: Decision[] = []
  const decide = (...decision: Decision) => decisions.push(decision)
  const next = { ...payload } as T & NotePayload
  let hasChanges = false
  let isMerged = false
  const isConverted = isOtherFormat(payload, server)
  /** A note may be restored to an older format and text, which must not count as an earlier version of this one. */
  const isEarlierVersion = (field: 'title' | 'content') =>
    descendsFrom(ancestry, field, server[field]) && !(isConverted && field === 'content')
  for (const field of ['title', 'content'] as const) {
    const mine = next[field]
    if (typeof mine !== 'string' || mine === server[field]) continue
    if (isEarlierVersion(field)) {
      decide(field, 'goesOn')
      hasChanges = true
    } else if (contentFingerprint(mine) === ancestry?.base?.[field] && (field === 'title' || isUnattended)) {
      // Undo text that the server received although its response was lost.
      const merged = field === 'content' && !isConverted ? merge?.(next, server) : null
      if (merged && !merged.isDelivered) {
        decide(field, 'takenBack')
        next.content = merged.content
        next.contentText = merged.contentText
        isMerged = true
        hasChanges = true
        continue
      }
      decide(field, 'untouched')
      delete next[field]
      if (field === 'content') delete next.contentText
    } else if (field === 'title') {
      const title = mergeNoteTitle(server, mine, ancestry)
      decide(field, title === null ? 'unknown' : 'joined')
      if (title === null && typeof next.content === 'string') return { kind: 'conflict', decisions }
      // A title alone never causes a copy.
      next.title = title ?? mergeTexts('', mine, server.title)
      if (next.title !== mine) isMerged = true
      if (next.title !== server.title) hasChanges = true
    } else {
      const merged = merge?.(next, server)
      decide(field, !merged ? 'clashes' : merged.isDelivered ? 'arrived' : 'joined')
      if (!merged) return { kind: 'conflict', decisions }
      next.content = merged.content
      next.contentText = merged.contentText
      if (isConverted) next.contentFormat = server.contentFormat ?? 'tiptap-json'
      isMerged = true
      if (!merged.isDelivered) hasChanges = true
    }
  }
  if (next.contentFormat && next.contentFormat !== (server.contentFormat ?? 'tiptap-json')) {
    // The format doesn't apply to a text that someone else wrote.
    if (typeof next.content === 'string' || isEarlierVersion('content')) hasChanges = true
    else delete next.contentFormat
  }
  const hasOtherFields = Object.keys(next).some((name) => name !== 'version' && !isTextField(name))
  if (!hasChanges && !hasOtherFields) return { kind: 'delivered', decisions }
  return { kind: 'send', payload: { ...next, version: server.version }, isMerged, decisions }
}

/** Whether the text equals its base again, while the server may have received a version in between. */
export function isReverted({ content }: NotePayload, ancestry: Ancestry | undefined): boolean {
  const fingerprint = contentFingerprint(content)
  return (
    !!fingerprint &&
    fingerprint === ancestry?.base?.content &&
    ancestry.passed.some((passed) => (passed.content ?? fingerprint) !== fingerprint)
  )
}

// ---- merging: which changes are whose? ----

/*
 * Merging has its own rules, or text would be duplicated or count as removed by others: `hasArrived`,
 * `withoutRestoredBlocks` and `restoreLineIds` (`merging/mergeWithServerNote.ts`), `isTyped` (`lib/threeWayMerge.ts`),
 * `takenIn` (`mergeBase/ancestry.ts`), and `withoutOutdatedChanges` (`merging/mergeWithConvertedNote.ts`).
 */

// ---- text for notes that can't be edited any more ----

/*
 * Text becomes a copy if its note is locked, trashed, inaccessible or deleted:
 * - `hasQueuedText` (`saveChain/safety.ts`) and `unlessLocked` (`queue/replay.ts`,
 *   `conflicts/sendNonConflictingText.ts`): a lock refuses text that was queued before, but not text that is being
 *   typed online.
 * - `isNoteInaccessible` (`reading/serverNote.ts`): if notes are only disabled, the text stays queued.
 * - `canAskUser` (`drafts/orphanedDrafts.ts`): for such a note, the user isn't asked about orphaned drafts.
 * - `acceptsText` and `canBeExtended` (`conflicts/copies.ts`): another copy is created if this one was moved or closed.
 */

// ---- drafts that a confirmed save makes obsolete (`drafts/drafts.ts`) ----

interface Draft {
  title: string
  content: string
  ancestry?: Ancestry
}

type DraftRule =
  | 'same'
  /** The saved text is a later version of the draft. */
  | 'outgrown'

/** Returns null if the draft has text that the server doesn't have. `ancestry`: that of the saved text. */
export function checkDraftDelivered(
  draft: Draft,
  text: { title?: string; content?: string },
  ancestry: Ancestry | undefined,
): DraftRule | null {
  const { title, content } = draft
  if (content === text.content && (text.title === undefined || title === text.title)) return 'same'
  // The same text with a newer title, which was still being typed when the browser crashed.
  if (content === text.content && !descendsFrom(ancestry, 'title', title)) return null
  const isOlder = text.content !== undefined && descendsFrom(ancestry, 'content', content)
  return isOlder && (!continuesText(draft, text) || isDraftUndone(draft, text, ancestry)) ? 'outgrown' : null
}

/** Whether the draft continues the text. A queued text may be older than the draft even if it was queued later. */
export function continuesText({ content, ancestry }: Draft, text: { content?: string }): boolean {
  return text.content !== undefined && content !== text.content && descendsFrom(ancestry, 'content', text.content)
}

/** Whether the later text reverts the draft. Each is then an ancestor of the other: the order of texts decides. */
function isDraftUndone({ content, ancestry }: Draft, text: { content?: string }, later?: Ancestry): boolean {
  const [draftFingerprint, textFingerprint] = [content, text.content].map((written) => contentFingerprint(written))
  const hasSameText = (fingerprint: TextFingerprints) => fingerprint.content === textFingerprint
  const index = later?.passed.findLastIndex((fingerprint) => fingerprint.content === draftFingerprint) ?? -1
  return index >= 0 && !!later?.passed.slice(index).some(hasSameText) && !ancestry?.passed.some(hasSameText)
}

/** Whether the newer versions were created by saves of this draft. */
export function isOwnVersion(draft: Draft, base: TextFingerprints | undefined): boolean {
  return !!base?.content && !!draft.ancestry?.passed.some(({ content }) => content === base.content)
}
