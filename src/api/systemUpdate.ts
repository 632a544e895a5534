import { callServer } from './callServer'
import { apiErrorFrom } from './request'
import { getBaseUrl } from './serverAddress'

/* During an upgrade, another program may respond: these requests use no offline queue and no forced sign-out. */

interface Notice {
  code: string
  message: string
}

export interface SystemUpdateStatus {
  deployment?: { label?: string }
  /** The running container. */
  current?: { image?: string; digest?: string; health?: string; schemaVersion?: number; codeSchemaVersion?: number }
  /** The program that replaces the server's container. */
  updater?: { available?: boolean; configured?: boolean; details?: { activeJob?: SystemUpdateJob | null } }
  latest?: { version?: string }
  canPreflight?: boolean
  updateAvailable?: boolean
  /** Instructions for a manual upgrade, if `canPreflight` is false. */
  manualGuidance?: { title?: string; steps?: string[] }
  blockers?: Notice[]
}

export interface SystemUpdatePreflight {
  /** The latest version is installed. */
  noOp?: boolean
  preflightId?: string
  currentVersion?: string
  targetVersion?: string
  updater?: { targetDigest?: string; architecture?: string; imageSize?: number }
  /** The full backup that was made before the upgrade. */
  backup?: { filename?: string; size?: number }
  warnings?: Notice[]
}

export interface SystemUpdateJob {
  id: string
  /** 'queued' and 'running' are active, 'completed' is a success. All others are failures. */
  status: string
  phase: string
  cancellable?: boolean
  error?: string | null
  logs?: { at: string; level: string; message: string }[]
}

interface Options {
  body?: object
  /** Required by actions that need the administrator's password. */
  sudoToken?: string
}

/** Milliseconds. A status request without a limit would stop the polling. */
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
    // The preflight creates a full backup, which takes long.
    timeout: body ? undefined : answerTimeout,
    body: body && JSON.stringify(body),
    headers: {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      ...(sudoToken && { 'X-Requested-With': 'Sorna-System-Update', 'X-Sudo-Token': sudoToken }),
    },
  }
  return callServer(`${getBaseUrl()}/settings/system-update${path}`, call, async (response) => {
    const answer = parseResponseBody(await response.text())
    if (!response.ok) throw apiErrorFrom(response.status, answer, `HTTP ${response.status}`)
    return answer as T
  })
}

/** Plain text becomes an error message, as from a proxy. HTML is ignored. */
function parseResponseBody(text: string): unknown {
  try {
    return text ? JSON.parse(text) : null
  } catch {
    return /^\s*</.test(text) ? null : { error: text }
  }
}
