/*
 * Holds the scan and the job for the interface and talks to the server about both. On mount it
 * picks up a recent job; while a job is active, it polls the job and reloads the notes once it has
 * finished. Checking a scope yields a scan, starting turns a scope into a job, and cancelling or
 * retrying replaces the job with the server's answer. Scans and jobs have separate request
 * trackers, so an answer overtaken by a newer request of its kind is dropped.
 */
import { useEffect, useRef, useState } from 'react'
import {
  remoteImageLocalizationClient as client,
  type ImageLocalizationJob,
  type ImageLocalizationScan,
  type ImageLocalizationScope,
} from '@/api/imageLocalization'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { sendWaitingNotes } from '@/offline'
import { toast } from '@/shell/feedback'
import { useAppActions } from '@/shell/store'
import { isImageJobActive, isImageJobFinished } from './imageJob'
import './texts'

export type ImageLocalization = ReturnType<typeof useImageLocalization>

const pollDelay = 1200

/** The scan for remote images, and the job that downloads them. The server continues it while the page is closed. */
export function useImageLocalization() {
  const { refreshNotes } = useAppActions()
  const [scan, setScan] = useState<ImageLocalizationScan | null>(null)
  const [job, setJob] = useState<ImageLocalizationJob | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  // Passed as an initializer, so the tracker keeps its identity between renders and doesn't
  // restart the effects that depend on it.
  const [beginScanRequest] = useState(trackLatestRequest)
  const [beginJobRequest] = useState(trackLatestRequest)
  const finishedIds = useRef(new Set<string>())

  useEffect(() => {
    const isLatest = beginJobRequest()
    client.listJobs(10).then(
      ({ jobs }) => {
        // A job that was set in the meantime wins. Otherwise an active one is preferred to the
        // first in the list.
        if (isLatest()) setJob((before) => before ?? jobs.find(isImageJobActive) ?? jobs[0] ?? null)
      },
      () => {},
    )
    return () => {
      // Counts as a newer request, so a list that arrives after unmounting is ignored.
      beginJobRequest()
    }
  }, [beginJobRequest])

  // An id rather than the job, so new progress of the same job doesn't restart polling. It becomes
  // null when the job finishes, which runs the cleanup.
  const activeId = job && isImageJobActive(job) ? job.id : null
  useEffect(() => {
    if (!activeId) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isCurrent = true
    const check = async () => {
      const isLatest = beginJobRequest()
      try {
        const next = await client.getJob(activeId)
        if (!isCurrent || !isLatest()) return
        setJob(next)
        if (isImageJobFinished(next.status) && !finishedIds.current.has(next.id)) {
          finishedIds.current.add(next.id)
          // Open notes are updated like after any remote change.
          refreshNotes()
        }
      } catch (error) {
        if (isCurrent) setError(messageOf(error))
      } finally {
        // Scheduled after the answer, so polls don't overlap, and also after a failure, so a lost
        // connection doesn't end polling.
        if (isCurrent) timer = setTimeout(check, pollDelay)
      }
    }
    void check()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [activeId, beginJobRequest, refreshNotes])

  // Errors end up in `error` instead of rejecting, and the rest of `work` is skipped: no success
  // message appears after a failed request.
  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    try {
      await work()
    } catch (error) {
      setError(messageOf(error))
    }
    setBusy(false)
  }

  const replaceJob = async (request: Promise<ImageLocalizationJob>) => {
    const next = await request
    // Ignores older responses.
    beginJobRequest()
    setJob(next)
  }

  return {
    scan,
    job,
    isBusy,
    error,
    /** Call when another scope is selected. */
    resetScan: () => {
      // Makes a scan that is still running outdated, so its result can't appear under the new
      // scope.
      beginScanRequest()
      setScan(null)
      setError('')
    },
    check: (scope: ImageLocalizationScope | null) => {
      setError('')
      if (!scope) {
        setError(t('remoteImages.scopeRequired'))
        return
      }
      // Taken before the notes are sent, so a change of scope during that wait also discards the
      // scan.
      const isLatest = beginScanRequest()
      return run(async () => {
        // Unsaved text would change the notes' versions after the scan.
        await sendWaitingNotes()
        const found = await client.scan(scope)
        if (isLatest()) setScan(found)
      })
    },
    start: (scope: ImageLocalizationScope | null) => {
      if (!scope) return
      setError('')
      return run(async () => {
        await replaceJob(client.createJob(scope))
        // Reached once the job exists; if creating it fails, the scan stays visible.
        setScan(null)
        toast.success(t('remoteImages.started'))
      })
    },
    cancel: () => job && run(() => replaceJob(client.cancelJob(job.id))),
    retry: () => {
      if (!job) return
      setError('')
      return run(async () => {
        await replaceJob(client.retryJob(job.id))
        toast.success(t('remoteImages.retryStarted'))
      })
    },
  }
}
