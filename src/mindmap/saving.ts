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
import { keepMap } from './copies'
import { type MindMapDocument, parseMindMapData } from './document'
import { mergeMindMaps } from './mergeMindMaps'
import { unsentMindMaps } from './unsentMindMaps'
import './texts'

/*
 * Saves maps as a whole, one request at a time and always with the newest document. Saving continues after the map was
 * closed or the page reloaded. Changes by others are merged; if they conflict, the document is saved as a new map.
 */

export type SaveState = 'saved' | 'saving' | 'unsaved'

interface SavingListener {
  onState(): void
  onSaved(map: MindMap): void
  /** Called after changes by others were merged. */
  onJoined(id: string, document: MindMapDocument): void
  /** Called when the document was saved as a new map. */
  onMoved(oldId: string, copy: MindMap): void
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
  keepTimer?: ReturnType<typeof setTimeout>
  isSending: boolean
  isKept: boolean
  failures: number
  /** The account to which the change belongs. It is never sent in another session. */
  scope: string
}

const saveDelay = 600
const minKeepDelay = 150
export const mindMapSaving = createMindMapSaving()

function createMindMapSaving() {
  let listener: Partial<SavingListener> = {}
  const entries = new Map<string, Entry>()
  const confirmed = new Map<string, Pick<Entry, 'version' | 'base' | 'baseTitle'>>()
  /** Delay before storing a map locally. It increases for large maps, so that typing isn't blocked. */
  let keepDelay = minKeepDelay

  function confirm(map: MindMap, scope = getOfflineScope(), baseTitle = map.title): void {
    confirmed.set(map.id, { version: map.version, base: map.data, baseTitle })
    if (scope === getOfflineScope()) void keepMap(map)
  }

  function entryOf(fields: Pick<Entry, 'map' | 'document' | 'version' | 'base'> & Partial<Entry>): Entry {
    const waits = { isSending: false, isKept: true, failures: 0 }
    return { sent: [], writer: randomUuid(), ...waits, scope: getOfflineScope(), ...fields }
  }

  function schedule(map: Entry['map'], document: MindMapDocument, title?: string): void {
    const known = entries.get(map.id)
    const entry = known ?? entryOf({ map, document, ...(confirmed.get(map.id) ?? { version: 0, base: '' }) })
    Object.assign(entry, { map, document, ...(title !== undefined && { title, titleStep: nextWriteStamp() }) })
    entries.set(map.id, entry)
    entry.keepTimer ||= setTimeout(() => keep(entry), keepDelay)
    start(entry, saveDelay)
    if (!known) listener.onState?.()
  }

  function start(entry: Entry, delay: number): void {
    clearTimeout(entry.timer)
    entry.timer = setTimeout(() => void send(entry), delay)
  }

  const isCurrent = (entry: Entry) => entries.get(entry.map.id) === entry

  function keep(entry: Entry): void {
    clearTimeout(entry.keepTimer)
    entry.keepTimer = undefined
    if (entry.scope !== getOfflineScope()) return
    const begun = performance.now()
    const { map, document, title = map.title, titleStep, baseTitle, writer, version, base, sent } = entry
    const data = JSON.stringify(document)
    const words = { title, titleStep, baseTitle, writer, workspaceId: map.workspaceId, data, version, base, sent }
    entry.isKept = unsentMindMaps.save(map.id, words)
    keepDelay = Math.max(minKeepDelay, 20 * (performance.now() - begun))
  }

  async function send(entry: Entry): Promise<void> {
    if (entry.isSending || !isCurrent(entry) || entry.scope !== getOfflineScope()) return
    const { document, title, titleStep, baseTitle, writer, version } = entry
    const data = JSON.stringify(document)
    entry.sent = [...new Set([...entry.sent, markOf(data)])]
    keep(entry)
    entry.isSending = true
    listener.onState?.()
    try {
      const answer = await api.updateMindMap(
        entry.map.id,
        {
          data,
          version,
          ...(title && { title, titleStep, writer }),
        },
        baseTitle === undefined ? 'one value' : { title: baseTitle },
      )
      entry.failures = 0
      take(entry, answer, document, title)
    } catch (error) {
      if (isCurrent(entry)) await fail(entry, error)
    }
    entry.isSending = false
    listener.onState?.()
  }

  function take(entry: Entry, answer: MindMap, document: MindMapDocument, title?: string): void {
    growFrom(entry, answer, title)
    if (entry.document === document) end(entry)
    else start(entry, 0)
    listener.onSaved?.(answer)
  }

  function growFrom(entry: Entry, map: MindMap, title?: string): void {
    confirm(map, entry.scope, title)
    Object.assign(entry, { version: map.version, base: map.data, sent: [], ...(title && { baseTitle: title }) })
  }

  function end(entry: Entry): void {
    clearTimeout(entry.timer)
    clearTimeout(entry.keepTimer)
    entries.delete(entry.map.id)
    unsentMindMaps.delete(entry.map.id)
    // Several closed windows may have left changes of this map.
    if (unsentMindMaps.listOrphaned(entry.map.id).length > 0) resume()
  }

  async function fail(entry: Entry, error: unknown): Promise<void> {
    const status = statusOf(error)
    let isFinal = classifyFailure(error) === 'rejected' && status !== 403
    try {
      if (status === 409) {
        await meet(entry)
        return
      }
      if (await isWorkspaceClosed(entry.map.workspaceId, error)) {
        isFinal = false
        void leaveClosedSpaces()
      } else if (status === 404) {
        await saveAsCopy(entry, 'goneCopy')
        return
      }
    } catch {
      // The server became unavailable in the meantime, so the next attempt starts again.
      isFinal = false
    }
    if (isFinal && entry.failures === 0) toast.error(messageOf(error, t('mindMap.unsaved')))
    start(entry, retryDelay(entry.failures))
    entry.failures += 1
  }

  /** Handles a version conflict: others have saved since, or the response to an earlier save was lost. */
  async function meet(entry: Entry): Promise<void> {
    const server = await api.getMindMap(entry.map.id)
    if (!isCurrent(entry)) return
    const hasArrived = entry.sent.includes(markOf(server.data))
    if (!hasArrived) {
      const [base, theirs] = [parseMindMapData(entry.base), parseMindMapData(server.data)]
      const joined = base && theirs && mergeMindMaps(base, entry.document, theirs)
      if (!joined) {
        await saveAsCopy(entry, 'conflictCopy')
        return
      }
      entry.document = joined
      listener.onJoined?.(entry.map.id, joined)
    }
    growFrom(entry, server)
    start(entry, 0)
  }

  /** Saves the document as a new map. `reason` selects the message. Without it, the copy is moved to the personal space. */
  async function saveAsCopy(entry: Entry, reason?: 'goneCopy' | 'conflictCopy'): Promise<void> {
    const { map, document, title } = entry
    const copy = await api.createMindMap({
      title: conflictCopyTitle(title ?? map.title, new Date()),
      data: JSON.stringify(document),
      workspaceId: (reason && map.workspaceId) || personalWorkspace,
    })
    const isNewer = entry.document !== document
    end(entry)
    confirm(copy, entry.scope)
    listener.onMoved?.(map.id, copy)
    if (reason) toast.info(t(`mindMap.${reason}`, { title: copy.title }), 8000)
    if (isNewer) schedule(copy, entry.document)
  }

  async function moveToPersonalSpace(workspaceId: string): Promise<boolean> {
    const closed = [...entries.values()].filter(({ map, isSending }) => map.workspaceId === workspaceId && !isSending)
    for (const entry of closed) {
      entry.isSending = true
      await saveAsCopy(entry).finally(() => {
        entry.isSending = false
        if (isCurrent(entry)) start(entry, retryDelay(entry.failures))
      })
    }
    return closed.length > 0
  }

  /** Sends changes of closed windows one after the other. */
  function resume(): void {
    for (const left of unsentMindMaps.listOrphaned()) {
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
      } = left.content
      const document = parseMindMapData(data)
      if (!document || entries.has(left.id) || !unsentMindMaps.takeOver(left)) continue
      const map = { id: left.id, title, workspaceId }
      const named = titleStep ? { title, titleStep } : {}
      entries.set(left.id, entryOf({ map, document, ...named, baseTitle, writer, version, base, sent }))
    }
    for (const entry of entries.values()) void send(entry)
  }

  return {
    schedule,
    tell(next: SavingListener) {
      listener = next
      return () => {
        if (listener === next) listener = {}
      }
    },
    /** The unsent document of a map, which is shown instead of the server's. */
    waiting: (id: string) => entries.get(id)?.document,
    /** Call this after loading a map, which is the base of the next changes. */
    opened: (map: MindMap) => confirm(map),
    stateOf(id: string): SaveState {
      const entry = entries.get(id)
      if (!entry) return 'saved'
      return entry.failures === 0 ? 'saving' : 'unsaved'
    },
    hasUnsaved: (id: string) => entries.has(id),
    flush() {
      for (const entry of entries.values()) void send(entry)
    },
    keepAll() {
      for (const entry of entries.values()) keep(entry)
    },
    /** Whether some changes couldn't be stored locally and exist only in this page. */
    hasUnkept: () => [...entries.values()].some(({ isKept }) => !isKept),
    resume,
    moveToPersonalSpace,
    /** Discards all changes of a deleted map. */
    forget(id: string) {
      for (const left of unsentMindMaps.listOrphaned(id)) unsentMindMaps.delete(id, left)
      const entry = entries.get(id)
      if (entry) end(entry)
    },
  }
}

const markOf = (text: string): string => `${text.length}:${crc32(new TextEncoder().encode(text))}`
