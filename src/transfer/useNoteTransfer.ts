import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import type { NoteTransferPreview, NoteTransferRequest, NoteTransferResult } from '@/api/routes/noteTransfers'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { latest } from '@/lib/latest'
import { sendWaitingNotes } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { useWorkspaces } from '@/workspace/workspaces'
import { type ListedNote, type ListedNotebook, listSourceNotes, listTargetNotebooks } from './transferNotes'
import './texts'

export type TransferMode = NoteTransferRequest['mode']
type Work = 'check' | 'run'

export type NoteTransfer = ReturnType<typeof useNoteTransfer>

/** State and actions of the transfer dialog. Each transfer must be checked before it runs. */
export function useNoteTransfer() {
  const teams = useWorkspaces()
  const spaces = [{ id: personalWorkspace, name: t('noteTransfer.personal'), icon: '👤' }, ...teams]
  const [source, setSource] = useState(getCurrentWorkspace)
  const [wantedTarget, setWantedTarget] = useState('')
  const others = spaces.filter(({ id }) => id !== source)
  const target = others.find(({ id }) => id === wantedTarget)?.id ?? others[0]?.id ?? ''

  const [notes, setNotes] = useState<readonly ListedNote[] | null>(null)
  const [notebooks, setNotebooks] = useState<readonly ListedNotebook[] | null>(null)
  const [notebookId, setNotebookId] = useState('')
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const [mode, setMode] = useState<TransferMode>('copy')
  const [includeAttachments, setIncludeAttachments] = useState(true)
  const [includeTags, setIncludeTags] = useState(true)

  const [preview, setPreview] = useState<NoteTransferPreview | null>(null)
  const [result, setResult] = useState<NoteTransferResult | null>(null)
  const [error, setError] = useState('')
  const [work, setWork] = useState<Work | null>(null)
  const [askNotes] = useState(latest)
  const [askNotebooks] = useState(latest)
  const [askCheck] = useState(latest)
  /** The last request until it is confirmed. Repeated unchanged, since a new check would miss notes that were moved. */
  const unconfirmed = useRef<NoteTransferRequest | null>(null)

  /** Wraps a setter: each change of the selection discards the last check and result. */
  const discardingCheck = <T>(set: (value: T) => void) => {
    return (value: T) => {
      set(value)
      askCheck()
      setPreview(null)
      setResult(null)
      setError('')
    }
  }

  const loadNotes = async (workspaceId: string) => {
    const isLatest = askNotes()
    setNotes(null)
    setChosen(new Set())
    try {
      const listed = await listSourceNotes(workspaceId)
      if (isLatest()) setNotes(listed)
    } catch (error) {
      if (!isLatest()) return
      setNotes([])
      setError(messageOf(error, t('noteTransfer.sourceFailed')))
    }
  }

  const loadNotebooks = async (workspaceId: string) => {
    const isLatest = askNotebooks()
    setNotebooks(null)
    try {
      const listed = workspaceId ? await listTargetNotebooks(workspaceId) : []
      if (!isLatest()) return
      setNotebooks(listed)
      setNotebookId((before) => (listed.some(({ id }) => id === before) ? before : (listed[0]?.id ?? '')))
    } catch (error) {
      if (!isLatest()) return
      setNotebooks([])
      setError(messageOf(error, t('noteTransfer.targetFailed')))
    }
  }

  const showNotes = useEffectEvent(loadNotes)
  const showNotebooks = useEffectEvent(loadNotebooks)
  useEffect(() => void showNotes(source), [source])
  useEffect(() => void showNotebooks(target), [target])

  const follow = discardingCheck(setSource)
  const followCurrent = useEffectEvent(follow)
  useEffect(
    () =>
      on('sorna:workspace-changed', (detail) => {
        if (detail?.reason !== 'note-transfer') followCurrent(getCurrentWorkspace())
      }),
    [],
  )

  const request = (): NoteTransferRequest => ({
    sourceNoteIds: [...chosen],
    targetWorkspaceId: target === personalWorkspace ? null : target,
    targetNotebookId: notebookId,
    mode,
    includeAttachments,
    includeTags,
  })

  /** Sends unsaved text of the notes. Throws if that fails, since it would be missing in the transferred notes. */
  const sendUnsavedTexts = async () => {
    const waiting = await sendWaitingNotes()
    if ([...chosen].some((id) => waiting.has(id))) throw new Error(t('noteTransfer.stillWaiting'))
  }

  const check = async () => {
    if (chosen.size === 0) {
      toast.warning(t('noteTransfer.chooseNotes'))
      return
    }
    if (!notebookId) {
      toast.warning(t('noteTransfer.chooseNotebook'))
      return
    }
    const isLatest = askCheck()
    if (unconfirmed.current) {
      await execute(unconfirmed.current)
      return
    }
    setWork('check')
    setError('')
    setResult(null)
    try {
      await sendUnsavedTexts()
      const answer = await api.noteTransfers.preview(request())
      if (isLatest()) {
        setPreview(answer)
        if (answer.canExecute) toast.success(t('noteTransfer.checkPassed'))
        else toast.warning(t('noteTransfer.checkBlocked'))
      }
    } catch (error) {
      if (isLatest()) {
        setPreview(null)
        setError(messageOf(error, t('noteTransfer.checkFailed')))
      }
    }
    setWork(null)
  }

  const run = async () => {
    if (!preview?.canExecute) return
    if (unconfirmed.current) {
      await execute(unconfirmed.current)
      return
    }
    const count = chosen.size
    const isAgreed =
      mode === 'copy' ||
      (await showConfirmDialog({
        title: t('noteTransfer.confirmMove'),
        description: t('noteTransfer.moveText', { count }),
        confirmText: t('noteTransfer.runMove'),
      }))
    if (!isAgreed) return
    await execute({ ...request(), expectedVersions: preview.sourceVersions })
  }

  const execute = async (sent: NoteTransferRequest) => {
    setWork('run')
    setError('')
    try {
      if (!unconfirmed.current) await sendUnsavedTexts()
      unconfirmed.current = sent
      const answer = await retryUntilConfirmed(() => api.noteTransfers.execute(sent))
      unconfirmed.current = null
      setResult(answer)
      setPreview(null)
      toast.success(
        t(answer.mode === 'move' ? 'noteTransfer.moved' : 'noteTransfer.copied', { count: answer.copiedNoteCount }),
      )
      announce('sorna:note-transfer-complete', answer)
      // Not awaited: the user may close the dialog.
      if (answer.mode === 'move') void loadNotes(source)
    } catch (error) {
      if (!['offline', 'unconfirmed'].includes(classifyFailure(error))) unconfirmed.current = null
      setError(unconfirmed.current ? t('noteTransfer.untold') : messageOf(error, t('noteTransfer.runFailed')))
      if (codeOf(error) === 'SOURCE_VERSION_CONFLICT') setPreview(null)
    }
    setWork(null)
  }

  return {
    spaces,
    others,
    source,
    target,
    notes,
    notebooks,
    notebookId,
    chosen,
    mode,
    includeAttachments,
    includeTags,
    preview,
    result,
    error,
    work,
    check,
    run,
    setSource: discardingCheck(setSource),
    setTarget: discardingCheck(setWantedTarget),
    setNotebookId: discardingCheck(setNotebookId),
    setChosen: discardingCheck(setChosen),
    setMode: discardingCheck(setMode),
    setIncludeAttachments: discardingCheck(setIncludeAttachments),
    setIncludeTags: discardingCheck(setIncludeTags),
  }
}
