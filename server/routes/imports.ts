/*
 * Imports notes into a space, either from a list in the request body or from an article link. Both
 * routes resolve the user and the import space before reading the rest, and pass on the same
 * importContext. The list is stored as part of the request, while the article is fetched as long
 * work that reports its progress.
 */
import { isArticleLink } from '@/import/article/articleLink'
import { openWorkFolder } from '../exports/workFolder'
import { createAttachments } from '../files/attachments'
import { invalid, localizerFor } from '../httpError'
import { importArticle } from '../imports/article'
import { requireImportSpace, storeImportedNotesOnce, targetFolder } from '../imports/notes'
import { textSpoolFolder } from '../imports/textSpool'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { maxNoteBody, noteFieldsOf } from '../notes/noteFields'
import { idOf, inputOf, listOf, numberOf, textListOf, textOf } from '../requests/input'
import type { RouteFamily, SpaceQuery } from '../services'

const maxNotes = 1_000_000
/** Notes may contain embedded images. */
const forLargeText = { config: { scope: 'export:import' }, bodyLimit: maxNoteBody } as const

export const importRoutes: RouteFamily = (app, services) => {
  const { auth, longWork } = services
  const library = createNodeLibrary(services)
  const attachments = createAttachments(services)
  const importContext = { services, library, attachments }
  openWorkFolder(services.settings.dataFolder, textSpoolFolder)

  app.post<SpaceQuery>('/export/import', forLargeText, async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = requireImportSpace(services, user, request.query.workspaceId)
    const commonFolder = textOf(input, 'notebookName')
    const notes = listOf(input, 'notes').map((entry) => {
      // Drops the notebook and version of each entry, since its place comes from folders and the
      // notebookId of the whole request.
      const { notebookId: _, version: __, ...fields } = noteFieldsOf(entry)
      // A path wins over a single name, and with neither the path is empty. With the common folder
      // 'Old', an entry named 'Trips' gets ['Old', 'Trips'].
      const path = textListOf(entry, 'notebookPath') ?? [textOf(entry, 'notebookName') ?? []].flat()
      return { ...fields, id: idOf(entry, 'id'), folders: commonFolder ? [commonFolder, ...path] : path }
    })
    // A missing room counts as 0, and a larger one is capped at maxNotes.
    return storeImportedNotesOnce(importContext, user, space, notes, {
      notebookId: idOf(input, 'notebookId'),
      remainingCount: Math.min(numberOf(input, 'room') ?? 0, maxNotes),
      folder: localizerFor(request)({ en: 'Imported notes', zh: '导入的笔记' }),
    })
  })

  app.post<SpaceQuery>('/url-import', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = requireImportSpace(services, user, request.query.workspaceId)
    const notebookId = idOf(input, 'notebookId')
    // The result isn't used. The call is made early so that a target it refuses fails this
    // request, before any long work starts.
    targetFolder(library, user, space, notebookId)
    const link = textOf(input, 'url')?.trim() ?? ''
    if (!isArticleLink(link)) {
      throw invalid('Only WeChat public-account article links are supported.', '暂只支持微信公众号文章链接')
    }
    const localize = localizerFor(request)
    return longWork.start(user, (onProgress) =>
      importArticle(importContext, link, { user, space, notebookId, localize }, onProgress),
    )
  })
}
