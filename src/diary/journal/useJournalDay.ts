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
import { latest } from '@/lib/latest'
import { useObservableValue } from '@/lib/observableValue'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { checkJournal, type JournalScope } from '@/notes/journals/journals'
import { toast } from '@/shell/feedback'
import { knowledgeTreeApi } from '@/tree/knowledgeTreeApi'
import type { KnowledgeTreeNode } from '@/tree/model'
import { failureMessage, treeStore } from '@/tree/treeStore'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import './texts'

const maxMoments = 100
const maxBacklinks = 100

export const spaceOf = (scope: JournalScope) => scope.workspaceId ?? personalWorkspace

interface JournalDay {
  /** Identifies the day and journal, so that data isn't shown under another date. */
  key: string
  note: Note | null
  moments: DiaryPost[]
  /** `null` if they couldn't be loaded. */
  backlinks: NoteBacklink[] | null
  canWrite: boolean
}

/** Loads the journal and the moments of a day. Increasing `asked` loads them again. */
export function useJournalDay(dateKey: string, scope: JournalScope, asked: number) {
  const key = `${scope.key} ${dateKey}`
  const space = spaceOf(scope)
  const [day, setDay] = useState<JournalDay | null>(null)
  const [failedKey, setFailedKey] = useState('')
  const [ask] = useState(latest)
  const [tries] = useState(createRetryBackoff)
  const mayWrite = useMayWriteInSpace(space)

  const reload = useCallback(async () => {
    const isLatest = ask()
    try {
      const [status, { items }] = await Promise.all([checkJournal(dateKey, scope), readMoments(dateKey, space)])
      const noteId = status.exists ? status.noteId : null
      const [note, backlinks] = noteId ? await Promise.all([api.getNote(noteId), linksTo(noteId)]) : [null, []]
      if (!isLatest()) return
      setDay({ key, note, moments: items, backlinks, canWrite: status.canWrite })
      setFailedKey('')
      tries.end()
    } catch (error) {
      if (!isLatest()) return
      console.error('[DailyJournalView] load failed:', error)
      setFailedKey(key)
      // Retries automatically while the server is unavailable, and shows the error once.
      const failures = classifyFailure(error) !== 'rejected' ? tries.tryLater(reload) : 1
      if (failures === 1) toast.error(failureMessage(error, 'dailyRecords.loadFailed'))
    }
  }, [ask, tries, key, dateKey, scope, space])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads for another role or request
  useEffect(() => {
    void reload()
    return () => {
      ask()
      tries.end()
    }
  }, [reload, ask, tries, mayWrite, asked])

  const hasFailed = failedKey === key
  useEffect(() => (hasFailed ? realtimeClient.on('open', () => void reload()) : undefined), [hasFailed, reload])

  useEffect(
    () =>
      followList(
        'moments',
        async () => {
          const read = await readMoments(dateKey, space).catch(() => null)
          if (read) setDay((before) => before && (before.key === key ? { ...before, moments: read.items } : before))
          return read !== null
        },
        space,
      ),
    [key, dateKey, space],
  )

  const noteId = day?.key === key ? (day.note?.id ?? '') : null
  useEffect(() => {
    if (noteId === null) return
    const begin = latest()
    // Another device may create the journal or edit it.
    const stops = [
      realtimeClient.on('notes:imported', ({ reason }) => {
        if (!noteId && reason === 'journal-created') void reload()
      }),
      realtimeClient.on('note:deleted', (gone) => {
        if (noteId && noteId === (gone.noteId ?? gone.id)) void reload()
      }),
      realtimeClient.on('note:updated', async (changed) => {
        if (changed.noteId !== noteId) return
        const isLatest = begin()
        const note = await api.getNote(noteId).catch(() => null)
        if (note && isLatest()) setDay((before) => before && { ...before, note })
      }),
    ]
    return () => {
      begin()
      for (const stop of stops) stop()
    }
  }, [noteId, reload])

  return { day: day?.key === key ? day : null, hasFailed, reload }
}

const readMoments = (dateKey: string, space: string) =>
  api.getDiaryTimeline(null, maxMoments, { from: dateKey, to: addDaysToDateKey(dateKey, 1) }, space)

/** Loads links to a note. Errors are logged only, because the day can be shown without them. */
async function linksTo(noteId: string): Promise<NoteBacklink[] | null> {
  try {
    return (await api.getBacklinks(noteId, maxBacklinks)).backlinks
  } catch (error) {
    console.error('[DailyJournalView] backlinks not loaded:', error)
    return null
  }
}

/** The knowledge tree of a space: the one in the sidebar, or loaded once for another space. */
export function useSpaceTree(workspaceId: string): readonly KnowledgeTreeNode[] {
  const { nodes, isKnown } = useObservableValue(treeStore)
  const isOpen = workspaceId === getCurrentWorkspace()
  const [others, setOthers] = useState<readonly KnowledgeTreeNode[]>([])
  useEffect(() => {
    if (isOpen) {
      if (!isKnown) void treeStore.reload()
      return
    }
    let isCurrent = true
    setOthers([])
    knowledgeTreeApi.listForWorkspace(workspaceId).then(
      (answer) => isCurrent && setOthers(answer.nodes),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [workspaceId, isOpen, isKnown])

  return isOpen ? nodes : others
}
