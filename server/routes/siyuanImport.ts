/*
 * Takes an uploaded SiYuan archive and turns it into notes through a background job. A request
 * passes its checks first (user, space, target notebook, format), then waits for an upload slot,
 * and then its file is received as a stream. The slot changes hands on the way: until the job has
 * started, the request must release it; after that, the job does so when it ends, whether it
 * succeeded or not.
 */
import { createAttachments } from '../files/attachments'
import type { IncomingFile } from '../files/fileStore'
import { invalid, localizerFor } from '../httpError'
import { requireImportSpace } from '../imports/notes'
import { importSiyuanArchive, type SiyuanImportOptions } from '../imports/siyuan'
import { createNodeLibrary, crossWorkspace } from '../notes/nodeLibrary'
import { isSameSpace } from '../notes/tree'
import { timeZoneOf } from '../requests/clientTime'
import { createClientSemaphore } from '../scheduling/fairQueue'
import type { RouteFamily } from '../services'

type SiyuanQuery = Partial<Record<'workspaceId' | 'targetNotebookId' | 'contentFormat', string>>

export const siyuanImportRoutes: RouteFamily = (app, services) => {
  const { auth, files, longWork } = services
  const library = createNodeLibrary(services)
  // One semaphore serves every request to this route. If the handler created it, each request
  // would get its own and nothing would be limited.
  const takeUploadSlot = createClientSemaphore(2)
  const importContext = { services, library, attachments: createAttachments(services) }

  /** Receives an archive of any size as a stream. The import continues as a job after the answer. */
  app.post<{ Querystring: SiyuanQuery }>(
    '/export/import/siyuan-package',
    { config: { scope: 'export:import' } },
    async (request) => {
      const user = auth.requireUser(request)
      const { workspaceId, targetNotebookId, contentFormat = 'tiptap-json' } = request.query
      const space = requireImportSpace(services, user, workspaceId)
      const target = targetNotebookId ? library.notebook(user, targetNotebookId, 'write') : undefined
      if (target && !isSameSpace(target, space)) throw crossWorkspace()
      if (contentFormat !== 'markdown' && contentFormat !== 'tiptap-json') {
        throw invalid('Unknown note format.', '未知的笔记格式')
      }
      // Everything the import needs from the request is read here, because the job may still run
      // when the request has been answered.
      const options: SiyuanImportOptions = {
        user,
        space,
        targetNotebookId: target?.id,
        contentFormat,
        zone: timeZoneOf(request),
        localize: localizerFor(request),
      }
      // Taken after the checks above, so a request with a wrong query never holds a slot.
      const releaseSlot = await takeUploadSlot(user.id)
      let archive: IncomingFile | undefined
      try {
        const part = await request.file({ limits: { fileSize: Number.POSITIVE_INFINITY, files: 1 } })
        if (!part) throw invalid('The file is missing.', '缺少文件')
        const received = await files.receive(part.file)
        // Kept outside the `try` block so that the `catch` block can discard it. It stays
        // undefined if the upload is missing or fails.
        archive = received
        return longWork.start(user, (onProgress) =>
          importSiyuanArchive(importContext, received, options, onProgress).finally(releaseSlot),
        )
      } catch (error) {
        releaseSlot()
        await archive?.discard()
        throw error
      }
    },
  )
}
