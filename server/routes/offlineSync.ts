/*
 * Serves the four requests a device makes to keep a copy of a space: a plan, pages of notes, pages
 * of changes, and a confirmation of how far it has got. Handlers only read and check the input;
 * the work is done by one space sync shared by all of them.
 */
import type { FastifyRequest } from 'fastify'
import { invalid } from '../httpError'
import { createSpaceSync, type SyncClient } from '../notes/spaceSync'
import { countOf, inputOf, numberOf, textOf } from '../requests/input'
import type { RouteFamily } from '../services'

interface SyncQuery {
  Querystring: Partial<Record<'workspaceId' | 'after' | 'limit' | 'cursor' | 'snapshotSequence', string>>
}

const maxNotes = 80
const maxChanges = 500

/** Synchronizes whole spaces with devices. Not available to access tokens and guests. */
export const offlineSyncRoutes: RouteFamily = (app, services) => {
  const { auth, access } = services
  const spaceSync = createSpaceSync(services)

  // Runs for each request, so the user, the access to the space and the locked folders are
  // determined anew and not remembered between pages.
  function syncClientOf(request: FastifyRequest, workspaceId: string | undefined): SyncClient {
    const user = auth.requireUser(request)
    return { user, space: access.openSpace(user, workspaceId), locked: access.lockedFoldersFor(request, user) }
  }

  app.get<SyncQuery>('/offline-sync/plan', (request) => {
    const { workspaceId, after } = request.query
    // A missing or malformed `after` counts as 0, the very beginning. At most 15 digits are
    // accepted, which keeps the number within exact integer range.
    return spaceSync.plan(syncClientOf(request, workspaceId), parseWholeNumber(after) ?? 0)
  })

  app.get<SyncQuery>('/offline-sync/snapshot', (request) => {
    const { workspaceId, cursor = '', limit, snapshotSequence } = request.query
    return spaceSync.snapshot(syncClientOf(request, workspaceId), {
      cursor,
      limit: countOf(limit, maxNotes, maxNotes),
      snapshotSequence: parseWholeNumber(snapshotSequence),
    })
  })

  app.get<SyncQuery>('/offline-sync/changes', (request) => {
    const { workspaceId, after, limit } = request.query
    const maxCount = countOf(limit, maxChanges, maxChanges)
    return spaceSync.changes(syncClientOf(request, workspaceId), parseWholeNumber(after) ?? 0, maxCount)
  })

  app.post('/offline-sync/ack', (request) => {
    const input = inputOf(request.body)
    const clientId = textOf(input, 'clientId')
    const sequence = numberOf(input, 'sequence')
    // Tells three cases apart: `personal` gives undefined, `workspace:abc` gives `abc`, and
    // anything else gives null. Only null is refused below, so undefined must not be treated as an
    // error.
    const [, workspaceId] = /^(?:personal|workspace:(.+))$/.exec(textOf(input, 'scopeKey') ?? '') ?? [null, null]
    if (!clientId || clientId.length > 100 || !Number.isSafeInteger(sequence) || workspaceId === null) {
      throw invalid('The copy is not described.', '离线副本信息不完整')
    }
    spaceSync.acknowledge(syncClientOf(request, workspaceId), clientId, sequence as number)
    return { success: true }
  })
}

/** Parses a whole number from a query parameter. Returns `undefined` for anything else. */
const parseWholeNumber = (text: string | undefined) => (text && /^\d{1,15}$/.test(text) ? Number(text) : undefined)
