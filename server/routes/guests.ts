/*
 * Serves a shared note to visitors who hold the link's token, from its title and password check to
 * reading, saving, commenting and signed file addresses. Apart from the first two routes, handlers
 * begin with shareLinks.unlock, whose guest carries the principal, share and note that the later
 * steps use. Loading the content or the file addresses counts a view, while polling, saving and
 * commenting require that one was counted. Saves and new comments run these checks and the write
 * in one transaction, and a save is published only after that transaction has returned.
 */
import type { NoteComment, SharedNoteContent, SharedNoteInfo, SharedNoteSaveResult } from '@/api/routes/sharing'
import { createAttachments } from '../files/attachments'
import { HttpError, invalid } from '../httpError'
import { addComment, commentOf, listComments } from '../notes/comments'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { findNote, type StoredNote, saveText } from '../notes/notes'
import { anyLength, inputOf, numberOf, textOf, untrimmedText } from '../requests/input'
import { createCommentLimit } from '../rights/commentLimit'
import { createLinkPasswordCheck } from '../rights/linkPasswordCheck'
import { createShareLinks, type ShareGuest } from '../rights/shareLinks'
import { forVisitors, type RouteFamily } from '../services'

interface TokenParams {
  Params: { token: string }
}

const maxNameLength = 32
/** Maximum number of bytes that one save may add to a note. */
const maxAddedBytes = 2 * 2 ** 20

/** Shared notes for people without an account. Errors are never 401, which would sign out a signed-in user. */
export const guestRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const shareLinks = createShareLinks(services)
  const attachments = createAttachments(services)
  // The password check and the comment limit are built once at registration, so requests for
  // different links share them. Built inside a handler, they would start afresh with each request.
  const isPasswordCorrect = createLinkPasswordCheck()
  const limitComments = createCommentLimit()
  // The cast drops the undefined case, so call this only right after unlock has resolved the
  // guest.
  const findFullNote = ({ note }: ShareGuest) => findNote(db, note.id) as StoredNote

  // Uses || so that a blank display name also falls back to the username. An account that no
  // longer exists gives an empty name instead of an error.
  function displayNameOf(userId: string): string {
    const user = auth.userRow(userId)
    return user?.displayName || user?.username || ''
  }

  app.get<TokenParams>('/shared/:token', forVisitors, (request): SharedNoteInfo => {
    const guest = shareLinks.open(request.params.token)
    // Must come before the answer is built, so that a refused link reveals neither the title nor
    // the owner. This route itself counts no view.
    shareLinks.refuseExhausted(request, guest)
    return {
      needPassword: guest.share.passwordHash !== null,
      permission: shareLinks.permissionOf(guest),
      ownerName: displayNameOf(guest.share.userId),
      noteTitle: guest.note.title,
    }
  })

  app.post<TokenParams>('/shared/:token/verify', forVisitors, async (request) => {
    const { share } = shareLinks.open(request.params.token)
    const password = untrimmedText(inputOf(request.body), 'password').trim()
    // The hash is tested first, so a link without a password gets its key whatever password was
    // sent.
    if (share.passwordHash && !(await isPasswordCorrect(request, share.id, password, share.passwordHash))) {
      throw new HttpError(403, 'WRONG_PASSWORD', { en: 'The password is wrong.', zh: '密码错误' })
    }
    return { accessToken: shareLinks.createKey(share) }
  })

  app.get<TokenParams>('/shared/:token/content', forVisitors, (request): SharedNoteContent => {
    const guest = shareLinks.unlock(request, request.params.token)
    // Runs after unlock, so a request that unlock refuses is not counted.
    shareLinks.countView(request, guest)
    // Fields are picked by name, so a column added to the stored note doesn't reach visitors by
    // itself.
    const {
      id: noteId,
      title,
      content,
      contentText,
      contentFormat,
      version,
      updatedAt,
      isLocked,
      userId,
    } = findFullNote(guest)
    const text = { title, content, contentText, contentFormat, version, updatedAt }
    return { noteId, ...text, permission: shareLinks.permissionOf(guest), isLocked, ownerId: userId }
  })

  app.get<TokenParams>('/shared/:token/poll', forVisitors, (request) => {
    const guest = shareLinks.unlock(request, request.params.token)
    // Polling repeats, so it only requires an earlier view. Counting here would use up a link with
    // limited views while one visitor reads.
    shareLinks.requireCountedView(request, guest)
    const { version, isLocked } = guest.note
    return { version, permission: shareLinks.permissionOf(guest), isLocked }
  })

  /** Saves like for signed-in users, but the format of the note can't be changed. */
  app.put<TokenParams>('/shared/:token/content', forVisitors, (request): SharedNoteSaveResult => {
    const input = inputOf(request.body)
    const user = auth.findGuestUser(request)
    // The lock, the right to write and the version are checked in the same transaction as the
    // save, so they can't change in between.
    const { note, author, isSaved } = transaction(() => {
      const guest = shareLinks.unlock(request, request.params.token)
      shareLinks.requireCountedView(request, guest)
      const { principal, share } = guest
      const note = findFullNote(guest)
      library.access.require(principal, 'write', note)
      if (share.permission === 'edit_auth' && !user) {
        throw new HttpError(409, 'LOGIN_REQUIRED', {
          en: 'Please sign in to edit this note.',
          zh: '此分享需登录后才能编辑',
        })
      }
      // The account name is used only with edit_auth. With another permission even a signed-in
      // user has to send a nickname, or guestNameOf throws.
      const guestName =
        user && share.permission === 'edit_auth' ? displayNameOf(user.id) : guestNameOf(textOf(input, 'guestName'))
      if (note.isLocked) {
        throw new HttpError(409, 'NOTE_LOCKED', {
          en: 'The owner has locked this note.',
          zh: '笔记已被所有者锁定，无法继续编辑',
        })
      }
      const [title, content, contentText] = [
        textOf(input, 'title', anyLength),
        textOf(input, 'content', anyLength),
        textOf(input, 'contentText', anyLength),
      ]
      const format = textOf(input, 'contentFormat')
      // Limits growth in UTF-8 bytes, not total size: content of 5 MiB may become exactly 7 MiB,
      // but not one byte more. A field that wasn't sent counts as empty, so it never exceeds the
      // limit. Content and contentText are measured separately.
      const isTooMuchAdded = (before: string, after = '') =>
        Buffer.byteLength(after) - Buffer.byteLength(before) > maxAddedBytes
      if (isTooMuchAdded(note.content, content) || isTooMuchAdded(note.contentText, contentText)) {
        const message = { en: 'A guest can add at most 2 MB at a time.', zh: '访客每次最多新增 2 MB 内容' }
        throw new HttpError(413, 'TOO_LARGE', message)
      }
      // A missing format is accepted. A different one is handled as a version conflict, and
      // saveText is never called.
      const isOtherFormat = format !== undefined && format !== note.contentFormat
      const outcome = isOtherFormat
        ? 'stale'
        : saveText(
            library,
            principal,
            note,
            { title, content, contentText },
            numberOf(input, 'version'),
            'guest_edit',
            guestName,
          )
      if (outcome === 'stale') {
        const message = { en: 'Someone else changed this note.', zh: '内容已被其他人更新' }
        throw new HttpError(409, 'VERSION_CONFLICT', message, { currentVersion: note.version })
      }
      return { note, author: principal, isSaved: outcome === 'saved' }
    })
    // Runs outside the transaction, so a save that throws announces nothing. An outcome other than
    // 'saved' is answered normally but not published.
    if (isSaved) {
      realtime.publishNoteUpdated(note, author)
      library.publishListItem(author, note)
    }
    const { version, updatedAt, contentFormat } = note
    return { version, updatedAt, contentFormat }
  })

  app.get<TokenParams>('/shared/:token/comments', forVisitors, (request) => {
    const guest = shareLinks.unlock(request, request.params.token)
    shareLinks.requireCountedView(request, guest)
    // Reading comments needs the same right as writing them, so a link that doesn't grant it hides
    // the existing ones too.
    library.access.require(guest.principal, 'comment', guest.note)
    return listComments(db, guest.note.id).map(redactForGuests)
  })

  app.post<TokenParams>('/shared/:token/comments', forVisitors, (request) => {
    const input = inputOf(request.body)
    const { id, content, parentId } = commentOf(input)
    const comment = transaction(() => {
      const guest = shareLinks.unlock(request, request.params.token)
      shareLinks.requireCountedView(request, guest)
      library.access.require(guest.principal, 'comment', guest.note)
      const author = { guestName: guestNameOf(textOf(input, 'guestName')), shareId: guest.share.id }
      // Comes after the nickname check, so a request without a valid name doesn't reach the limit,
      // and before addComment, so a refusal stores nothing.
      limitComments(request, author.shareId, author.guestName)
      return addComment(db, findFullNote(guest), author, { id, content, parentId })
    })
    return redactForGuests(comment)
  })

  /** Signed addresses for the files that the note shows. They expire with the link, or after one to two days. */
  app.get<{ Querystring: { token?: string } }>('/attachments/share-access', forVisitors, (request) => {
    const guest = shareLinks.unlock(request, request.query.token ?? '')
    // Counts a view instead of requiring one, so this request doesn't depend on the content having
    // been loaded first.
    shareLinks.countView(request, guest)
    return { urls: attachments.signedUrls(shareLinks.filesOf(guest.note.id), shareLinks.scopeOf(guest.share)) }
  })
}

/**
 * A missing name and one of spaces only get the same 409 code, which lets the page ask for a
 * nickname. The length is checked after trimming, in UTF-16 units, so many emoji take two of the
 * 32.
 */
function guestNameOf(sentName: string | undefined): string {
  const name = sentName?.trim()
  if (!name) {
    throw new HttpError(409, 'GUEST_NAME_REQUIRED', { en: 'Please enter a nickname first.', zh: '请先填写访客昵称' })
  }
  if (name.length > maxNameLength) {
    throw invalid(`A nickname has at most ${maxNameLength} characters.`, `昵称过长，最多 ${maxNameLength} 个字符`)
  }
  return name
}

/** Removes account ids and quoted text, which may have been deleted from the note since. */
function redactForGuests(comment: NoteComment): NoteComment {
  // The display name replaces the username in both fields, so a login name is shown only for an
  // account without a display name.
  const username = comment.displayName || comment.username
  return { ...comment, userId: null, username, displayName: username, anchorData: null, anchorNow: null }
}
