import { useEffect, useRef, useState } from 'react'
import {
  remoteImageLocalizationClient as client,
  type ImageLocalizationJob,
  type ImageLocalizationScan,
  type ImageLocalizationScope,
} from '@/api/imageLocalization'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
import { sendWaitingNotes } from '@/offline'
import { toast } from '@/shell/feedback'
import { useAppActions } from '@/shell/store'
import { isImageJobActive, isImageJobFinished } from './imageJob'
import './texts'

export type ImageLocalization = ReturnType<typeof useImageLocalization>

const askEvery = 1200

/** The scan for remote images, and the job that downloads them. The server continues it while the page is closed. */
export function useImageLocalization() {
  const { refreshNotes } = useAppActions()
  const [scan, setScan] = useState<ImageLocalizationScan | null>(null)
  const [job, setJob] = useState<ImageLocalizationJob | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [askScan] = useState(latest)
  const [askJob] = useState(latest)
  const ended = useRef(new Set<string>())

  useEffect(() => {
    const isLatest = askJob()
    client.listJobs(10).then(
      ({ jobs }) => {
        if (isLatest()) setJob((before) => before ?? jobs.find(isImageJobActive) ?? jobs[0] ?? null)
      },
      () => {},
    )
    return () => {
      askJob()
    }
  }, [askJob])

  const activeId = job && isImageJobActive(job) ? job.id : null
  useEffect(() => {
    if (!activeId) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isCurrent = true
    const look = async () => {
      const isLatest = askJob()
      try {
        const next = await client.getJob(activeId)
        if (!isCurrent || !isLatest()) return
        setJob(next)
        if (isImageJobFinished(next.status) && !ended.current.has(next.id)) {
          ended.current.add(next.id)
          // Open notes are updated like after any remote change.
          refreshNotes()
        }
      } catch (error) {
        if (isCurrent) setError(messageOf(error))
      } finally {
        if (isCurrent) timer = setTimeout(look, askEvery)
      }
    }
    void look()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [activeId, askJob, refreshNotes])

  const run = async (work: () => Promise<void>) => {
    setBusy(true)
    try {
      await work()
    } catch (error) {
      setError(messageOf(error))
    }
    setBusy(false)
  }

  const takeJob = async (asked: Promise<ImageLocalizationJob>) => {
    const next = await asked
    // Ignores older responses.
    askJob()
    setJob(next)
  }

  return {
    scan,
    job,
    isBusy,
    error,
    /** Call when another scope is selected. */
    forget: () => {
      askScan()
      setScan(null)
      setError('')
    },
    look: (scope: ImageLocalizationScope | null) => {
      setError('')
      if (!scope) {
        setError(t('remoteImages.scopeRequired'))
        return
      }
      const isLatest = askScan()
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
        await takeJob(client.createJob(scope))
        setScan(null)
        toast.success(t('remoteImages.started'))
      })
    },
    cancel: () => job && run(() => takeJob(client.cancelJob(job.id))),
    retry: () => {
      if (!job) return
      setError('')
      return run(async () => {
        await takeJob(client.retryJob(job.id))
        toast.success(t('remoteImages.retryStarted'))
      })
    },
  }
}
