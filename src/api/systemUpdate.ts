import { callServer } from './callServer'
import { apiErrorFrom } from './request'
import { getBaseUrl } from './serverAddress'

/*
 * The server's own upgrade, for administrators. While it runs, another program may answer in the server's place, so these
 * requests go past the queue and the sign-out of all others.
 */

interface Remark {
  code: string
  message: string
}

export interface SystemUpdateStatus {
  deployment?: { label?: string }
  /** The container that runs. */
  current?: { image?: string; digest?: string; health?: string; schemaVersion?: number; codeSchemaVersion?: number }
  /** The program beside the server that exchanges it. */
  updater?: { available?: boolean; configured?: boolean; details?: { activeJob?: SystemUpdateJob | null } }
  latest?: { version?: string }
  canPreflight?: boolean
  updateAvailable?: boolean
  /** What to do by hand where `canPreflight` is false. */
  manualGuidance?: { title?: string; steps?: string[] }
  blockers?: Remark[]
}

export interface SystemUpdatePreflight {
  /** The newest version runs already. */
  noOp?: boolean
  preflightId?: string
  currentVersion?: string
  targetVersion?: string
  updater?: { targetDigest?: string; architecture?: string; imageSize?: number }
  /** Made before the upgrade, with everything in it. */
  backup?: { filename?: string; size?: number }
  warnings?: Remark[]
}

export interface SystemUpdateJob {
  id: string
  /** "queued" and "running" go on, "completed" went well; any other is its end. */
  status: string
  phase: string
  cancellable?: boolean
  error?: string | null
  logs?: { at: string; level: string; message: string }[]
}

interface Options {
  body?: object
  /** For actions that the administrator has just confirmed with the password. */
  sudoToken?: string
}

/** A poll that hangs would end the following. */
const answerTimeout = 15_000

export const systemUpdate = {
  status: () => systemUpdateRequest<SystemUpdateStatus>('/status'),
  preflight: (targetVersion: string, sudoToken: string) =>
    systemUpdateRequest<SystemUpdatePreflight>('/preflight', { body: { targetVersion }, sudoToken }),
  apply: (
    body: { preflightId: string; currentVersion: string; targetVersion: string; confirmVersion: string },
    sudoToken: string,
  ) => systemUpdateRequest<SystemUpdateJob>('/apply', { body, sudoToken }),
  job: (id: string) => systemUpdateRequest<SystemUpdateJob>(`/jobs/${encodeURIComponent(id)}`),
  cancel: (id: string, sudoToken: string) =>
    systemUpdateRequest<SystemUpdateJob>(`/jobs/${encodeURIComponent(id)}/cancel`, { body: {}, sudoToken }),
}

async function systemUpdateRequest<T>(path: string, { body, sudoToken }: Options = {}): Promise<T> {
  const call = {
    method: body ? 'POST' : 'GET',
    // A preflight makes a whole backup first.
    timeout: body ? undefined : answerTimeout,
    body: body && JSON.stringify(body),
    headers: {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      ...(sudoToken && { 'X-Requested-With': 'Sorna-System-Update', 'X-Sudo-Token': sudoToken }),
    },
  }
  return callServer(`${getBaseUrl()}/settings/system-update${path}`, call, async (response) => {
    const answer = readAnswer(await response.text())
    if (!response.ok) throw apiErrorFrom(response.status, answer, `HTTP ${response.status}`)
    return answer as T
  })
}

/** A proxy may answer in words of its own; its web pages say nothing here. */
function readAnswer(text: string): unknown {
  try {
    return text ? JSON.parse(text) : null
  } catch {
    return /^\s*</.test(text) ? null : { error: text }
  }
}
