import { useCallback, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { getServerUrl } from '@/api/serverAddress'
import { getTokenUserId } from '@/api/session'
import { on } from '@/lib/events'

/*
 * The signs that the user gave to notes, as far as this page has needed them. Cards ask for theirs when they come into
 * sight; what they ask for within a moment is one request.
 */

/** Of some frames: an answer in each would have the list drawn twice while it scrolls. Cards ask before they are in sight. */
const batchDelay = 50
const maxAtOnce = 200
const firstRetry = 2000
const maxRetry = 5 * 60_000
/** null: known to have none. */
const icons = new Map<string, string | null>()
/** When what is known of a note was asked for or told. Answers to older questions change nothing. */
const knownSince = new Map<string, number>()
const pending = new Set<string>()
/** Notes that will soon come into sight. */
let expected: readonly string[] = []
const listenersByNote = new Map<string, Set<() => void>>()
let moment = 0
let timer: ReturnType<typeof setTimeout> | undefined
let isLoading = false
let failures = 0
let account: string | null = null
let isFollowing = false

export const getCachedNoteIcon = (noteId: string) => icons.get(noteId) ?? null

/** The icon of a note on the screen; null while it is unknown, and when there is none. */
export function useNoteIcon(noteId: string): string | null {
  const subscribe = useCallback((listener: () => void) => subscribeNoteIcon(noteId, listener), [noteId])
  return useSyncExternalStore(subscribe, () => getCachedNoteIcon(noteId))
}

function subscribeNoteIcon(noteId: string, listener: () => void): () => void {
  followChanges()
  const listeners = listenersByNote.get(noteId) ?? new Set()
  listenersByNote.set(noteId, listeners.add(listener))
  queueNoteIconLoad([noteId])
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0 && listenersByNote.get(noteId) === listeners) listenersByNote.delete(noteId)
  }
}

function queueNoteIconLoad(noteIds: Iterable<string>): void {
  for (const id of noteIds) if (id && !icons.has(id)) pending.add(id)
  loadPendingSoon()
}

/** Icons that are there before their cards are drawn with them: coming later, they have the list drawn again. */
export function prefetchNoteIcons(noteIds: readonly string[]): void {
  expected = noteIds.filter((id) => !icons.has(id))
  loadPendingSoon()
}

function loadPendingSoon(): void {
  if (pending.size + expected.length === 0 || isLoading || timer !== undefined) return
  const pause = failures === 0 ? batchDelay : Math.min(maxRetry, firstRetry * 2 ** (failures - 1))
  timer = setTimeout(loadPending, pause)
}

async function loadPending(): Promise<void> {
  timer = undefined
  // What has been scrolled past is asked for when it comes back.
  const inSight = [...pending].filter((id) => listenersByNote.has(id))
  const wanted = [...inSight, ...expected].filter((id) => !icons.has(id)).slice(0, maxAtOnce)
  pending.clear()
  expected = []
  isLoading = true
  await loadNoteIcons(wanted)
  isLoading = false
  queueNoteIconLoad(listenersByNote.keys())
}

/** Asks again, whatever is known. */
export async function loadNoteIcons(noteIds: Iterable<string>): Promise<void> {
  const asked = [...new Set(noteIds)].filter(Boolean).slice(0, maxAtOnce)
  if (asked.length === 0) return
  const askedAt = ++moment
  const askedFor = enterAccount()
  try {
    const { icons: found } = await api.getNoteIcons(asked)
    if (enterAccount() !== askedFor) return
    failures = 0
    for (const id of asked) take(id, found[id], askedAt)
  } catch (error) {
    failures += 1
    console.warn('[note-icons] batch load failed:', error)
  }
}

/** Fails with the server's answer. */
export async function saveNoteIcon(noteId: string, icon: string | null): Promise<string | null> {
  const savedFor = enterAccount()
  const { icon: saved } = await api.setNoteIcon(noteId, icon)
  if (enterAccount() === savedFor) setCachedNoteIcon(noteId, saved)
  return saved
}

function setCachedNoteIcon(noteId: string, icon: string | null): void {
  take(noteId, icon, ++moment)
}

function take(noteId: string, icon: unknown, since: number): void {
  if (!noteId || since < (knownSince.get(noteId) ?? 0)) return
  knownSince.set(noteId, since)
  const value = (typeof icon === 'string' && icon.trim()) || null
  const isNews = value !== getCachedNoteIcon(noteId)
  icons.set(noteId, value)
  if (isNews) for (const listener of listenersByNote.get(noteId) ?? []) listener()
}

/** Whose icons these are. Another account finds none of them. */
function enterAccount(): string {
  const current = `${getServerUrl()} ${getTokenUserId()}`
  if (account === current) return current
  account = current
  failures = 0
  icons.clear()
  knownSince.clear()
  for (const listeners of listenersByNote.values()) for (const listener of listeners) listener()
  return current
}

/** From the first card on, as long as the page lives. */
function followChanges(): void {
  if (isFollowing) return
  isFollowing = true
  on('sorna:token-changed', () => {
    enterAccount()
    queueNoteIconLoad(listenersByNote.keys())
  })
  realtimeClient.on('note:list-updated', ({ note }) => {
    if (note?.id && note.icon !== undefined) setCachedNoteIcon(note.id, note.icon)
  })
  // Another device may have changed them while this page slept.
  window.addEventListener('focus', () => void loadNoteIcons(listenersByNote.keys()))
}
