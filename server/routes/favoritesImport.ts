/*
 * Receives a package of WeChat favorites with its settings and starts the job that imports it. The
 * request checks the user and the target space, waits for an upload slot and stores the archive
 * before it hands over to `longWork`. Until then, a failure releases the slot and discards the
 * archive here; afterwards the job releases the slot.
 */
import type { WechatImportConfig } from '@/api/favoritesImport'
import { isRecord } from '@/lib/isRecord'
import { createAttachments } from '../files/attachments'
import type { IncomingFile } from '../files/fileStore'
import { invalid, localizerFor } from '../httpError'
import { importFavorites } from '../imports/favorites'
import { requireImportSpace } from '../imports/notes'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { timeZoneOf } from '../requests/clientTime'
import { textOf, textsOf } from '../requests/input'
import { parseJson } from '../requests/json'
import { createClientSemaphore } from '../scheduling/fairQueue'
import type { RouteFamily, SpaceQuery } from '../services'

export const favoritesImportRoutes: RouteFamily = (app, services) => {
  const { auth, files, longWork } = services
  // Two slots per user, since the user id is the key. A slot is held until the import ends, not
  // just the upload.
  const takeUploadSlot = createClientSemaphore(2)
  const importContext = { services, library: createNodeLibrary(services), attachments: createAttachments(services) }

  /** Imports WeChat favorites. The package is received as a stream; a job imports it after the response. */
  app.post<SpaceQuery & { Querystring: { dryRun?: string } }>(
    '/attachments/import-wechat-favorites-package',
    async (request) => {
      const user = auth.requireUser(request)
      const { workspaceId, dryRun } = request.query
      const space = requireImportSpace(services, user, workspaceId)
      const releaseSlot = await takeUploadSlot(user.id)
      // Declared outside `try`, so that the `catch` block can discard an archive that was already
      // received.
      let archive: IncomingFile | undefined
      try {
        // The settings are parsed after the loop, so they may come before or after the file.
        let configJson = ''
        for await (const part of request.parts({
          limits: { fileSize: Number.POSITIVE_INFINITY, files: 1, fields: 5 },
        })) {
          // Reading the file to its end is also what lets the parser move on to the next part.
          if (part.type === 'file') archive = await files.receive(part.file)
          else if (part.fieldname === 'config') configJson = String(part.value)
        }
        if (!archive) throw invalid('The file is missing.', '缺少文件')
        // TypeScript forgets inside a closure that a `let` variable was checked. The constant
        // keeps the narrowed type for the job.
        const receivedArchive = archive
        const importOptions = {
          user,
          space,
          config: configOf(configJson),
          isDryRun: dryRun === '1',
          zone: timeZoneOf(request),
          localize: localizerFor(request),
        }
        // Returned without `await`, so a rejection doesn't reach the `catch` below and the job
        // alone releases the slot. Only an error thrown directly by `start` is handled there.
        return longWork.start(user, (onProgress) =>
          importFavorites(importContext, receivedArchive, importOptions, onProgress).finally(releaseSlot),
        )
      } catch (error) {
        releaseSlot()
        await archive?.discard()
        throw error
      }
    },
  )
}

/**
 * Reads the settings field by field, so unknown ones are dropped. Without settings, the defaults
 * apply; JSON that is not an object is refused.
 */
function configOf(configJson: string): WechatImportConfig {
  const input = parseJson(configJson || '{}')
  if (!isRecord(input)) throw invalid('The settings of the import are not readable.', '导入设置无法解析')
  const strategy = input.duplicateStrategy
  // The switches are on unless they are exactly `false`, so a missing one counts as on. A strategy
  // other than "update" or "duplicate" becomes "skip".
  return {
    rootNotebookName: (textOf(input, 'rootNotebookName') ?? '').slice(0, 60),
    groupByYear: input.groupByYear !== false,
    preserveTags: input.preserveTags !== false,
    continueOnMissingMedia: input.continueOnMissingMedia !== false,
    duplicateStrategy: strategy === 'update' || strategy === 'duplicate' ? strategy : 'skip',
    selectedTypes: textsOf(input, 'selectedTypes') ?? [],
  }
}
