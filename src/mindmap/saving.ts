import { api } from '@/api'
import type { MindMap } from '@/api/records'
import { PERSONAL_WORKSPACE } from '@/api/session'
import { t } from '@/i18n'
import { crc32 } from '@/lib/crc32'
import { conflictCopyTitle, getOfflineScope, pageId } from '@/offline'
import { toast } from '@/shell/feedback'
import { failureText } from '@/shell/feedback/useSending'
import { type MindMapDocument, parseMindMapData } from './document'
import { dropWaitingMap, keepWaitingMap, takeWaitingMaps } from './waiting'

/*
 * A map is sent whole, one request at a time and always the newest document, until the server has it: also when the
 * page shows something else by then, or was closed: there is one for the page's whole life. A document that grew from an older one never overwrites what others
 * have done since: it becomes a map of its own.
 */

export type SaveState = 'saved' | 'saving' | 'unsaved'

export interface SavingListener {
  onState(): void
  onSaved(map: MindMap): void
  /** Only the view had changed here: the server's map holds. */
  onTaken(map: MindMap): void
  /** The document goes on in another map. */
  onMoved(oldId: string, copy: MindMap): void
}

interface Entry {
  map: Pick<MindMap, 'id' | 'title' | 'workspaceId'>
  document: MindMapDocument
  title?: string
  version: number
  /** The content that the document grew from, without its view. */
  base: string
  timer: number
  isSending: boolean
  isKept: boolean
  failures: number
  /** Whose it is: nobody else's session may send it. */
  scope: string
}

const pause = 600
const retries = [2000, 5000, 15_000, 30_000]

function createMindMapSaving() {
  /** The screen, while there is one. */
  let listener: Partial<SavingListener> = {}
  const entries = new Map<string, Entry>()
  /** What the server is known to hold. */
  const confirmed = new Map<string, { version: number; base: string }>()
  const sent = new Set<string>()

  function confirm({ id, version, data }: MindMap) {
    const document = parseMindMapData(data)
    confirmed.set(id, { version, base: document ? contentMark(document) : '' })
  }

  function schedule(map: Entry['map'], document: MindMapDocument, title?: string) {
    const known = entries.get(map.id)
    const { version, base } = known ?? confirmed.get(map.id) ?? { version: 0, base: '' }
    const entry = known ?? {
      map,
      document,
      version,
      base,
      timer: 0,
      isSending: false,
      isKept: true,
      failures: 0,
      scope: getOfflineScope(),
    }
    Object.assign(entry, { map, document, title: title ?? entry.title })
    entries.set(map.id, entry)
    start(entry, pause)
    if (!known) listener.onState?.()
  }

  function start(entry: Entry, delay: number) {
    clearTimeout(entry.timer)
    entry.timer = window.setTimeout(() => void send(entry), delay)
  }

  function keep({ map, document, title, version, base }: Entry): boolean {
    const stored = { ...map, title: title ?? map.title, data: JSON.stringify(document), version, base, page: pageId }
    return keepWaitingMap(stored)
  }

  async function send(entry: Entry): Promise<void> {
    clearTimeout(entry.timer)
    if (entry.isSending || entries.get(entry.map.id) !== entry || entry.scope !== getOfflineScope()) return
    entry.isKept = keep(entry)
    entry.isSending = true
    listener.onState?.()
    const { document, title, version } = entry
    const data = JSON.stringify(document)
    sent.add(textMark(data))
    try {
      const answer = await api.updateMindMap(entry.map.id, {
        data,
        ...(version > 0 && { version }),
        ...(title && { title }),
      })
      entry.failures = 0
      take(entry, answer, document)
    } catch (error) {
      await fail(entry, error, document)
    }
    entry.isSending = false
    listener.onState?.()
  }

  function take(entry: Entry, answer: MindMap, document: MindMapDocument) {
    confirm(answer)
    Object.assign(entry, confirmed.get(answer.id))
    if (entry.document === document) end(entry)
    else start(entry, 0)
    listener.onSaved?.(answer)
  }

  function end(entry: Entry) {
    clearTimeout(entry.timer)
    entries.delete(entry.map.id)
    dropWaitingMap(entry.map.id)
  }

  async function fail(entry: Entry, error: unknown, document: MindMapDocument) {
    const { status = 0, code } = (error ?? {}) as { status?: number; code?: string }
    try {
      if (status === 409) return await meet(entry, document)
      if (status === 404 || (status === 403 && code === 'FORBIDDEN')) return await moveOut(entry, true, status === 403)
    } catch {
      // Away in the middle of it: the next try begins anew.
    }
    const isFinal = status >= 400 && status < 500 && ![401, 403, 404, 408, 409, 425, 429].includes(status)
    if (isFinal && entry.failures === 0) toast.error(failureText(error, t('mindMap.unsaved')))
    start(entry, retries[Math.min(entry.failures, retries.length - 1)] as number)
    entry.failures += 1
  }

  /** Somebody else has saved since. */
  async function meet(entry: Entry, document: MindMapDocument) {
    const server = await api.getMindMap(entry.map.id)
    const theirs = parseMindMapData(server.data)
    if (contentMark(document) === entry.base) {
      // Typed on since: the next try has something to say.
      if (entry.document !== document) return start(entry, 0)
      confirm(server)
      end(entry)
      listener.onTaken?.(server)
      return
    }
    if (sent.has(textMark(server.data)) || (theirs && contentMark(theirs) === entry.base)) {
      entry.version = server.version
      start(entry, 0)
      return
    }
    await moveOut(entry, false, false)
  }

  /** Beside the old one, or in the writer's own space where they may write no more. */
  async function moveOut(entry: Entry, isGone: boolean, isForbidden: boolean) {
    const { map, document, title } = entry
    const body = { title: conflictCopyTitle(title ?? map.title, new Date()), data: JSON.stringify(document) }
    const personal = { ...body, workspaceId: PERSONAL_WORKSPACE }
    const copy = isForbidden
      ? await api.createMindMap(personal)
      : await api
          .createMindMap({ ...body, workspaceId: map.workspaceId ?? PERSONAL_WORKSPACE })
          .catch((error: { status?: number }) => {
            if (error.status !== 403) throw error
            return api.createMindMap(personal)
          })
    const isNewer = entry.document !== document
    end(entry)
    confirm(copy)
    listener.onMoved?.(map.id, copy)
    toast.info(t(isGone ? 'mindMap.goneCopy' : 'mindMap.conflictCopy', { title: copy.title }), 8000)
    if (isNewer) schedule(copy, entry.document)
  }

  return {
    schedule,
    tell(next: SavingListener) {
      listener = next
      return () => {
        if (listener === next) listener = {}
      }
    },
    /** Text that the server lacks is what the map shows, whoever opens it. */
    waiting: (id: string) => entries.get(id)?.document,
    /** A map just read: what is saved next grew from it. */
    opened: confirm,
    stateOf(id: string): SaveState {
      const entry = entries.get(id)
      if (!entry) return 'saved'
      return entry.isSending && entry.failures === 0 ? 'saving' : 'unsaved'
    },
    hasUnsaved: (id: string) => entries.has(id),
    /** Everything is sent, or kept on this device, now. */
    flush() {
      for (const entry of entries.values()) void send(entry)
    },
    keepAll() {
      for (const entry of entries.values()) entry.isKept = keep(entry)
    },
    /** Storage refused some of it: only this page holds it. */
    hasUnkept: () => [...entries.values()].some((entry) => !entry.isKept),
    /** What a closed window left behind. */
    resume() {
      for (const { data, version, base, ...map } of takeWaitingMaps()) {
        const document = parseMindMapData(data)
        if (!document || entries.has(map.id)) continue
        const entry = { map, document, title: map.title, version, base, timer: 0, isSending: false }
        entries.set(map.id, { ...entry, isKept: true, failures: 0, scope: getOfflineScope() })
      }
      for (const entry of entries.values()) void send(entry)
    },
  }
}

export const mindMapSaving = createMindMapSaving()

/** Without the view, which is nobody's work. */
function contentMark({ viewport: _, ...content }: MindMapDocument): string {
  return textMark(JSON.stringify(content))
}

function textMark(text: string): string {
  return `${text.length}:${crc32(new TextEncoder().encode(text))}`
}
