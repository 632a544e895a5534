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

/** What every family of routes is handed. */
export interface Services {
  settings: Settings
  db: Database
  transaction: Transaction
  secrets: Secrets
  auth: Auth
  access: Access
  documents: NoteDocuments
  turns: Scheduler
  realtime: Realtime
  files: FileStore
  longWork: LongWork
  gate: Gate
  vectors: VectorIndex
  latestRelease(): Promise<LatestReleaseInfo>
}

/** A question about one space: somebody's own, unless it names a workspace. */
export interface SpaceQuery {
  Querystring: { workspaceId?: string }
}

/** A question about one thing, which the address names: `/tasks/:id`. */
export interface IdParams {
  Params: { id: string }
}

/** Adds one family's routes to `app`, whose addresses begin with `/api`. */
export type RouteFamily = (app: FastifyInstance, services: Services) => void

/** The sign-in page names it until somebody has signed in. */
export const defaultAdminPassword = 'tulip586'
/** What access tokens may ask for, too, if they were made for it. */
export const forReading = { config: { scope: 'notes:read' } } as const
export const forWriting = { config: { scope: 'notes:write' } } as const
/** Nobody has to sign in for it. */
export const forVisitors = { config: { open: true } } as const
