import type { NoteComment, SharedNoteContent, SharedNoteInfo, SharedNoteSaveResult } from '@/api/routes/sharing'
import { createAttachments } from '../files/attachments'
import { HttpError, invalid } from '../httpError'
import { addComment, commentOf, listComments } from '../notes/comments'
import { createLibrary } from '../notes/library'
import { findNote, type StoredNote, saveText } from '../notes/notes'
import { anyLength, inputOf, numberOf, textOf, typedText } from '../requests/input'
import { createCommentPace } from '../rights/commentPace'
import { createLinkGuesses } from '../rights/linkGuesses'
import { createShareLinks, type ShareGuest } from '../rights/shareLinks'
import { forVisitors, type RouteFamily } from '../services'

interface OneToken {
  Params: { token: string }
}

const maxNameLength = 32
/** Maximum number of bytes that one save may add to a note. */
const maxAdded = 2 * 2 ** 20

/** Shared notes for people without an account. Errors are never 401, which would sign out a signed-in user. */
export const guestRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime } = services
  const library = createLibrary(services)
  const links = createShareLinks(services)
  const attachments = createAttachments(services)
  const isRight = createLinkGuesses()
  const keepPace = createCommentPace()
  const wholeNote = ({ note }: ShareGuest) => findNote(db, note.id) as StoredNote

  function nameOf(userId: string): string {
    const user = auth.userRow(userId)
    return user?.displayName || user?.username || ''
  }

  app.get<OneToken>('/shared/:token', forVisitors, (request): SharedNoteInfo => {
    const guest = links.open(request.params.token)
    links.refuseExhausted(request, guest)
    return {
      needPassword: guest.share.passwordHash !== null,
      permission: links.permissionOf(guest),
      ownerName: nameOf(guest.share.userId),
      noteTitle: guest.note.title,
    }
  })

  app.post<OneToken>('/shared/:token/verify', forVisitors, async (request) => {
    const { share } = links.open(request.params.token)
    const password = typedText(inputOf(request.body), 'password').trim()
    if (share.passwordHash && !(await isRight(request, share.id, password, share.passwordHash))) {
      throw new HttpError(403, 'WRONG_PASSWORD', { en: 'The password is wrong.', zh: '密码错误' })
    }
    return { accessToken: links.createKey(share) }
  })

  app.get<OneToken>('/shared/:token/content', forVisitors, (request): SharedNoteContent => {
    const guest = links.unlock(request, request.params.token)
    links.enter(request, guest)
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
    } = wholeNote(guest)
    const text = { title, content, contentText, contentFormat, version, updatedAt }
    return { noteId, ...text, permission: links.permissionOf(guest), isLocked, ownerId: userId }
  })

  app.get<OneToken>('/shared/:token/poll', forVisitors, (request) => {
    const guest = links.unlock(request, request.params.token)
    links.requireEntered(request, guest)
    const { version, isLocked } = guest.note
    return { version, permission: links.permissionOf(guest), isLocked }
  })

  /** Saves like for signed-in users, but the format of the note can't be changed. */
  app.put<OneToken>('/shared/:token/content', forVisitors, (request): SharedNoteSaveResult => {
    const input = inputOf(request.body)
    const user = auth.findGuestUser(request)
    const { note, asker, isSaved } = transaction(() => {
      const guest = links.unlock(request, request.params.token)
      links.requireEntered(request, guest)
      const { asker, share } = guest
      const note = wholeNote(guest)
      library.access.require(asker, 'write', note)
      if (share.permission === 'edit_auth' && !user) {
        throw new HttpError(409, 'LOGIN_REQUIRED', {
          en: 'Please sign in to edit this note.',
          zh: '此分享需登录后才能编辑',
        })
      }
      const guestName =
        user && share.permission === 'edit_auth' ? nameOf(user.id) : guestNameOf(textOf(input, 'guestName'))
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
      const grows = (before: string, after = '') => Buffer.byteLength(after) - Buffer.byteLength(before) > maxAdded
      if (grows(note.content, content) || grows(note.contentText, contentText)) {
        const message = { en: 'A guest can add at most 2 MB at a time.', zh: '访客每次最多新增 2 MB 内容' }
        throw new HttpError(413, 'TOO_LARGE', message)
      }
      const isOtherFormat = format !== undefined && format !== note.contentFormat
      const save = isOtherFormat
        ? 'stale'
        : saveText(
            library,
            asker,
            note,
            { title, content, contentText },
            numberOf(input, 'version'),
            'guest_edit',
            guestName,
          )
      if (save === 'stale') {
        const message = { en: 'Someone else changed this note.', zh: '内容已被其他人更新' }
        throw new HttpError(409, 'VERSION_CONFLICT', message, { currentVersion: note.version })
      }
      return { note, asker, isSaved: save === 'saved' }
    })
    if (isSaved) {
      realtime.publishNoteUpdated(note, asker)
      library.tellListed(asker, note)
    }
    const { version, updatedAt, contentFormat } = note
    return { version, updatedAt, contentFormat }
  })

  app.get<OneToken>('/shared/:token/comments', forVisitors, (request) => {
    const guest = links.unlock(request, request.params.token)
    links.requireEntered(request, guest)
    library.access.require(guest.asker, 'comment', guest.note)
    return listComments(db, guest.note.id).map(forGuests)
  })

  app.post<OneToken>('/shared/:token/comments', forVisitors, (request) => {
    const input = inputOf(request.body)
    const { id, content, parentId } = commentOf(input)
    const comment = transaction(() => {
      const guest = links.unlock(request, request.params.token)
      links.requireEntered(request, guest)
      library.access.require(guest.asker, 'comment', guest.note)
      const author = { guestName: guestNameOf(textOf(input, 'guestName')), shareId: guest.share.id }
      keepPace(request, author.shareId, author.guestName)
      return addComment(db, wholeNote(guest), author, { id, content, parentId })
    })
    return forGuests(comment)
  })

  /** Signed addresses for the files that the note shows. They expire together with the link. */
  app.get<{ Querystring: { token?: string } }>('/attachments/share-access', forVisitors, (request) => {
    const guest = links.unlock(request, request.query.token ?? '')
    links.enter(request, guest)
    return { urls: attachments.signedAddresses(links.filesOf(guest.note.id), links.scopeOf(guest.share)) }
  })
}

function guestNameOf(given: string | undefined): string {
  const name = given?.trim()
  if (!name) {
    throw new HttpError(409, 'GUEST_NAME_REQUIRED', { en: 'Please enter a nickname first.', zh: '请先填写访客昵称' })
  }
  if (name.length > maxNameLength) {
    throw invalid(`A nickname has at most ${maxNameLength} characters.`, `昵称过长，最多 ${maxNameLength} 个字符`)
  }
  return name
}

/** Removes account ids and quoted text, which may have been deleted from the note since. */
function forGuests(comment: NoteComment): NoteComment {
  const username = comment.displayName || comment.username
  return { ...comment, userId: null, username, displayName: username, anchorData: null, anchorNow: null }
}
