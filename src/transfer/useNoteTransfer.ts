/*
 * Drives moving or copying notes from one space to a notebook in another. Choosing a source or
 * target space reloads the matching list, and changing a choice discards the last check. The check
 * sends unsaved text first, then asks the server for a preview; only a preview with `canExecute`
 * lets the run go ahead. The run sends the same choices plus the note versions from that preview.
 * A request whose outcome is unknown is kept in a ref, and both check and run repeat it before
 * anything else.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import type { NoteTransferPreview, NoteTransferRequest, NoteTransferResult } from '@/api/routes/noteTransfers'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { sendWaitingNotes } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { useWorkspaces } from '@/workspace/workspaces'
import { type ListedNote, type ListedNotebook, listSourceNotes, listTargetNotebooks } from './transferNotes'
import './texts'

export type TransferMode = NoteTransferRequest['mode']
type RunningAction = 'check' | 'run'

export type NoteTransfer = ReturnType<typeof useNoteTransfer>

/** State and actions of the transfer dialog. Each transfer must be checked before it runs. */
export function useNoteTransfer() {
  const workspaces = useWorkspaces()
  const spaces = [{ id: personalWorkspace, name: t('noteTransfer.personal'), icon: '👤' }, ...workspaces]
  const [sourceId, setSourceId] = useState(getCurrentWorkspace)
  const [selectedTargetId, setSelectedTargetId] = useState('')
  const targetSpaces = spaces.filter(({ id }) => id !== sourceId)
  // The target is derived, not stored, so it can't equal the source. With spaces P, A and B and
  // target A chosen, switching the source to A leaves P and B, and the target falls back to P. It
  // is empty if no other space exists.
  const targetId = targetSpaces.find(({ id }) => id === selectedTargetId)?.id ?? targetSpaces[0]?.id ?? ''

  const [notes, setNotes] = useState<readonly ListedNote[] | null>(null)
  const [notebooks, setNotebooks] = useState<readonly ListedNotebook[] | null>(null)
  const [notebookId, setNotebookId] = useState('')
  const [selectedNoteIds, setSelectedNoteIds] = useState<ReadonlySet<string>>(new Set())
  const [mode, setMode] = useState<TransferMode>('copy')
  const [includeAttachments, setIncludeAttachments] = useState(true)
  const [includeTags, setIncludeTags] = useState(true)

  const [preview, setPreview] = useState<NoteTransferPreview | null>(null)
  const [result, setResult] = useState<NoteTransferResult | null>(null)
  const [error, setError] = useState('')
  const [running, setRunningAction] = useState<RunningAction | null>(null)
  // The trackers are created once by the state initializer and keep their count across renders.
  // Separate ones keep a notebook request from outdating a notes request.
  const [startNotesRequest] = useState(trackLatestRequest)
  const [startNotebooksRequest] = useState(trackLatestRequest)
  const [supersedeCheck] = useState(trackLatestRequest)
  /** The last request until it is confirmed. Repeated unchanged, since a new check would miss notes that were moved. */
  const unconfirmed = useRef<NoteTransferRequest | null>(null)

  /** Wraps a setter: each change of the selection discards the last check and result. */
  const withCheckDiscarded = <T>(set: (value: T) => void) => {
    return (value: T) => {
      set(value)
      // Outdates a check that is still running, so its answer can't bring back a preview for the
      // earlier selection.
      supersedeCheck()
      setPreview(null)
      setResult(null)
      setError('')
    }
  }

  const loadNotes = async (workspaceId: string) => {
    const isLatest = startNotesRequest()
    setNotes(null)
    // Ids of the former list must not reach a request. The plain setter is used, so the result of
    // a move stays visible while this reloads the source.
    setSelectedNoteIds(new Set())
    try {
      const listed = await listSourceNotes(workspaceId)
      if (isLatest()) setNotes(listed)
    } catch (error) {
      // A late failure of an earlier space must not empty the list of the space chosen since.
      if (!isLatest()) return
      setNotes([])
      setError(messageOf(error, t('noteTransfer.sourceFailed')))
    }
  }

  const loadNotebooks = async (workspaceId: string) => {
    const isLatest = startNotebooksRequest()
    setNotebooks(null)
    try {
      // Without a target space there is nothing to ask the server for, and the list is simply
      // empty.
      const listed = workspaceId ? await listTargetNotebooks(workspaceId) : []
      if (!isLatest()) return
      setNotebooks(listed)
      // Keeps the chosen notebook if the new list has it, otherwise takes the first. An empty list
      // gives an empty id, which `check` rejects.
      setNotebookId((before) => (listed.some(({ id }) => id === before) ? before : (listed[0]?.id ?? '')))
    } catch (error) {
      if (!isLatest()) return
      setNotebooks([])
      setError(messageOf(error, t('noteTransfer.targetFailed')))
    }
  }

  // As effect events, the loaders see current state without being dependencies, so the effects
  // below run only when an id changes.
  const showNotes = useEffectEvent(loadNotes)
  const showNotebooks = useEffectEvent(loadNotebooks)
  useEffect(() => void showNotes(sourceId), [sourceId])
  useEffect(() => void showNotebooks(targetId), [targetId])

  const changeSource = withCheckDiscarded(setSourceId)
  const selectCurrentSpace = useEffectEvent(changeSource)
  useEffect(
    () =>
      on('sorna:workspace-changed', (detail) => {
        // Follows a switch of the current space made elsewhere, except one announced with the
        // reason `note-transfer`, which leaves the chosen source as it is.
        if (detail?.reason !== 'note-transfer') selectCurrentSpace(getCurrentWorkspace())
      }),
    [],
  )

  // The personal space has an id in the dialog but is sent as null.
  const buildRequest = (): NoteTransferRequest => ({
    sourceNoteIds: [...selectedNoteIds],
    targetWorkspaceId: targetId === personalWorkspace ? null : targetId,
    targetNotebookId: notebookId,
    mode,
    includeAttachments,
    includeTags,
  })

  /** Sends unsaved text of the notes. Throws if that fails, since it would be missing in the transferred notes. */
  const sendUnsavedTexts = async () => {
    // The returned ids are those still waiting after the attempt. Only selected notes matter;
    // others may stay unsent.
    const unsentNoteIds = await sendWaitingNotes()
    if ([...selectedNoteIds].some((id) => unsentNoteIds.has(id))) throw new Error(t('noteTransfer.stillWaiting'))
  }

  const check = async () => {
    if (selectedNoteIds.size === 0) {
      toast.warning(t('noteTransfer.chooseNotes'))
      return
    }
    if (!notebookId) {
      toast.warning(t('noteTransfer.chooseNotebook'))
      return
    }
    const isLatest = supersedeCheck()
    // The earlier transfer may already have happened, so its outcome is settled first and no
    // preview is requested.
    if (unconfirmed.current) {
      await execute(unconfirmed.current)
      return
    }
    setRunningAction('check')
    setError('')
    setResult(null)
    try {
      await sendUnsavedTexts()
      const answer = await api.noteTransfers.preview(buildRequest())
      // The selection may have changed during the request. Then the answer describes other notes
      // and is dropped.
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
    setRunningAction(null)
  }

  const run = async () => {
    if (!preview?.canExecute) return
    if (unconfirmed.current) {
      await execute(unconfirmed.current)
      return
    }
    const count = selectedNoteIds.size
    // Copying leaves the originals in place and starts at once; only a move asks the user.
    const isConfirmed =
      mode === 'copy' ||
      (await showConfirmDialog({
        title: t('noteTransfer.confirmMove'),
        description: t('noteTransfer.moveText', { count }),
        confirmText: t('noteTransfer.runMove'),
      }))
    if (!isConfirmed) return
    // The versions from the check go along, so the server can refuse notes that have changed
    // since. The conflict is handled in `execute`.
    await execute({ ...buildRequest(), expectedVersions: preview.sourceVersions })
  }

  const execute = async (transferRequest: NoteTransferRequest) => {
    setRunningAction('run')
    setError('')
    try {
      // Skipped for a repeat, since a failure here would keep the pending request from being
      // settled.
      if (!unconfirmed.current) await sendUnsavedTexts()
      // Set only after the texts are sent and before the request leaves: a failure up to here
      // means that nothing was transferred.
      unconfirmed.current = transferRequest
      const answer = await retryUntilConfirmed(() => api.noteTransfers.execute(transferRequest))
      unconfirmed.current = null
      setResult(answer)
      setPreview(null)
      toast.success(
        t(answer.mode === 'move' ? 'noteTransfer.moved' : 'noteTransfer.copied', { count: answer.copiedNoteCount }),
      )
      announce('sorna:note-transfer-complete', answer)
      // Not awaited: the user may close the dialog.
      if (answer.mode === 'move') void loadNotes(sourceId)
    } catch (error) {
      // Any other failure is a definite answer, so the request is forgotten. When offline or
      // unconfirmed it stays, and the preview stays too, so `run` can repeat it.
      if (!['offline', 'unconfirmed'].includes(classifyFailure(error))) unconfirmed.current = null
      setError(unconfirmed.current ? t('noteTransfer.untold') : messageOf(error, t('noteTransfer.runFailed')))
      // The checked versions are outdated, so running again requires a new check.
      if (codeOf(error) === 'SOURCE_VERSION_CONFLICT') setPreview(null)
    }
    setRunningAction(null)
  }

  return {
    spaces,
    targetSpaces,
    sourceId,
    targetId,
    notes,
    notebooks,
    notebookId,
    selectedNoteIds,
    mode,
    includeAttachments,
    includeTags,
    preview,
    result,
    error,
    running,
    check,
    run,
    setSourceId: withCheckDiscarded(setSourceId),
    setTargetId: withCheckDiscarded(setSelectedTargetId),
    setNotebookId: withCheckDiscarded(setNotebookId),
    setSelectedNoteIds: withCheckDiscarded(setSelectedNoteIds),
    setMode: withCheckDiscarded(setMode),
    setIncludeAttachments: withCheckDiscarded(setIncludeAttachments),
    setIncludeTags: withCheckDiscarded(setIncludeTags),
  }
}
