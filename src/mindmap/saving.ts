import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { MindMap } from '@/api/records'
import { personalWorkspace } from '@/api/session'
import { nextWriteStamp } from '@/api/writeStamps'
import { t } from '@/i18n'
import { crc32 } from '@/lib/crc32'
import { messageOf, statusOf } from '@/lib/errors'
import { randomUuid } from '@/lib/randomUuid'
import { retryDelay } from '@/lib/retryBackoff'
import { conflictCopyTitle, getOfflineScope, isWorkspaceClosed, leaveClosedSpaces } from '@/offline'
import { toast } from '@/shell/feedback'
import { type MindMapDocument, parseMindMapData } from './document'
import { keepMap } from './localCopies'
import { mergeMindMaps } from './mergeMindMaps'
import { unsentMindMaps } from './unsentMindMaps'
import './texts'

/*
 * Saves maps as a whole, one request at a time and always with the newest document. Saving continues after the map was
 * closed or the page reloaded. Changes by others are merged; if they conflict, the document is saved as a new map.
 */

export type SaveState = 'saved' | 'saving' | 'unsaved'

interface SavingListener {
  onStateChange(): void
  onSaved(map: MindMap): void
  onMerged(id: string, document: MindMapDocument): void
  onSavedAsCopy(oldId: string, copy: MindMap): void
}

interface Entry {
  map: Pick<MindMap, 'id' | 'title' | 'workspaceId'>
  document: MindMapDocument
  /** The title entered here, and the write stamp of that change. */
  title?: string
  titleStep?: string
  /** The merge base of the next title: the title when opened, or the last one entered here. */
  baseTitle?: string
  writer: string
  version: number
  /** The server's document on which this one is based. */
  base: string
  /** Hashes of documents sent since. The server may have stored them although the response was lost. */
  sent: readonly string[]
  timer?: ReturnType<typeof setTimeout>
  storeTimer?: ReturnType<typeof setTimeout>
  isSending: boolean
  isStored: boolean
  failures: number
  /** The account to which the change belongs. It is never sent in another session. */
  scope: string
}

const saveDelay = 600
const minStoreDelay = 150
export const mindMapSaving = createMindMapSaving()

function createMindMapSaving() {
  let listener: Partial<SavingListener> = {}
  const entries = new Map<string, Entry>()
  const mergeBases = new Map<string, Pick<Entry, 'version' | 'base' | 'baseTitle'>>()
  /** Delay before storing a map locally. It increases for large maps, so that typing isn't blocked. */
  let storeDelay = minStoreDelay

  function recordServerMap(map: MindMap, scope = getOfflineScope(), baseTitle = map.title): void {
    mergeBases.set(map.id, { version: map.version, base: map.data, baseTitle })
    if (scope === getOfflineScope()) void keepMap(map)
  }

  function newEntry(fields: Pick<Entry, 'map' | 'document' | 'version' | 'base'> & Partial<Entry>): Entry {
    const initialState = { isSending: false, isStored: true, failures: 0 }
    return { sent: [], writer: randomUuid(), ...initialState, scope: getOfflineScope(), ...fields }
  }

  function schedule(map: Entry['map'], document: MindMapDocument, title?: string): void {
    const existing = entries.get(map.id)
    const entry = existing ?? newEntry({ map, document, ...(mergeBases.get(map.id) ?? { version: 0, base: '' }) })
    Object.assign(entry, { map, document, ...(title !== undefined && { title, titleStep: nextWriteStamp() }) })
    entries.set(map.id, entry)
    entry.storeTimer ||= setTimeout(() => storeLocally(entry), storeDelay)
    sendLater(entry, saveDelay)
    if (!existing) listener.onStateChange?.()
  }

  function sendLater(entry: Entry, delay: number): void {
    clearTimeout(entry.timer)
    entry.timer = setTimeout(() => void send(entry), delay)
  }

  const isCurrent = (entry: Entry) => entries.get(entry.map.id) === entry

  function storeLocally(entry: Entry): void {
    clearTimeout(entry.storeTimer)
    entry.storeTimer = undefined
    if (entry.scope !== getOfflineScope()) return
    const startedAt = performance.now()
    const { map, document, title = map.title, titleStep, baseTitle, writer, version, base, sent } = entry
    const data = JSON.stringify(document)
    const record = { title, titleStep, baseTitle, writer, workspaceId: map.workspaceId, data, version, base, sent }
    entry.isStored = unsentMindMaps.save(map.id, record)
    storeDelay = Math.max(minStoreDelay, 20 * (performance.now() - startedAt))
  }

  async function send(entry: Entry): Promise<void> {
    if (entry.isSending || !isCurrent(entry) || entry.scope !== getOfflineScope()) return
    const { document, title, titleStep, baseTitle, writer, version } = entry
    const data = JSON.stringify(document)
    entry.sent = [...new Set([...entry.sent, fingerprintOf(data)])]
    storeLocally(entry)
    entry.isSending = true
    listener.onStateChange?.()
    try {
      const response = await api.updateMindMap(
        entry.map.id,
        {
          data,
          version,
          ...(title && { title, titleStep, writer }),
        },
        baseTitle === undefined ? 'one value' : { title: baseTitle }, // Records of older versions have no base.
      )
      entry.failures = 0
      handleResponse(entry, response, document, title)
    } catch (error) {
      if (isCurrent(entry)) await handleFailure(entry, error)
    }
    entry.isSending = false
    listener.onStateChange?.()
  }

  function handleResponse(entry: Entry, response: MindMap, document: MindMapDocument, title?: string): void {
    updateBase(entry, response, title)
    if (entry.document === document) removeEntry(entry)
    else sendLater(entry, 0)
    listener.onSaved?.(response)
  }

  function updateBase(entry: Entry, map: MindMap, title?: string): void {
    recordServerMap(map, entry.scope, title)
    Object.assign(entry, { version: map.version, base: map.data, sent: [], ...(title && { baseTitle: title }) })
  }

  function removeEntry(entry: Entry): void {
    clearTimeout(entry.timer)
    clearTimeout(entry.storeTimer)
    entries.delete(entry.map.id)
    unsentMindMaps.delete(entry.map.id)
    // Several closed windows may have left changes of this map.
    if (unsentMindMaps.listOrphaned(entry.map.id).length > 0) resume()
  }

  async function handleFailure(entry: Entry, error: unknown): Promise<void> {
    const status = statusOf(error)
    let isRejected = classifyFailure(error) === 'rejected' && status !== 403
    try {
      if (status === 409) {
        await resolveVersionConflict(entry)
        return
      }
      if (await isWorkspaceClosed(entry.map.workspaceId, error)) {
        isRejected = false
        void leaveClosedSpaces()
      } else if (status === 404) {
        await saveAsCopy(entry, 'goneCopy')
        return
      }
    } catch {
      // The server became unavailable in the meantime, so the next attempt starts again.
      isRejected = false
    }
    if (isRejected && entry.failures === 0) toast.error(messageOf(error, t('mindMap.unsaved')))
    sendLater(entry, retryDelay(entry.failures))
    entry.failures += 1
  }

  /** Handles a version conflict: others have saved since, or the response to an earlier save was lost. */
  async function resolveVersionConflict(entry: Entry): Promise<void> {
    const server = await api.getMindMap(entry.map.id)
    if (!isCurrent(entry)) return
    const hasArrived = entry.sent.includes(fingerprintOf(server.data))
    if (!hasArrived) {
      const [base, theirs] = [parseMindMapData(entry.base), parseMindMapData(server.data)]
      const merged = base && theirs && mergeMindMaps(base, entry.document, theirs)
      if (!merged) {
        await saveAsCopy(entry, 'conflictCopy')
        return
      }
      entry.document = merged
      listener.onMerged?.(entry.map.id, merged)
    }
    updateBase(entry, server)
    sendLater(entry, 0)
  }

  /** Saves the document as a new map. `reason` selects the message; without it, the copy goes to the personal space. */
  async function saveAsCopy(entry: Entry, reason?: 'goneCopy' | 'conflictCopy'): Promise<void> {
    const { map, document, title } = entry
    const copy = await api.createMindMap({
      title: conflictCopyTitle(title ?? map.title, new Date()),
      data: JSON.stringify(document),
      workspaceId: (reason && map.workspaceId) || personalWorkspace,
    })
    const isNewer = entry.document !== document
    removeEntry(entry)
    recordServerMap(copy, entry.scope)
    listener.onSavedAsCopy?.(map.id, copy)
    if (reason) toast.info(t(`mindMap.${reason}`, { title: copy.title }), 8000)
    if (isNewer) schedule(copy, entry.document)
  }

  async function moveToPersonalSpace(workspaceId: string): Promise<boolean> {
    const closed = [...entries.values()].filter(({ map, isSending }) => map.workspaceId === workspaceId && !isSending)
    for (const entry of closed) {
      entry.isSending = true
      await saveAsCopy(entry).finally(() => {
        entry.isSending = false
        if (isCurrent(entry)) sendLater(entry, retryDelay(entry.failures))
      })
    }
    return closed.length > 0
  }

  /** Sends changes of closed windows one after the other. */
  function resume(): void {
    for (const orphaned of unsentMindMaps.listOrphaned()) {
      const {
        title,
        titleStep,
        baseTitle,
        writer = randomUuid(),
        workspaceId,
        data,
        version,
        base,
        sent = [],
      } = orphaned.content
      const document = parseMindMapData(data)
      if (!document || entries.has(orphaned.id) || !unsentMindMaps.takeOver(orphaned)) continue
      const map = { id: orphaned.id, title, workspaceId }
      const titleFields = titleStep ? { title, titleStep } : {}
      entries.set(orphaned.id, newEntry({ map, document, ...titleFields, baseTitle, writer, version, base, sent }))
    }
    for (const entry of entries.values()) void send(entry)
  }

  return {
    schedule,
    setListener(next: SavingListener) {
      listener = next
      return () => {
        if (listener === next) listener = {}
      }
    },
    getUnsentDocument: (id: string) => entries.get(id)?.document,
    /** Call this after loading a map, which is the base of the next changes. */
    recordLoadedMap: (map: MindMap) => recordServerMap(map),
    getSaveState(id: string): SaveState {
      const entry = entries.get(id)
      if (!entry) return 'saved'
      return entry.failures === 0 ? 'saving' : 'unsaved'
    },
    hasUnsaved: (id: string) => entries.has(id),
    flush() {
      for (const entry of entries.values()) void send(entry)
    },
    storeAllLocally() {
      for (const entry of entries.values()) storeLocally(entry)
    },
    /** Whether some changes couldn't be stored locally and exist only in this page. */
    hasUnstored: () => [...entries.values()].some(({ isStored }) => !isStored),
    resume,
    moveToPersonalSpace,
    discard(id: string) {
      for (const orphaned of unsentMindMaps.listOrphaned(id)) unsentMindMaps.delete(id, orphaned)
      const entry = entries.get(id)
      if (entry) removeEntry(entry)
    },
  }
}

const fingerprintOf = (text: string): string => `${text.length}:${crc32(new TextEncoder().encode(text))}`
