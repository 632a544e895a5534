import { type SystemUpdateJob, type SystemUpdateStatus, systemUpdate } from '@/api/systemUpdate'
import { messageOf, statusOf } from '@/lib/errors'
import { createObservableValue } from '@/lib/observableValue'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'

/* Server upgrades continue while the settings are closed, so their state lives as long as the page. */

const firstPollDelay = 800
const pollInterval = 2000
/** Milliseconds to read the last log lines before the page reloads. */
const reloadDelay = 4000

export const isInProgress = (job: SystemUpdateJob) => job.status === 'queued' || job.status === 'running'

interface SystemUpdateState {
  status: SystemUpdateStatus | null
  /** The user is no administrator. */
  isForbidden: boolean
  error: string
  job: SystemUpdateJob | null
  /** The server is restarting or unreachable. */
  isConnectionLost: boolean
}

export function createSystemUpdateState(reload = () => location.reload()) {
  const state = createObservableValue<SystemUpdateState>({
    status: null,
    isForbidden: false,
    error: '',
    job: null,
    isConnectionLost: false,
  })
  /** Identifies the current polling. Responses to earlier ones are ignored. */
  let currentPollId = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function load(): Promise<void> {
    try {
      const status = await systemUpdate.status()
      state.change({ status, isForbidden: false })
      const job = status.updater?.details?.activeJob
      if (job && isInProgress(job)) trackJob(job)
    } catch (error) {
      if (statusOf(error) === 403) state.change({ isForbidden: true })
      else state.change({ error: messageOf(error) })
    }
  }

  function trackJob(job: SystemUpdateJob): void {
    const { job: before } = state.get()
    const isSame = before?.id === job.id && before.status === job.status
    state.change({ job })
    if (isSame) return
    currentPollId += 1
    clearTimeout(timer)
    if (isInProgress(job)) schedulePoll(firstPollDelay)
  }

  function schedulePoll(delay: number): void {
    const pollId = currentPollId
    timer = setTimeout(() => void poll(pollId), delay)
  }

  async function poll(pollId: number): Promise<void> {
    try {
      const job = await systemUpdate.job(state.get().job?.id ?? '')
      if (pollId !== currentPollId) return
      state.change({ isConnectionLost: false })
      trackJob(job)
      if (!isInProgress(job)) {
        await finish(job)
        return
      }
    } catch (error) {
      if (pollId !== currentPollId) return
      // The new server doesn't know the job or the session: polling would never end.
      if ([401, 403, 404].includes(statusOf(error) ?? 0)) {
        currentPollId += 1
        state.change({ job: null, isConnectionLost: false })
        await load()
        return
      }
      state.change({ isConnectionLost: true })
    }
    if (pollId === currentPollId) schedulePoll(pollInterval)
  }

  async function finish(job: SystemUpdateJob): Promise<void> {
    await load()
    if (job.status !== 'completed') return
    setTimeout(async () => {
      if (await saveBeforeLeaving()) reload()
    }, reloadDelay)
  }

  return {
    get: state.get,
    subscribe: state.subscribe,
    load,
    trackJob,
    showError: (error: string) => state.change({ error }),
  }
}

export const systemUpdateState = createSystemUpdateState()
