import { isArticleLink } from '@/import/article/articleLink'
import { openWorkFolder } from '../exports/workFolder'
import { createAttachments } from '../files/attachments'
import { importArticle } from '../imports/article'
import { heldTextsFolder } from '../imports/heldTexts'
import { fileNotesOnce, importSpace, targetFolder } from '../imports/notes'
import { createLibrary } from '../notes/library'
import { maxNoteBody, noteFieldsOf } from '../notes/noteFields'
import { invalid, sayTo } from '../refusal'
import { idOf, inputOf, listOf, numberOf, pathOf, textOf } from '../requests/input'
import type { InSpace, RouteFamily } from '../services'

const maxNotes = 1_000_000
/** Notes with their pictures in them. */
const forLargeText = { config: { scope: 'export:import' }, bodyLimit: maxNoteBody } as const

export const importRoutes: RouteFamily = (app, services) => {
  const { auth, longWork } = services
  const library = createLibrary(services)
  const attachments = createAttachments(services)
  const filing = { services, library, attachments }
  openWorkFolder(services.settings.dataFolder, heldTextsFolder)

  app.post<InSpace>('/export/import', forLargeText, async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = importSpace(services, user, request.query.workspaceId)
    const common = textOf(input, 'notebookName')
    const notes = listOf(input, 'notes').map((entry) => {
      const { notebookId: _, version: __, ...fields } = noteFieldsOf(entry)
      const path = pathOf(entry, 'notebookPath') ?? [textOf(entry, 'notebookName') ?? []].flat()
      return { ...fields, id: idOf(entry, 'id'), folders: common ? [common, ...path] : path }
    })
    return fileNotesOnce(filing, user, space, notes, {
      notebookId: idOf(input, 'notebookId'),
      room: Math.min(numberOf(input, 'room') ?? 0, maxNotes),
      folder: sayTo(request)({ en: 'Imported notes', zh: '导入的笔记' }),
    })
  })

  app.post<InSpace>('/url-import', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = importSpace(services, user, request.query.workspaceId)
    const notebookId = idOf(input, 'notebookId')
    // Refused before anything is fetched.
    targetFolder(library, user, space, notebookId)
    const link = textOf(input, 'url')?.trim() ?? ''
    if (!isArticleLink(link)) {
      throw invalid('Only WeChat public-account article links are supported.', '暂只支持微信公众号文章链接')
    }
    const say = sayTo(request)
    return longWork.start(user, (onProgress) =>
      importArticle(filing, link, { user, space, notebookId, say }, onProgress),
    )
  })
}
