import { useCallback, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { getServerUrl } from '@/api/serverAddress'
import { getTokenUserId } from '@/api/session'
import { on } from '@/lib/events'

/* Cache of the user's icons for notes. Requests of cards that become visible at about the same time are combined. */

/** Milliseconds in which requests are combined, so that scrolling doesn't render the list again in every frame. */
const batchDelay = 50
const maxBatchSize = 200
const firstRetryDelay = 2000
const maxRetryDelay = 5 * 60_000
/** `null` for notes without an icon. */
const icons = new Map<string, string | null>()
/** For each note, the number of the request or change that set its icon. Responses to earlier ones are ignored. */
const requestNumbers = new Map<string, number>()
const pending = new Set<string>()
/** Notes that will soon be visible. */
let prefetchedIds: readonly string[] = []
const listenersByNote = new Map<string, Set<() => void>>()
let lastRequestNumber = 0
let timer: ReturnType<typeof setTimeout> | undefined
let isLoading = false
let failures = 0
let account: string | null = null
let isListening = false

export const getCachedNoteIcon = (noteId: string) => icons.get(noteId) ?? null

/** The icon of a visible note, or `null` while it is unknown or when there is none. */
export function useNoteIcon(noteId: string): string | null {
  const subscribe = useCallback((listener: () => void) => subscribeNoteIcon(noteId, listener), [noteId])
  return useSyncExternalStore(subscribe, () => getCachedNoteIcon(noteId))
}

function subscribeNoteIcon(noteId: string, listener: () => void): () => void {
  listenForChanges()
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

/** Loads icons before their cards are rendered, because icons that arrive later render the list again. */
export function prefetchNoteIcons(noteIds: readonly string[]): void {
  prefetchedIds = noteIds.filter((id) => !icons.has(id))
  loadPendingSoon()
}

function loadPendingSoon(): void {
  if (pending.size + prefetchedIds.length === 0 || isLoading || timer !== undefined) return
  const pause = failures === 0 ? batchDelay : Math.min(maxRetryDelay, firstRetryDelay * 2 ** (failures - 1))
  timer = setTimeout(loadPending, pause)
}

async function loadPending(): Promise<void> {
  timer = undefined
  // Cards that were scrolled past request their icon when they are visible again.
  const visibleIds = [...pending].filter((id) => listenersByNote.has(id))
  const missingIds = [...visibleIds, ...prefetchedIds].filter((id) => !icons.has(id)).slice(0, maxBatchSize)
  pending.clear()
  prefetchedIds = []
  isLoading = true
  await loadNoteIcons(missingIds)
  isLoading = false
  queueNoteIconLoad(listenersByNote.keys())
}

/** Loads the icons again, even if they are in the cache. */
export async function loadNoteIcons(noteIds: Iterable<string>): Promise<void> {
  const ids = [...new Set(noteIds)].filter(Boolean).slice(0, maxBatchSize)
  if (ids.length === 0) return
  const requestNumber = ++lastRequestNumber
  const requestAccount = refreshAccount()
  try {
    const { icons: found } = await api.getNoteIcons(ids)
    if (refreshAccount() !== requestAccount) return
    failures = 0
    for (const id of ids) storeIcon(id, found[id], requestNumber)
  } catch (error) {
    failures += 1
    console.warn('[note-icons] batch load failed:', error)
  }
}

/** Saves an icon. Rejects with the server's error. */
export async function saveNoteIcon(noteId: string, icon: string | null): Promise<string | null> {
  const requestAccount = refreshAccount()
  const { icon: saved } = await api.setNoteIcon(noteId, icon)
  if (refreshAccount() === requestAccount) setCachedNoteIcon(noteId, saved)
  return saved
}

function setCachedNoteIcon(noteId: string, icon: string | null): void {
  storeIcon(noteId, icon, ++lastRequestNumber)
}

function storeIcon(noteId: string, icon: unknown, requestNumber: number): void {
  if (!noteId || requestNumber < (requestNumbers.get(noteId) ?? 0)) return
  requestNumbers.set(noteId, requestNumber)
  const value = (typeof icon === 'string' && icon.trim()) || null
  const hasChanged = value !== getCachedNoteIcon(noteId)
  icons.set(noteId, value)
  if (hasChanged) for (const listener of listenersByNote.get(noteId) ?? []) listener()
}

/** Returns the current account and clears the cache after a change of the account. */
function refreshAccount(): string {
  const current = `${getServerUrl()} ${getTokenUserId()}`
  if (account === current) return current
  account = current
  failures = 0
  icons.clear()
  requestNumbers.clear()
  for (const listeners of listenersByNote.values()) for (const listener of listeners) listener()
  return current
}

/** Starts to follow icon changes, once per page. */
function listenForChanges(): void {
  if (isListening) return
  isListening = true
  on('sorna:token-changed', () => {
    refreshAccount()
    queueNoteIconLoad(listenersByNote.keys())
  })
  realtimeClient.on('note:list-updated', ({ note }) => {
    if (note?.id && note.icon !== undefined) setCachedNoteIcon(note.id, note.icon)
  })
  // Another device may have changed icons while this page was in the background.
  window.addEventListener('focus', () => void loadNoteIcons(listenersByNote.keys()))
}
