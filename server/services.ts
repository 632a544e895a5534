import type { FastifyInstance } from 'fastify'
import type { LatestReleaseInfo } from '@/api/records'
import type { VectorIndex } from './ai/index/vectorIndex'
import type { FileStore } from './files/fileStore'
import type { NoteDocuments } from './notes/documents'
import type { Realtime } from './realtime'
import type { Auth } from './rights/auth'
import type { Secrets } from './rights/secrets'
import type { LongWork } from './scheduling/longWork'
import type { Scheduler } from './scheduling/scheduler'
import type { Access, Database, Gate, Settings, Transaction } from './types'

export interface Services {
  settings: Settings
  db: Database
  transaction: Transaction
  secrets: Secrets
  auth: Auth
  access: Access
  documents: NoteDocuments
  scheduler: Scheduler
  realtime: Realtime
  files: FileStore
  longWork: LongWork
  restoreGate: Gate
  vectors: VectorIndex
  latestRelease(): Promise<LatestReleaseInfo>
}

/** Without `workspaceId`, the user's personal space. */
export interface SpaceQuery {
  Querystring: { workspaceId?: string }
}

export interface IdParams {
  Params: { id: string }
}

/** Adds routes to `app`, which has the prefix `/api`. */
export type RouteFamily = (app: FastifyInstance, services: Services) => void

/** Shown on the sign-in page until the first sign-in. */
export const defaultAdminPassword = 'tulip586'
/** Options of routes: for access tokens with this scope, or for visitors without a session. */
export const forReading = { config: { scope: 'notes:read' } } as const
export const forWriting = { config: { scope: 'notes:write' } } as const
export const forVisitors = { config: { open: true } } as const
