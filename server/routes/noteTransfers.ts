/*
 * Offers a preview and the execution of copying or moving notes to another space. Both routes turn
 * the request into the same two values, a context with the user, their locked folders and their
 * language, and a checked order. They hand these to the same transfer object, so a preview starts
 * from what the execution would get.
 */
import type { FastifyRequest } from 'fastify'
import type { NoteTransferRequest } from '@/api/routes/noteTransfers'
import { createTransfers, type TransferContext } from '../exports/transfer'
import { invalid, isUuid, localizerFor } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { flagOf, idOf, inputOf, textOf, textsOf } from '../requests/input'
import type { RouteFamily } from '../services'

/** Copies and moves notes between spaces. */
export const noteTransferRoutes: RouteFamily = (app, services) => {
  const { auth, access } = services
  const transfers = createTransfers(services, createNodeLibrary(services))

  function contextOf(request: FastifyRequest): TransferContext {
    const user = auth.requireUser(request)
    return { user, locked: access.lockedFoldersFor(request, user), localize: localizerFor(request) }
  }

  app.post('/note-transfers/preview', { config: { skipsIdempotency: true } }, (request) =>
    transfers.preview(contextOf(request), transferOf(request.body)),
  )

  app.post('/note-transfers', (request) => transfers.execute(contextOf(request), transferOf(request.body)))
}

function transferOf(body: unknown): NoteTransferRequest {
  const input = inputOf(body)
  const sourceNoteIds = textsOf(input, 'sourceNoteIds')
  // One malformed id refuses the whole request, as does a missing list.
  if (!sourceNoteIds?.every(isUuid)) {
    throw invalid('Please choose the notes to transfer.', '请选择要转移的笔记')
  }
  const workspaceId = textOf(input, 'targetWorkspaceId')
  const mode = textOf(input, 'mode')
  if (mode !== 'copy' && mode !== 'move') throw invalid('There is no such way of transfer.', '操作方式无效')
  // A target workspace that is missing, empty or 'personal' becomes `null`, the personal space.
  // Attachments and tags are left out only by an explicit 0: a flag that isn't sent differs from 0
  // and counts as on.
  return {
    sourceNoteIds,
    targetWorkspaceId: !workspaceId || workspaceId === 'personal' ? null : workspaceId,
    targetNotebookId: idOf(input, 'targetNotebookId') ?? '',
    mode,
    includeAttachments: flagOf(input, 'includeAttachments') !== 0,
    includeTags: flagOf(input, 'includeTags') !== 0,
    expectedVersions: inputOf(input.expectedVersions) as Record<string, number>,
  }
}
