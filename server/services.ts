import type { FastifyInstance } from 'fastify'
import type { LatestReleaseInfo } from '@/api/records'
import type { Access } from './access'
import type { VectorIndex } from './ai/index/vectorIndex'
import type { Auth } from './auth'
import type { Database, Transaction } from './db'
import type { FileStore } from './fileStore'
import type { LongWork } from './longWork'
import type { NoteDocuments } from './notes/documents'
import type { Realtime } from './realtime'
import type { Secrets } from './secrets'
import type { Turns } from './turns'

/** The sign-in page names it until somebody has signed in. */
export const defaultAdminPassword = 'tulip586'

export interface Settings {
  /** The folder of the database and the files. */
  dataFolder: string
  /** The first password of the account `admin`, read at the first start only. */
  adminPassword: string
  /** The built client. */
  clientFolder: string
  /** Where the document of the latest release is; without it, nobody is offered any. */
  releases?: string
  /** Addresses and networks of proxies on other machines, whose word on their visitors' addresses counts. */
  trustedProxies?: readonly string[]
  /** What links for outsiders begin with, unless an administrator has set something else. */
  publicWebOrigin?: string
  /** Opens the web pages that an administrator has closed. */
  opensWebPages?: boolean
  /** Where backups go until an administrator chooses another folder. */
  backupFolder?: string
  /** The bucket for files, unless an administrator has entered another. */
  storage?: StorageEnvironment
  /** Closes everything and begins again, on the data that lie there by then. */
  restart?: () => Promise<void>
}

export interface StorageEnvironment {
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  secretAccessKey: string
  prefix: string
}

/** Closed while the database is exchanged: whoever writes meanwhile is told to try again. */
export interface Gate {
  readonly isOpen: boolean
  close(): void
  open(): void
}

/** What every family of routes is handed. */
export interface Services {
  settings: Settings
  db: Database
  transaction: Transaction
  secrets: Secrets
  auth: Auth
  access: Access
  documents: NoteDocuments
  turns: Turns
  realtime: Realtime
  files: FileStore
  longWork: LongWork
  gate: Gate
  vectors: VectorIndex
  latestRelease: () => Promise<LatestReleaseInfo>
}

/** Adds one family's routes to `app`, whose addresses begin with `/api`. */
export type RouteFamily = (app: FastifyInstance, services: Services) => void
