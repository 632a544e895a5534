/*
 * Turns the link to an article into a stored note. `importArticle` waits for a slot, then
 * `importPage` fetches and reads the page, imports its pictures, puts their new addresses into the
 * HTML, converts that to the editor's JSON and stores it. The pictures are stored before the note,
 * so a failure after that point discards them again.
 */
import type { UrlImportAnswer } from '@/api/routes/transfer'
import { escapeHtmlAttribute as escapeHtml } from '@/content/escapeHtml'
import { articleHost, isArticleLink } from '@/import/article/articleLink'
import type { OnProgress } from '@/lib/transferProgress'
import { HttpError, type Localize } from '../httpError'
import { fetchExternal } from '../network/fetchExternal'
import { fetchPicture } from '../network/webPictures'
import { serverTimestamp } from '../notes/time'
import { convertText } from '../scheduling/contentWorker'
import { createFairSemaphore } from '../scheduling/fairQueue'
import type { Resource, SignedInUser } from '../types'
import { readArticlePage } from './articlePage'
import { importFiles } from './importFiles'
import { type ImportContext, storeImportedNotes } from './notes'
import { replacePictures } from './pictureAddresses'

interface ArticleImportOptions {
  user: SignedInUser
  space: Resource
  notebookId?: string
  localize: Localize
}

/** Headers of a browser: the host refuses other clients. */
const browserHeaders = {
  'User-Agent': 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0 Safari/537.36',
  Referer: `https://${articleHost}/`,
}

/** Imports a few pages at once, since each is in memory until its note is stored. */
const withSlot = createFairSemaphore(4)

export function importArticle(
  context: ImportContext,
  link: string,
  options: ArticleImportOptions,
  onProgress: OnProgress,
): Promise<UrlImportAnswer> {
  return withSlot(options.user.id, () => importPage(context, link, options, onProgress))
}

async function importPage(
  context: ImportContext,
  link: string,
  { user, space, notebookId, localize }: ArticleImportOptions,
  onProgress: OnProgress,
): Promise<UrlImportAnswer> {
  const page = await fetchExternal(link, { headers: browserHeaders, maxBytes: 20 * 2 ** 20, timeout: 60_000 })
  // Checks the address that the fetch reports, not `link`, since a redirect may have led to a page
  // that is no article.
  if (!isArticleLink(page.url)) throw noArticleError('')
  const article = readArticlePage(page.bytes.toString('utf8'))
  // The refusal may be '', and the error then falls back to its general text.
  if ('refusal' in article) throw noArticleError(article.refusal)
  const pictureUrls = new Set<string>()
  const html = { content: article.html, contentFormat: 'html' } as const
  // The first of two passes only collects: the callback replaces nothing and the result is
  // dropped. The set makes sure that a picture used twice is imported once.
  await replacePictures(html, (address) => {
    pictureUrls.add(address)
    return undefined
  })
  const importedFiles = await importFiles(
    context,
    pictureUrls,
    (address) => fetchPicture(address, { headers: { ...browserHeaders } }),
    (current, total) => onProgress({ phase: 'files', current, total, message: article.title }),
  )
  try {
    // The second pass starts from the same HTML. For a picture that failed, the map gives
    // undefined, and its original address stays.
    const text = await replacePictures(html, (address) => importedFiles.urls.get(address))
    // Drops empty and repeated names: account A with author A gives "A", with author B "A · B". If
    // neither is known, the link itself becomes the text.
    const names = [article.account, article.author].filter((name, index, all) => name && all.indexOf(name) === index)
    const note = await convertText({
      text: [
        `<p><a href="${escapeHtml(link)}">${escapeHtml(names.join(' · ') || link)}</a></p>`,
        article.isPreview &&
          `<p><em>${localize({ en: 'Paid article: preview only', zh: '付费文章，仅含试读部分' })}</em></p>`,
        text,
      ]
        .filter(Boolean)
        .join(''),
      from: 'html',
      to: 'tiptap-json',
    })
    // An article may lack a title, and then the account or at last the link names the note.
    const title = article.title || article.account || link
    // Stays undefined if the page told no usable date.
    const createdAt = article.publishedAt && serverTimestamp(article.publishedAt)
    const { notes } = await storeImportedNotes(context, user, space, [{ ...note, title, createdAt }], {
      notebookId,
      folder: localize({ en: 'Imported Articles', zh: '导入的文章' }),
      files: importedFiles.files,
    })
    const images = { downloaded: importedFiles.files.length, failed: importedFiles.failed.length }
    return { noteId: notes?.[0]?.id ?? '', title, images }
  } catch (error) {
    // Without the note nothing would refer to these files. The original error is thrown on, so the
    // caller still learns the reason.
    await importedFiles.discard()
    throw error
  }
}

/** `reason`: the page's own explanation, or ''. */
function noArticleError(reason: string): HttpError {
  return new HttpError(422, 'NO_ARTICLE', {
    en: reason || 'There is no article at this address, or its site wants to see a person first.',
    zh: reason || '该链接没有可导入的文章，或网站要求先进行人工验证',
  })
}
