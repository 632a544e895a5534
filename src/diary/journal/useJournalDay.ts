import { useCallback, useEffect, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { followList } from '@/api/followList'
import { realtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import type { DiaryPost } from '@/api/routes/diary'
import type { NoteBacklink } from '@/api/routes/notes'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { checkJournal, type JournalScope, type JournalStatus } from '@/notes/journals/journals'
import { toast } from '@/shell/feedback'
import { coalesceLoads } from '@/tree/coalesceLoads'
import { knowledgeTreeApi } from '@/tree/knowledgeTreeApi'
import type { KnowledgeTreeNode } from '@/tree/model'
import { failureMessage, treeStore } from '@/tree/treeStore'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import './texts'

const maxMoments = 100
const maxBacklinks = 100

export const getJournalSpace = (scope: JournalScope) => scope.workspaceId ?? personalWorkspace

interface JournalDay {
  /** Identifies the day and journal, so that data isn't shown under another date. */
  key: string
  note: Note | null
  moments: DiaryPost[]
  /** `null` if they couldn't be loaded. */
  backlinks: NoteBacklink[] | null
  canWrite: boolean
  /** The folder whose password hides the journal. `note` and `backlinks` aren't loaded then. */
  lockedFolder: JournalStatus['lockedFolder']
  isBehindPassword: boolean
}

/** Loads the journal and the moments of a day. Increasing `reloadKey` loads them again. */
export function useJournalDay(dateKey: string, scope: JournalScope, reloadKey: number) {
  const key = `${scope.key} ${dateKey}`
  const space = getJournalSpace(scope)
  const [day, setDay] = useState<JournalDay | null>(null)
  const [failedKey, setFailedKey] = useState('')
  const [beginRequest] = useState(trackLatestRequest)
  const [backoff] = useState(createRetryBackoff)
  const mayWrite = useMayWriteInSpace(space)

  const reload = useCallback(async () => {
    const isLatest = beginRequest()
    try {
      const [status, { items }] = await Promise.all([checkJournal(dateKey, scope), readMoments(dateKey, space)])
      const { canWrite, lockedFolder, isBehindPassword } = status
      const noteId = status.exists && !lockedFolder ? status.noteId : null
      const [note, backlinks] = noteId
        ? await Promise.all([api.getNote(noteId), loadBacklinks(noteId)])
        : [null, lockedFolder ? null : []]
      if (!isLatest()) return
      setDay({ key, note, moments: items, backlinks, canWrite, lockedFolder, isBehindPassword })
      setFailedKey('')
      backoff.end()
    } catch (error) {
      if (!isLatest()) return
      console.error('[DailyJournalView] load failed:', error)
      setFailedKey(key)
      // Retries automatically while the server is unavailable, and shows the error once.
      const failures = classifyFailure(error) !== 'rejected' ? backoff.tryLater(reload) : 1
      if (failures === 1) toast.error(failureMessage(error, 'dailyRecords.loadFailed'))
    }
  }, [beginRequest, backoff, key, dateKey, scope, space])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads for another role or request
  useEffect(() => {
    void reload()
    return () => {
      beginRequest() // drops pending responses
      backoff.end()
    }
  }, [reload, beginRequest, backoff, mayWrite, reloadKey])

  useEffect(
    () =>
      on('sorna:knowledge-tree-password-session-changed', () => {
        // Hidden at once: the server may be unreachable when folders lock themselves.
        setDay((before) => (before?.isBehindPassword ? null : before))
        void reload()
      }),
    [reload],
  )

  const hasFailed = failedKey === key
  useEffect(() => (hasFailed ? realtimeClient.on('open', () => void reload()) : undefined), [hasFailed, reload])

  useEffect(
    () =>
      followList(
        'moments',
        async () => {
          const loaded = await readMoments(dateKey, space).catch(() => null)
          if (loaded) setDay((before) => before && (before.key === key ? { ...before, moments: loaded.items } : before))
          return loaded !== null
        },
        space,
      ),
    [key, dateKey, space],
  )

  // Another device may create the journal, or hide or reveal it with a folder password.
  useEffect(() => {
    const loads = coalesceLoads(reload)
    return realtimeClient.on('notes:imported', ({ reason }) => {
      if (reason === 'journal-created' || reason === 'tree-changed') void loads.load()
    })
  }, [reload])

  const noteId = day?.key === key ? (day.note?.id ?? '') : null
  useEffect(() => {
    if (noteId === null) return
    const beginNoteRequest = trackLatestRequest()
    // Another device may edit the journal.
    const unsubscribers = [
      realtimeClient.on('note:deleted', (deletion) => {
        if (noteId && noteId === (deletion.noteId ?? deletion.id)) void reload()
      }),
      realtimeClient.on('note:updated', async (change) => {
        if (change.noteId !== noteId) return
        const isLatest = beginNoteRequest()
        const note = await api.getNote(noteId).catch(() => null)
        if (note && isLatest()) setDay((before) => before && { ...before, note })
      }),
    ]
    return () => {
      beginNoteRequest() // drops pending responses
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }, [noteId, reload])

  return { day: day?.key === key ? day : null, hasFailed, reload }
}

const readMoments = (dateKey: string, space: string) =>
  api.getDiaryTimeline(null, maxMoments, { from: dateKey, to: addDaysToDateKey(dateKey, 1) }, space)

/** Loads links to a note. Errors are logged only, because the day can be shown without them. */
async function loadBacklinks(noteId: string): Promise<NoteBacklink[] | null> {
  try {
    return (await api.getBacklinks(noteId, maxBacklinks)).backlinks
  } catch (error) {
    console.error('[DailyJournalView] backlinks not loaded:', error)
    return null
  }
}

/** The knowledge tree of a space: the one in the sidebar, or loaded once for another space. */
export function useSpaceTree(workspaceId: string): readonly KnowledgeTreeNode[] {
  const { nodes, hasLoaded } = useObservableValue(treeStore)
  const isCurrentSpace = workspaceId === getCurrentWorkspace()
  const [otherNodes, setOtherNodes] = useState<readonly KnowledgeTreeNode[]>([])
  useEffect(() => {
    if (isCurrentSpace) {
      if (!hasLoaded) void treeStore.reload()
      return
    }
    let isCurrent = true
    setOtherNodes([])
    knowledgeTreeApi.listForWorkspace(workspaceId).then(
      (answer) => isCurrent && setOtherNodes(answer.nodes),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [workspaceId, isCurrentSpace, hasLoaded])

  return isCurrentSpace ? nodes : otherNodes
}
