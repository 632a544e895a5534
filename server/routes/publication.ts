/*
 * Publishes folders under a link, lets their managers control that, and answers the guests who
 * open the link. A manager's save writes one row per folder, with a token that opens the pages and
 * a seal that is renewed when access keys given out earlier must stop working. A guest opens the
 * publication by its token, trades the secret for a key, and then reads the tree, notes and
 * comments through `unlock` and the rights of the guest's principal. Signed-in users can also join
 * the folder; a later save updates what they may do, and ending the publication removes them.
 */
import { randomUUID } from 'node:crypto'
import type {
  ManagedPublicationComment,
  NotebookPublication,
  PublicationComment,
  PublicationMode,
  PublicationPermission,
  PublicNote,
  PublicNotebookInfo,
  PublicNotebookSummary,
  PublicNotebookTree,
  PublicTreeNote,
} from '@/api/routes/publication'
import { groupBy } from '@/lib/groupBy'
import { mergeChange } from '@/lib/mergeChange'
import { afterCommit } from '../data/db'
import { createAttachments } from '../files/attachments'
import { isMedia } from '../files/fileUses'
import { HttpError, invalid, localizerFor, notFound } from '../httpError'
import { maxCommentLength } from '../notes/comments'
import type { StoredNotebook } from '../notes/folderFields'
import { omitLargeIcons } from '../notes/folders'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { createNotebookMembers } from '../notes/notebookMembers'
import type { StoredNote } from '../notes/notes'
import { serverTimestamp } from '../notes/time'
import { flagOf, type Input, idOf, inputOf, textOf, untrimmedText } from '../requests/input'
import { limitRowsBySize } from '../requests/limitRowsBySize'
import { isPasswordRetry, passwordFingerprint, refuseAccessConflict } from '../rights/accessConflicts'
import { createCommentLimit } from '../rights/commentLimit'
import { createLinkPasswordCheck } from '../rights/linkPasswordCheck'
import { hashResourcePassword } from '../rights/passwords'
import {
  createPublications,
  joinedRight,
  needsSecret,
  type PublicationGuest,
  type StoredPublication,
  secretLabels,
} from '../rights/publications'
import { createShareLinks, newSeal, newShareToken } from '../rights/shareLinks'
import { currentClient } from '../scheduling/scheduler'
import { forVisitors, type IdParams, type RouteFamily } from '../services'
import type { SignedInUser } from '../types'
import { expiryOf, minPasswordLength, refuseOutdatedForm } from './sharing'

interface CommentParams {
  Params: { id: string; commentId: string }
}

interface TokenParams {
  Params: { token: string }
}

interface NoteParams {
  Params: { token: string; noteId: string }
}

interface Folder {
  id: string
  name: string
  icon: string
  parentId: string | null
}

/**
 * A note as listed for the tree and the search, before its text is read in a separate step.
 */
type ListedNote = Omit<PublicTreeNote, 'contentText'>

const maxNameLength = 32
/** Maximum number of characters of all notes sent with the tree. */
const maxTreeText = 4_000_000
/**
 * Sent values are only cast to these types, so `settingsOf` compares them with the lists at run
 * time.
 */
const modes: readonly PublicationMode[] = ['public', 'link', 'code', 'password']
const permissions: readonly PublicationPermission[] = ['read', 'comment', 'write']
/** Fields in one group conflict together: a permission sets its switches, and a secret belongs to its access mode. */
const accessFields = [
  ['accessMode', 'secret', 'passwordMark'],
  ['permission', 'allowComment', 'allowEdit'],
  ['expiresAt'],
]
/**
 * Stands for a form that showed no settings: each field of the groups above is `null`.
 */
const emptyAccessFields = Object.fromEntries(accessFields.flat().map((name) => [name, null]))
/**
 * Guests get these columns only. Whether a comment is hidden or resolved is left to the managers'
 * list.
 */
const commentColumns = 'id, nickname, content, createdAt'

/** Published folders: the settings for their managers, and the pages for guests. */
export const publicationRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, scheduler } = services
  const library = createNodeLibrary(services)
  const members = createNotebookMembers(services)
  const publications = createPublications(services)
  const shareLinks = createShareLinks(services)
  const attachments = createAttachments(services)
  const isSecretCorrect = createLinkPasswordCheck()
  const limitComments = createCommentLimit()

  // The settings routes all start here, so a user who can't manage the folder gets no further.
  const requireNotebook = (user: SignedInUser, id: string) => library.notebook(user, id, 'manage')

  // Also returns the row of a publication that has ended, so callers have to check `isLive` where
  // that matters.
  function findStored({ id }: StoredNotebook): StoredPublication | undefined {
    return db.prepare('SELECT * FROM notebook_publications WHERE notebookId = ?').get(id) as
      | StoredPublication
      | undefined
  }

  function describePublication(notebook: StoredNotebook): NotebookPublication | null {
    const publication = findStored(notebook)
    if (!publication) return null
    const { token, accessMode, permission, expiresAt, secretHash } = publication
    const { allowDownload, allowComment, allowEdit, allowReshare } = publication
    const isActive = publications.isLive(publication)
    const isBehindPassword = publications.isBehindPassword(notebook)
    const switches = { allowDownload, allowComment, allowEdit, allowReshare }
    // The hash itself isn't sent. The form gets its fingerprint instead, which it can send back so
    // that a password changed by someone else is noticed.
    const secret = { hasSecret: secretHash !== null, passwordMark: passwordFingerprint(secretHash) }
    return { token, isActive, isBehindPassword, accessMode, permission, expiresAt, ...secret, ...switches }
  }

  // ---- settings ----

  app.get<IdParams>('/notebooks/:id/publication', (request) =>
    describePublication(requireNotebook(auth.requireUser(request), request.params.id)),
  )

  app.put<IdParams>('/notebooks/:id/publication', async (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    // Read before the slow hashing below. The transaction compares this hash with the stored one
    // again, as another save may come in between.
    const earlierHash = findStored(requireNotebook(user, id))?.secretHash
    const sent = inputOf(request.body)
    const changes = readChanges(sent)
    // A blank secret counts as none, so the stored one stays. The trimming has to match that in
    // the `verify` route, or a secret with spaces around it would never be accepted.
    const secret = textOf(changes, 'secret')?.trim()
    if (secret && secret.length > 1000) throw invalid('This is too long.', '访问凭证过长')
    if (secret && secret.length < minPasswordLength) {
      throw invalid(
        `An access code or password needs at least ${minPasswordLength} characters.`,
        `访问码或密码至少 ${minPasswordLength} 个字符`,
      )
    }
    // Hashing is asynchronous and can't take place inside the synchronous transaction, so it is
    // done beforehand.
    const newHash = secret ? await hashResourcePassword(secret, user.id) : undefined
    const isRetry = await isPasswordRetry({ password: secret, base: sent.base, hash: earlierHash, userId: user.id })
    return transaction(() => {
      // Rights and settings are read again, since both may have changed during the hashing.
      const notebook = requireNotebook(user, id)
      const before = findStored(notebook)
      // A repeated request whose password is already stored must not count as a new secret, as
      // that would renew the seal and lock out guests. This holds only if the stored hash is still
      // the one that was compared.
      const isAlreadySet = isRetry && before?.secretHash === earlierHash
      const secretHash = isAlreadySet ? undefined : newHash
      const wasLive = before !== undefined && publications.isLive(before)
      // A token of `null`: the form showed no live publication, and starts one unless another user did so meanwhile.
      if (sent.token !== null) refuseOutdatedForm(sent, wasLive ? before.token : undefined)
      // Settings of an ended publication can't conflict with anything, so the check applies to a
      // live one.
      if (wasLive) {
        const current = { ...before, passwordMark: passwordFingerprint(before.secretHash) }
        // The form showed no live publication, so all of its values count as changes.
        const [changedFields, base] =
          sent.token === null ? [mergeChange({ ...sent, base: undefined }), emptyAccessFields] : [changes, sent.base]
        // On a retry the secret is left out, because the user's own first request would look like
        // a change by someone else.
        refuseAccessConflict(isAlreadySet ? { ...changedFields, secret: undefined } : changedFields, {
          base,
          current,
          fields: accessFields,
        })
      }
      // For a live publication only the changed fields are applied, which keeps what others have
      // saved meanwhile. Otherwise the whole form counts, and the old row fills in what it omits.
      const settings = settingsOf(wasLive ? changes : sent, before)
      // The hash stays even if the new mode needs none. Going from a password to public and back
      // therefore works without entering the password again.
      const next = { ...before, ...settings, secretHash: secretHash ?? before?.secretHash ?? null }
      // Checks the merged result, not the request, so a secret stored earlier is enough.
      if (needsSecret(next) && !next.secretHash) throw invalid('Please set an access credential.', '请设置访问凭证')
      // Access keys that have expired stay invalid when the notebook is published again.
      const hasEnded = !wasLive || Date.parse(before.expiresAt ?? '') <= Date.now()
      // Without an expiry date, `Date.parse` gives `NaN` and the comparison is false, so such a
      // publication hasn't ended. A new secret or access mode also revokes the keys, while a
      // change of the permission or the expiry date alone keeps them.
      const revokesKeys = hasEnded || secretHash !== undefined || before.accessMode !== settings.accessMode
      // The conflict branch also revives a row that was switched off, by setting `isActive` to 1.
      // A live publication keeps its token, so links already passed on still work; one that had
      // ended gets a new token, so its old links stay dead.
      db.prepare(
        `INSERT INTO notebook_publications (notebookId, userId, token, seal, accessMode, permission, secretHash,
           expiresAt, allowDownload, allowComment, allowEdit, allowReshare)
         VALUES (@notebookId, @userId, @token, @seal, @accessMode, @permission, @secretHash,
           @expiresAt, @allowDownload, @allowComment, @allowEdit, @allowReshare)
         ON CONFLICT DO UPDATE SET userId = @userId, token = @token, seal = @seal, isActive = 1,
           accessMode = @accessMode, permission = @permission, secretHash = @secretHash, expiresAt = @expiresAt,
           allowDownload = @allowDownload, allowComment = @allowComment, allowEdit = @allowEdit,
           allowReshare = @allowReshare`,
      ).run({
        ...next,
        notebookId: notebook.id,
        userId: user.id,
        token: wasLive ? before.token : newShareToken(),
        seal: revokesKeys ? newSeal() : before.seal,
      })
      // Compares the right that members had from the old row with the offer of the new one. The
      // row was written just above, so it exists here.
      const joined = members.updateJoined(notebook, before && joinedRight(before), offerOf(findStored(notebook)!))
      // Waits for the commit, since the check below may still undo the whole save.
      afterCommit(db, () => members.notify(joined))
      const answer = describePublication(notebook)
      // Checked after writing, on the final state. The error leaves the transaction, which rolls
      // back the row and the changes to members.
      if (!answer?.isBehindPassword) return answer
      throw new HttpError(409, 'FOLDER_LOCKED', {
        en: 'A folder behind a password can’t be public. Please remove the password first, also from the folders above.',
        zh: '带密码的文件夹不能公开，请先移除该文件夹及其上级文件夹的密码',
      })
    })
  })

  app.delete<IdParams>('/notebooks/:id/publication', (request) => {
    const notebook = requireNotebook(auth.requireUser(request), request.params.id)
    // The row is kept and only switched off, so its settings are there when the folder is
    // published again. The new seal ends the keys of guests, and members who joined through the
    // publication lose their place in the same transaction.
    const deleted = transaction(() => {
      db.prepare('UPDATE notebook_publications SET isActive = 0, seal = ? WHERE notebookId = ?').run(
        newSeal(),
        notebook.id,
      )
      return members.removeJoined(notebook, 'publication')
    })
    members.notify(deleted)
    return { success: true }
  })

  app.get<IdParams>('/notebooks/:id/publication/comments', (request) => {
    const user = auth.requireUser(request)
    const notebook = requireNotebook(user, request.params.id)
    // Managing the folder doesn't imply reading each note in it, so comments on notes that this
    // user can't read are left out.
    const { where, values } = library.access.rowFilter(user, notebook, 'read')
    // Newest first, so a cut in the list drops the oldest comments. `rowid` decides between
    // comments with the same time.
    const latest = db
      .prepare(
        `SELECT comments.id, nickname, comments.content, comments.createdAt, isHidden, isResolved, title AS noteTitle
         FROM publication_comments AS comments JOIN notes ON notes.id = noteId
         WHERE comments.notebookId = ? AND ${where} ORDER BY comments.createdAt DESC, comments.rowid DESC`,
      )
      .iterate(notebook.id, ...values) as IterableIterator<ManagedPublicationComment>
    return limitRowsBySize(latest)
  })

  app.patch<CommentParams>('/notebooks/:id/publication/comments/:commentId', (request) => {
    const notebook = requireNotebook(auth.requireUser(request), request.params.id)
    const input = inputOf(request.body)
    // A flag that wasn't sent becomes `NULL`, and `COALESCE` then keeps the stored value. Sending
    // just `isHidden` leaves `isResolved` as it was.
    const { changes } = db
      .prepare(
        `UPDATE publication_comments SET isHidden = COALESCE(@isHidden, isHidden),
           isResolved = COALESCE(@isResolved, isResolved) WHERE id = @id AND notebookId = @notebookId`,
      )
      .run({
        isHidden: flagOf(input, 'isHidden') ?? null,
        isResolved: flagOf(input, 'isResolved') ?? null,
        id: request.params.commentId,
        notebookId: notebook.id,
      })
    // SQLite counts a matched row even if its values stay the same, so 0 means that this folder
    // has no such comment.
    if (changes === 0) throw notFound()
    return { success: true }
  })

  app.delete<CommentParams>('/notebooks/:id/publication/comments/:commentId', (request) => {
    const notebook = requireNotebook(auth.requireUser(request), request.params.id)
    // The folder is part of the condition, so a manager can't delete a comment of another folder
    // by its id.
    const { changes } = db
      .prepare('DELETE FROM publication_comments WHERE id = ? AND notebookId = ?')
      .run(request.params.commentId, notebook.id)
    if (changes === 0) throw notFound()
    return { success: true }
  })

  // ---- pages for guests ----

  function summaryOf({ notebook, publication }: PublicationGuest) {
    const { name, icon } = notebook
    return { name, icon, ...members.ownerNames(notebook), permission: publication.permission }
  }

  app.get('/shared/notebook-public/index', forVisitors, (): PublicNotebookSummary[] =>
    omitLargeIcons(
      publications.listPublic().map((guest) => {
        // Counts with the rights of a guest, not of the owner, so the number matches what visitors
        // can open.
        const { where, values } = library.access.rowFilter(guest.principal, guest.notebook, 'read')
        const noteCount = db.prepare(`SELECT COUNT(*) FROM notes WHERE ${where}`).pluck()
        return { token: guest.publication.token, ...summaryOf(guest), noteCount: noteCount.get(...values) as number }
      }),
    ),
  )

  app.get<TokenParams>('/shared/notebook-public/:token', forVisitors, (request): PublicNotebookInfo => {
    // No key is needed here, as a guest has to learn first which secret the page asks for. The
    // answer holds no notes.
    const guest = publications.open(request.params.token)
    const { accessMode, allowEdit } = guest.publication
    const label = secretLabels[accessMode]
    const secretLabel = label && localizerFor(request)(label)
    const needSecret = needsSecret(guest.publication)
    return {
      ...summaryOf(guest),
      accessMode,
      needSecret,
      allowEdit: allowEdit === 1,
      ...(secretLabel && { secretLabel }),
    }
  })

  app.post<TokenParams>('/shared/notebook-public/:token/verify', forVisitors, async (request) => {
    const { publication } = publications.open(request.params.token)
    const secret = untrimmedText(inputOf(request.body), 'secret').trim()
    const { notebookId, secretHash } = publication
    // A publication that needs no secret gives out a key straight away, so clients can take the
    // same steps for each mode.
    if (needsSecret(publication) && !(await isSecretCorrect(request, notebookId, secret, secretHash ?? ''))) {
      throw new HttpError(403, 'WRONG_SECRET', { en: 'This is not right.', zh: '访问凭证错误' })
    }
    return { accessToken: publications.createKey(publication) }
  })

  function listNotes({ principal, notebook }: PublicationGuest): ListedNote[] {
    const { where, values } = library.access.rowFilter(principal, notebook, 'read')
    // Pending edits are written first, so that the query below sees them.
    library.documents.flush()
    return db
      .prepare(`SELECT id, notebookId, title, contentFormat FROM notes WHERE ${where} ORDER BY sortOrder, title`)
      .all(...values) as ListedNote[]
  }

  /** Runs `work` as a scheduler task of its own, so that other requests don't wait for a whole notebook. */
  const runTask = <T>(work: () => T) => scheduler.runTask(currentClient.getStore() ?? '', work)
  // Prepared once and run for one note at a time, which keeps each scheduler task short.
  const findBeginning = db.prepare('SELECT substr(contentText, 1, ?) FROM notes WHERE id = ?').pluck()
  // Title and text are joined, so a single comparison covers both.
  const findText = db.prepare("SELECT title || ' ' || contentText FROM notes WHERE id = ?").pluck()

  app.get<TokenParams>(
    '/shared/notebook-public/:token/tree',
    forVisitors,
    async (request): Promise<PublicNotebookTree> => {
      const guest = publications.unlock(request, request.params.token, 401)
      // The filter applies to rows of folders here, not of notes, which the `table` option states.
      const filter = library.access.rowFilter(guest.principal, guest.notebook, 'read', { table: 'notebooks' })
      const rows = db
        .prepare(`SELECT id, name, icon, parentId FROM notebooks WHERE ${filter.where} ORDER BY sortOrder, name`)
        .all(...filter.values) as Folder[]
      const notebooks = sortFolders(rows, guest.notebook.id)
      const folderIndex = new Map(notebooks.map(({ id }, index) => [id, index]))
      // A note whose folder isn't in the list gets position 0 and appears next to the root folder.
      const folderIndexOf = ({ notebookId }: ListedNote) => folderIndex.get(notebookId) ?? 0
      // Sorting is stable, so the notes of one folder keep the order that the query gave them.
      const listed = listNotes(guest).sort((a, b) => folderIndexOf(a) - folderIndexOf(b))
      // Each note gets an equal share: with 1,000 notes, 4,000 characters each. Without notes the
      // result is `Infinity`, which is never used because the loop below doesn't run.
      const maxTextPerNote = Math.floor(maxTreeText / listed.length)
      const notes: PublicTreeNote[] = []
      for (const note of listed) {
        // The note may be deleted while this loop waits for its turn. The query then finds
        // nothing, and the note is sent with an empty text.
        const contentText = (await runTask(() => findBeginning.get(maxTextPerNote, note.id))) as string | undefined
        notes.push({ ...note, contentText: contentText ?? '' })
      }
      // The cut text doesn't show whether more follows, so one that fills its share counts as
      // shortened. The client can then use the search route for complete texts.
      const isShortened = notes.some(({ contentText }) => contentText.length >= maxTextPerNote)
      return { notebooks, notes, ...(isShortened && { isShortened }) }
    },
  )

  app.get<TokenParams & { Querystring: { q?: string } }>(
    '/shared/notebook-public/:token/search',
    forVisitors,
    async (request): Promise<string[]> => {
      const guest = publications.unlock(request, request.params.token, 401)
      // A parameter given twice arrives as an array, which `String` turns into text. An empty
      // search finds each listed note.
      const searchText = String(request.query.q ?? '').toLowerCase()
      const found: string[] = []
      for (const { id } of listNotes(guest)) {
        // Comparing in JavaScript ignores case beyond ASCII too, which SQLite's built-in `LOWER`
        // doesn't. A note deleted meanwhile counts as not found.
        const isFound = () => (findText.get(id) as string | undefined)?.toLowerCase().includes(searchText)
        if (await runTask(isFound)) found.push(id)
      }
      return found
    },
  )

  // The id comes from the address and can name any note, so the guest's right to read is what
  // confines it to the published folder.
  function requireNote({ principal }: PublicationGuest, noteId: string): StoredNote {
    return library.access.require(principal, 'read', library.find(noteId))
  }

  app.get<NoteParams>('/shared/notebook-public/:token/notes/:noteId', forVisitors, (request): PublicNote => {
    const guest = publications.unlock(request, request.params.token, 401)
    const note = requireNote(guest, request.params.noteId)
    const { id, notebookId, title, content, contentText, contentFormat, version, updatedAt } = note
    const allowDownload = library.access.mayDownload(guest.principal, note)
    // If downloads are off, media still get signed addresses because the page displays them. Other
    // files are left out.
    const files = shareLinks.filesOf(id).filter((file) => allowDownload || isMedia(db, file))
    return {
      id,
      notebookId: notebookId ?? '',
      title,
      content,
      contentText,
      contentFormat,
      version,
      updatedAt,
      allowDownload,
      allowComment: library.access.may(guest.principal, 'comment', note),
      accessUrls: attachments.signedUrls(files, publications.scopeOf(guest.publication)),
    }
  })

  app.get<NoteParams>('/shared/notebook-public/:token/notes/:noteId/comments', forVisitors, (request) => {
    const guest = publications.unlock(request, request.params.token, 403)
    const { id } = requireNote(guest, request.params.noteId)
    const { notebookId, permission, allowComment } = guest.publication
    // Comments are shown if guests may write them, either through the permission or through the
    // switch. Otherwise the list is empty rather than an error, so the page of the note still
    // loads.
    if (permission === 'read' && !allowComment) return []
    const latest = db
      .prepare(
        `SELECT ${commentColumns} FROM publication_comments WHERE notebookId = ? AND noteId = ? AND isHidden = 0
         ORDER BY createdAt DESC, rowid DESC`,
      )
      .iterate(notebookId, id) as IterableIterator<PublicationComment>
    // Read from the newest so that a cut drops the oldest, then reversed for display in the order
    // of writing.
    return limitRowsBySize(latest).reverse()
  })

  app.post<NoteParams>('/shared/notebook-public/:token/notes/:noteId/comments', forVisitors, (request) => {
    const guest = publications.unlock(request, request.params.token, 403)
    // Reading is checked first, then commenting, as a guest may have just the first right.
    const note = library.access.require(guest.principal, 'comment', requireNote(guest, request.params.noteId))
    const input = inputOf(request.body)
    // An id chosen by the client makes a repeated request recognizable. Both texts are checked
    // before the limit below is applied.
    const comment: PublicationComment = {
      id: idOf(input, 'id') ?? randomUUID(),
      nickname: requireLimitedText(input, 'nickname', maxNameLength),
      content: requireLimitedText(input, 'content', maxCommentLength),
      createdAt: serverTimestamp(),
    }
    // Comes before the honeypot, so that bots use up the limit as well.
    limitComments(request, guest.publication.notebookId, comment.nickname)
    // Honeypot: people don't see this field, but bots fill it in. They get a normal answer.
    if (textOf(input, '_hp')) return comment
    // The note is part of the condition. If the id already belongs to a comment on another note,
    // nothing is found and the answer is 404, not that comment.
    const findStored = db.prepare(`SELECT ${commentColumns} FROM publication_comments WHERE id = ? AND noteId = ?`)
    const storedComment = transaction(() => {
      // The client may have missed the first answer, so the comment may exist already.
      db.prepare(
        `INSERT INTO publication_comments (id, notebookId, noteId, nickname, content, createdAt)
         VALUES (@id, @notebookId, @noteId, @nickname, @content, @createdAt) ON CONFLICT (id) DO NOTHING`,
      ).run({ ...comment, notebookId: guest.publication.notebookId, noteId: note.id })
      // Returns the stored row instead of the sent values, so a repeated request gets the text and
      // time of the first one.
      return findStored.get(comment.id, note.id)
    })
    if (!storedComment) throw notFound()
    return storedComment as PublicationComment
  })

  app.post<TokenParams>('/shared/notebook-public/:token/join', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireUser(request)
    // Opening, checking the key and joining form one transaction, so the publication can't end
    // between the check and the new membership.
    transaction(() => {
      const guest = publications.open(request.params.token)
      publications.requireKey(guest, textOf(inputOf(request.body), 'accessToken') ?? '')
      members.join(user, guest.notebook, { source: 'publication', ...offerOf(guest.publication) })
    })
    members.notify([user.id])
    return { success: true }
  })
}

/** What users who join the notebook from its public page get. */
function offerOf(publication: StoredPublication) {
  // Used both for joining and for later changes of the settings, so members who joined early and
  // late get the same rights. The token serves as the invitation.
  const { token: invitation, allowDownload: mayDownload, allowReshare: mayReshare } = publication
  return { invitation, right: joinedRight(publication), mayDownload, mayReshare }
}

/**
 * Lists the tree depth-first, each folder before its subfolders. If R holds A and B, and A holds
 * C, the result is R at depth 0, A at 1, C at 2 and B at 1. Siblings keep the order of the input.
 */
function sortFolders(folders: readonly Folder[], rootId: string): PublicNotebookTree['notebooks'] {
  const subfolders = groupBy(folders, ({ parentId }) => parentId)
  const ordered: PublicNotebookTree['notebooks'] = []
  // Starts at the root alone. Folders that can't be reached from it are left out, and without a
  // root the result is empty.
  const stack = folders.filter(({ id }) => id === rootId).map((folder) => ({ folder, depth: 0 }))
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { folder, depth } = next
    const { id, name, icon } = folder
    ordered.push({ id, name, icon, depth })
    // The last folder pushed is taken first, so siblings are pushed in reverse. `reverse` works in
    // place, hence the copy of the group.
    for (const child of [...(subfolders.get(id) ?? [])].reverse()) stack.push({ folder: child, depth: depth + 1 })
  }
  return ordered
}

/** The changed fields. A new secret comes with its access mode, and is dropped if that mode needs none. */
function readChanges(sent: Input): Input {
  const changes = mergeChange(sent)
  const accessMode = sent.accessMode as PublicationMode | undefined
  // If only the secret differs, the mode would be missing from the changes. With `code` in both
  // the base and the form, a new secret yields the secret together with `code`, so the two are
  // saved and checked for conflicts as a pair.
  if (!sent.base || !changes.secret || !accessMode) return changes
  return needsSecret({ accessMode }) ? { ...changes, accessMode } : { ...changes, secret: undefined }
}

/** Reads the settings. Omitted ones keep their values. */
function settingsOf(input: Input, before: StoredPublication | undefined) {
  const accessMode = (textOf(input, 'accessMode') ?? before?.accessMode) as PublicationMode
  const permission = (textOf(input, 'permission') ?? before?.permission) as PublicationPermission
  // A first publication has no stored values to fall back on, so it fails here if the mode or the
  // permission is missing.
  if (!modes.includes(accessMode) || !permissions.includes(permission)) {
    throw invalid('There is no such permission.', '权限无效')
  }
  // A sent flag wins, then the stored one, then 0. Switches are thus off until someone turns them
  // on.
  const flag = (name: 'allowDownload' | 'allowComment' | 'allowEdit' | 'allowReshare') =>
    flagOf(input, name) ?? before?.[name] ?? 0
  // `undefined` means that no date was sent and the stored one stays, while `null` removes it.
  const expiresAt = expiryOf(input)
  // Editing is forced to 0 unless the permission is `write`. Going back to `write` later therefore
  // doesn't turn it on again by itself.
  return {
    accessMode,
    permission,
    expiresAt: expiresAt === undefined ? (before?.expiresAt ?? null) : expiresAt,
    allowDownload: flag('allowDownload'),
    allowComment: flag('allowComment'),
    allowEdit: permission === 'write' ? flag('allowEdit') : 0,
    allowReshare: flag('allowReshare'),
  } as const
}

function requireLimitedText(input: Input, name: 'nickname' | 'content', maxLength: number): string {
  // Trimmed before both checks, so a text of spaces counts as empty and spaces at the ends don't
  // use up the limit.
  const value = textOf(input, name)?.trim()
  if (!value) {
    throw name === 'nickname'
      ? invalid('Please enter a nickname first.', '请先填写昵称')
      : invalid('A comment needs some text.', '请输入评论内容')
  }
  if (value.length > maxLength) throw invalid(`At most ${maxLength} characters, please.`, `最多 ${maxLength} 个字符`)
  return value
}
