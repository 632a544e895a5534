import type { Note } from '@/api/records'
import { containsWords, removeWords } from '@/lib/textWords'
import { mergeTexts } from '@/lib/threeWayMerge'
import type { Ancestry, MergeBaseFingerprints, NotePayload, TextFingerprints } from './ancestryRecords'
import { rememberServerVersion } from './mergeBases'
import { contentFingerprint } from './snapshots'
import { isTypedHere, keepTypedWords } from './typedWords'

/*
 * The history of an edit. Queue and editor save the same note, and responses get lost, so a newer version on the server
 * may be this user's own. To detect changes by others, every edit carries fingerprints of the texts that it is based
 * on.
 */

export interface TitleOrigin {
  ancestry?: Ancestry | undefined
  baseVersion: number
}

const textFields = ['title', 'content', 'contentText', 'contentFormat'] as const
/** Earlier texts to keep at each end of the list: responses get lost when a connection breaks or returns. */
const maxAtEachEnd = 12
/** Most recently used versions to keep: an editor may stay on an old version while others keep editing. */
const maxVersions = 12
const ancestries = new Map<string, Map<number, Ancestry>>()

export function hasContentFields(payload: object | null | undefined): boolean {
  return textFields.some((field) => (payload as NotePayload | null | undefined)?.[field] != null)
}

export const isTextField = (name: string) => (textFields as readonly string[]).includes(name)

export function fingerprintsOf(text: { title?: unknown; content?: unknown }): TextFingerprints {
  const title = contentFingerprint(text.title)
  const content = contentFingerprint(text.content)
  return { ...(title && { title }), ...(content && { content }) }
}

export function mergeBaseOf(note: Pick<Note, 'title' | 'content'> & { version?: number }): MergeBaseFingerprints {
  const { version, title } = note
  return { ...fingerprintsOf(note), titleText: title, ...(version !== undefined && { version }) }
}

export function extendAncestry(
  ancestry: Ancestry | undefined,
  ...texts: { title?: unknown; content?: unknown }[]
): Ancestry {
  const base = ancestry?.base?.titleText
  function withTitle(text: { title?: unknown; content?: unknown }): MergeBaseFingerprints {
    const isNew = typeof text.title === 'string' && text.title !== base
    return { ...fingerprintsOf(text), ...(isNew && { titleText: text.title as string }) }
  }
  return { ...ancestry, passed: texts.map(withTitle).reduce(addEntry, ancestry?.passed ?? []) }
}

function addEntry(passed: MergeBaseFingerprints[], entry: MergeBaseFingerprints): MergeBaseFingerprints[] {
  if (!entry.title && !entry.content) return passed
  const all = [...passed.filter((other) => !hasSameFingerprints(other, entry)), entry]
  return all.length <= 2 * maxAtEachEnd ? all : [...all.slice(0, maxAtEachEnd), ...all.slice(-maxAtEachEnd)]
}

const hasSameFingerprints = (a: TextFingerprints, b: TextFingerprints) => a.title === b.title && a.content === b.content

/** Combines the ancestries of a text and a newer version. `isRebased`: `newer` is based on later server text. */
export function mergeAncestry(older: Ancestry | undefined, newer: Ancestry | undefined, isRebased: boolean): Ancestry {
  const passed = (newer?.passed ?? []).reduce(addEntry, older?.passed ?? [])
  const takenIn = [...new Set([...(older?.takenIn ?? []), ...(newer?.takenIn ?? [])])]
  const combined = { passed, ...(takenIn.length > 0 && { takenIn }) }
  if (!isRebased) return { base: older?.base ?? newer?.base, ...combined }
  return { base: newer?.base, ...combined, passed: older?.base ? addEntry(passed, older.base) : passed }
}

/** Whether `newer` was written after its page had merged others' changes made since `older` began. */
export function hasNewerMergeBase(older: Ancestry | undefined, newer: Ancestry | undefined): boolean {
  const content = older?.base?.content
  return !!content && content !== newer?.base?.content && !!newer?.passed.some((entry) => entry.content === content)
}

export function descendsFrom(ancestry: Ancestry | undefined, field: 'title' | 'content', text: string): boolean {
  const fingerprint = contentFingerprint(text)
  return ancestry?.base?.[field] === fingerprint || !!ancestry?.passed.some((passed) => passed[field] === fingerprint)
}

/** Merges the user's title with others' changes to it. Returns null if its merge base is unknown. */
export function mergeNoteTitle(
  { id, title: others }: Pick<Note, 'id' | 'title'>,
  own: string,
  ancestry: Ancestry | undefined,
): string | null {
  if (own === others || descendsFrom(ancestry, 'title', others)) return own
  const base = ancestry?.base?.titleText
  if (base === undefined) return null
  return mergeSentTitle(id, { base, own, others }, ancestry)
}

/** Merges titles when the server may already have `own`, or earlier versions of it. */
function mergeSentTitle(
  noteId: string,
  { base, own, others }: { base: string; own: string; others: string },
  { passed = [], takenIn = [] }: Partial<Ancestry> = {},
): string {
  // Other windows' words that neither the server nor this user has changed. They keep their position in `others`.
  const otherWindowsWords = new Set(
    takenIn
      .map((text) => text.split(/\s+/).filter((word) => !containsWords(base, word)))
      .filter((words) => words.every((word) => containsWords(others, word)))
      .flat()
      .filter((word) => containsWords(own, word)),
  )
  const withoutOtherWindows = (text: string) => [...otherWindowsWords].reduce(removeWords, text)
  const fingerprint = contentFingerprint(own)
  const index = passed.findLastIndex(({ title }) => title === fingerprint)
  const earlier = passed.slice(0, index === -1 ? passed.length : index).flatMap(({ titleText }) => titleText ?? [])
  const isTyped = (word: string) => isTypedHere(noteId, word)
  const sent = [...earlier, own].map(withoutOtherWindows)
  return mergeTexts(base, withoutOtherWindows(own), others, { sent, isTyped })
}

/** Like `mergeNoteTitle`, for a note that may be older than the title's merge base, such as a local copy. */
export function mergeNoteTitleUnlessOlder(
  note: Pick<Note, 'id' | 'title' | 'version'>,
  own: string,
  { ancestry, baseVersion }: TitleOrigin,
): string | null {
  return note.version >= baseVersion ? mergeNoteTitle(note, own, ancestry) : own
}

// ---- what this page knows, by note and server version ----

/** Records the server's text of a note as the merge base of later edits. */
export function rememberServerText(note: Pick<Note, 'id' | 'version' | 'title' | 'content'>): void {
  rememberServerVersion(note)
  setAncestry(note.id, note.version, { passed: [], ...versionsOf(note.id).get(note.version), base: mergeBaseOf(note) })
}

function setAncestry(noteId: string, version: number, ancestry: Ancestry): void {
  const versions = versionsOf(noteId)
  versions.delete(version)
  versions.set(version, ancestry)
  for (const old of [...versions.keys()].slice(0, -maxVersions)) versions.delete(old)
}

function versionsOf(noteId: string): Map<number, Ancestry> {
  const versions = ancestries.get(noteId) ?? new Map<number, Ancestry>()
  ancestries.set(noteId, versions)
  return versions
}

/** Records a text on this version that later edits of this page are based on. */
export function rememberOwnText(noteId: string, version: number, text: { title?: unknown; content?: unknown }): void {
  setAncestry(noteId, version, extendAncestry(versionsOf(noteId).get(version), text))
}

/** Records a title typed on `base`. `takenIn`: unsent words of other windows that `base` contains. */
export function rememberTypedTitle(
  noteId: string,
  version: number,
  { base, title, takenIn }: { base: string; title: string; takenIn: string[] },
): void {
  const ancestry = extendAncestry(ancestryOf(noteId, version), { title: base })
  setAncestry(noteId, version, mergeAncestry(ancestry, { passed: [], takenIn }, false))
  keepTypedWords(noteId, base, title)
}

/** Records a text that was sent or queued. The user may have typed more since. */
export function rememberSentText(noteId: string, version: number, text: { title?: unknown; content?: unknown }): void {
  const entry = fingerprintsOf(text)
  if (ancestryOf(noteId, version)?.passed.some((other) => hasSameFingerprints(other, entry))) return
  rememberOwnText(noteId, version, text)
}

/** The ancestry of a text of this page, without texts that were typed after it. */
export function ancestryOfText(noteId: string, version: number | undefined, text: object): Ancestry | undefined {
  const ancestry = ancestryOf(noteId, version)
  const entry = fingerprintsOf(text)
  const index = ancestry?.passed.findLastIndex((other) => hasSameFingerprints(other, entry)) ?? -1
  return ancestry && index >= 0 ? { ...ancestry, passed: ancestry.passed.slice(0, index + 1) } : ancestry
}

/** Records the ancestry of another page's text that this page continues. */
export function rememberAncestry(noteId: string, version: number, ancestry: Ancestry): void {
  setAncestry(noteId, version, ancestry)
}

/** Call when the note is opened again: earlier edits are no ancestors of new ones. Keeps only the server's text. */
export function forgetOwnTexts(noteId: string): void {
  for (const [version, { base }] of [...versionsOf(noteId)]) {
    setAncestry(noteId, version, { base, passed: base?.under ? [{ content: base.under }] : [] })
  }
}

export function ancestryOf(noteId: string, version: number | undefined): Ancestry | undefined {
  return version === undefined ? undefined : ancestries.get(noteId)?.get(version)
}

/** Whether others' changes were merged into the saved text. The editor lacks them, so its edits aren't based on it. */
export function hasRemoteChanges(saved: Pick<Note, 'title' | 'content'>, sent: NotePayload): boolean {
  return (['title', 'content'] as const).some((field) => sent[field] !== undefined && saved[field] !== sent[field])
}

/** Whether the note was converted to another format since this text was written. */
export function isOtherFormat(
  text: NotePayload,
  { contentFormat = 'tiptap-json' }: Pick<Note, 'contentFormat'>,
): boolean {
  const formats = [text.contentFormat, contentFormat]
  return formats.includes('markdown') && formats.includes('tiptap-json')
}
