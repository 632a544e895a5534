/*
 * Registers the routes that list, create, change and delete links to notes, and exports two checks
 * for forms that edit a link. Rows from the share queries pass through `describe` on their way
 * out, and request bodies pass through `settingsOf` on their way in. That function returns just
 * the settings that were sent, so creating can fill in defaults and changing can leave the other
 * columns alone. Hashing a password is asynchronous, so both writing routes read and check once
 * before it and again inside the transaction. The management list is hidden, filtered, counted,
 * sorted and cut into pages in memory, in that order.
 */
import { randomUUID } from 'node:crypto'
import type { ListedShareStatus, ManagedNoteShare, SharePermission, ShareStats } from '@/api/routes/sharing'
import { isSupportedTime } from '@/lib/dateKeys'
import { mergeChange } from '@/lib/mergeChange'
import { forbidden, HttpError, invalid, notFound } from '../httpError'
import { findNotebook } from '../notes/folders'
import {
  canManageShare,
  findShares,
  type ListedShare,
  listSharedNoteIds,
  listShares,
  mayCreatorShare,
} from '../notes/listedShares'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { serverTimestamp } from '../notes/time'
import { noteKey } from '../notes/tree'
import { countOf, flagOf, type Input, idOf, inputOf, textOf } from '../requests/input'
import {
  counterResetChange,
  isPasswordRetry,
  passwordFingerprint,
  refuseAccessConflict,
} from '../rights/accessConflicts'
import { hashResourcePassword } from '../rights/passwords'
import { newSeal, newShareToken, type StoredShare, toNoteShare } from '../rights/shareLinks'
import type { IdParams, RouteFamily } from '../services'
import type { SignedInUser } from '../types'

/**
 * Query values arrive as text, so the switches are compared with '1' and not with a boolean.
 */
type ShareQuery = Partial<
  Record<'management' | 'q' | 'status' | 'permission' | 'hasPassword' | 'sort' | 'order' | 'page' | 'pageSize', string>
>

const permissions: readonly SharePermission[] = ['view', 'comment', 'edit', 'edit_auth']
export const minPasswordLength = 4
const maxPageSize = 100
/** Fields that control access. Those in one group conflict together. */
const accessFields = [['permission'], ['expiresAt'], ['maxViews'], ['password', 'passwordMark']]

/** A token grants access, so links created by others are only visible to managers of the note. */
export const sharingRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction } = services
  const library = createNodeLibrary(services)
  const { access } = library

  // A missing link and a link the user may not manage give the same answer, so an id can't be
  // probed for existence. The routes for a single link rely on this as their permission check.
  function getShare(user: SignedInUser, id: string): ListedShare {
    const [row] = findShares(library, 'note_shares.id = @id', { id })
    if (!row || !canManageShare(library, user, row)) throw notFound()
    return row
  }

  // Clears the folder name when the user may not read the folder. A link without a folder, or with
  // one that isn't found, passes unchanged.
  function hideClosedFolder(user: SignedInUser, row: ListedShare): ListedShare {
    const folder = findNotebook(db, row.notebookId ?? '')
    return !folder || access.may(user, 'read', folder) ? row : { ...row, notebookName: null }
  }

  // Turns a row into the answer sent to clients. The mark is a fingerprint of the password hash,
  // and the update route derives the same mark to detect a password that changed meanwhile.
  // `revokedCreator` is added just for links that would otherwise be active, so a disabled or
  // expired link keeps its own status.
  const describe = (row: ListedShare) => ({
    ...toNoteShare(row),
    passwordMark: passwordFingerprint(row.passwordHash),
    isBehindPassword: access.isBehindPassword(noteKey(row.noteId)),
    ...(row.effectiveStatus === 'active' && !mayCreatorShare(library, row) && { revokedCreator: row.creatorName }),
  })

  // Replaces the names that were cleared or are missing with empty text, which the search and the
  // sorting below depend on.
  const describeManagedShare = (row: ListedShare): ManagedShare => ({
    ...describe(row),
    noteTitle: row.noteTitle ?? '',
    workspaceName: row.workspaceName ?? '',
    notebookName: row.notebookName ?? '',
    noteMissing: row.noteOwner === null,
    noteIsTrashed: !!row.isTrashed,
  })

  app.get<{ Querystring: ShareQuery }>('/shares', (request) => {
    const user = auth.requireUser(request)
    const { query } = request
    // Without `management=1` the answer is a plain array. With it, the answer is an object with
    // one page and the statistics.
    if (query.management !== '1') return listShares(library, user).map(describe)
    const locked = access.lockedFoldersFor(request, user)
    const rows = listShares(library, user).map((row) =>
      locked.has(row.notebookId ?? '') ? hideNote(row) : hideClosedFolder(user, row),
    )
    // Filtering runs on rows that are already hidden, so a search can't reveal the title or token
    // of a note in a locked folder by matching it.
    return managementPage(
      rows.map(describeManagedShare).filter((share) => matches(share, query)),
      query,
    )
  })

  app.get('/shares/status/batch', (request) => listSharedNoteIds(library, auth.requireUser(request)))

  app.get<IdParams>('/shares/note/:id', (request) => {
    const user = auth.requireUser(request)
    const noteId = request.params.id
    // Links the user may not manage are dropped first. If some remain, they are returned without
    // looking at the note; an empty list is returned just to users who may reshare it.
    const shares = findShares(library, 'note_shares.noteId = @noteId', { noteId }).filter((row) =>
      canManageShare(library, user, row),
    )
    // Creators can still see their links to deleted notes.
    if (shares.length === 0 && !access.rightsOn(user, library.note(user, noteId, 'read'))?.mayReshare) throw forbidden()
    return shares.map(describe)
  })

  app.get<IdParams>('/shares/:id', (request) => describe(getShare(auth.requireUser(request), request.params.id)))

  app.post('/shares', async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const noteId = idOf(input, 'noteId') ?? ''
    // Requires the right to reshare, and answers as if the note were missing when it is in the
    // trash.
    function requireNote(): void {
      const note = library.note(user, noteId, 'read')
      if (!access.rightsOn(user, note)?.mayReshare) throw forbidden()
      if (note.isTrashed) throw notFound()
    }
    // Checked before the settings are read, so a refused request costs no password hashing.
    requireNote()
    const settings = await settingsOf(input, user.id)
    const now = serverTimestamp()
    const id = randomUUID()
    transaction(() => {
      // Other requests may have run while the password was hashed. Without this second check, a
      // link could be created for a note that was trashed or closed to the user in between.
      requireNote()
      // The defaults come before the sent settings, so these win. The id, owner, token and seal
      // come last and can't be replaced by them.
      db.prepare(
        `INSERT INTO note_shares
           (id, noteId, userId, shareToken, permission, passwordHash, seal, maxViews, expiresAt, createdAt, updatedAt)
         VALUES (@id, @noteId, @userId, @shareToken, @permission, @passwordHash, @seal, @maxViews, @expiresAt, @now, @now)`,
      ).run({
        permission: 'view',
        passwordHash: null,
        maxViews: null,
        expiresAt: null,
        ...settings,
        id,
        noteId,
        userId: user.id,
        shareToken: newShareToken(),
        seal: newSeal(),
        now,
      })
    })
    return describe(getShare(user, id))
  })

  app.put<IdParams>('/shares/:id', async (request) => {
    const user = auth.requireUser(request)
    const sent = inputOf(request.body)
    const input = mergeChange(sent)
    // Remembers the hash from before the asynchronous steps, to compare it with the stored one
    // inside the transaction.
    const { passwordHash: hash } = getShare(user, request.params.id)
    const settings: Partial<StoredShare> = await settingsOf(input, user.id)
    const password = textOf(input, 'password')?.trim()
    const isRetry = await isPasswordRetry({ password, base: sent.base, hash, userId: user.id })
    const isActive = flagOf(input, 'isActive')
    if (isActive !== undefined) settings.isActive = isActive
    if (input.resetViews === true) settings.viewCount = 0
    // A new token starts counting from zero, even if no counter reset was requested.
    if (input.rotateToken === true) Object.assign(settings, { shareToken: newShareToken(), viewCount: 0 })
    transaction(() => {
      // Reads the link again, since it may have been changed or deleted during the hashing. The
      // decisions below must use this row and not the earlier one.
      const before = getShare(user, request.params.id)
      // A repeated password that is already stored is no change. Dropping it from both objects
      // avoids a false conflict and a new seal. If the hash has changed since it was compared, the
      // retry result is outdated and the password counts as a change again.
      if (isRetry && before.passwordHash === hash) {
        delete input.password
        delete settings.passwordHash
      }
      // The conflict groups name `passwordMark`, which the stored row doesn't have, so it is
      // derived here.
      const current = { ...before, passwordMark: passwordFingerprint(before.passwordHash) }
      const changedFields = { ...input, ...counterResetChange(input.resetViews, 'maxViews') }
      // Must run before the update, as a refusal has to leave the link untouched.
      refuseAccessConflict(changedFields, { base: sent.base, current, fields: accessFields })
      // Access keys that have expired stay invalid when the link is enabled again.
      const revokesKeys =
        settings.passwordHash || settings.shareToken || isActive === 0 || before.effectiveStatus === 'expired'
      // A new password, a new token, disabling the link or any change to an expired link replaces
      // the seal. Changing just the permission of an active link keeps it, so its visitors stay
      // admitted.
      if (revokesKeys) settings.seal = newSeal()
      // Links of others are only visible to managers of the note, who may share it with every permission.
      const isRenewed = isActive === 1 || settings.shareToken !== undefined
      // Someone who enables a link again or renews its token takes it over if its creator may no
      // longer share the note. Otherwise the link would be reported as revoked right after being
      // renewed.
      if (isRenewed && !mayCreatorShare(library, before)) settings.userId = user.id
      const assignments = Object.keys(settings).map((name) => `${name} = @${name}`)
      db.prepare(`UPDATE note_shares SET ${[...assignments, 'updatedAt = @now'].join(', ')} WHERE id = @id`).run({
        ...settings,
        id: before.id,
        now: serverTimestamp(),
      })
      // Sessions opened through the old token end with it.
      if (settings.shareToken) db.prepare('DELETE FROM note_share_sessions WHERE shareId = ?').run(before.id)
    })
    return describe(getShare(user, request.params.id))
  })

  app.delete<IdParams>('/shares/:id', (request) => {
    const { id } = getShare(auth.requireUser(request), request.params.id)
    db.prepare('DELETE FROM note_shares WHERE id = ?').run(id)
    return { success: true }
  })
}

/** Hides the title, folder and token of a link to a note in a locked folder. */
const hideNote = (row: ListedShare): ListedShare => ({ ...row, shareToken: '', noteTitle: null, notebookName: null })

/**
 * The two times are needed for sorting the management list.
 */
type ManagedShare = ManagedNoteShare & Pick<StoredShare, 'createdAt' | 'updatedAt'>

/** The expiry date of a link: `null` for never, `undefined` when omitted. */
export function expiryOf(input: Input): string | null | undefined {
  const { expiresAt } = input
  if (expiresAt === undefined) return undefined
  // A cleared form field sends empty text, which removes the expiry just as `null` does.
  if (expiresAt === null || expiresAt === '') return null
  const time = Date.parse(textOf(input, 'expiresAt') ?? '')
  // Text that can't be parsed gives NaN, on which `toISOString` would throw a RangeError, so the
  // check comes first.
  if (!isSupportedTime(time)) throw invalid('The expiry is no valid time.', '有效期无效')
  // Stored in UTC, whatever offset was sent: 08:00 at +08:00 becomes 00:00 with a final Z. The
  // uniform format lets expiry times be compared as text.
  return new Date(time).toISOString()
}

/** An outdated form must neither reopen a link that was closed since, nor change a newer one. */
export function refuseOutdatedForm({ base, token }: Input, currentToken: string | undefined): void {
  // A form that doesn't say which state it started from can't be judged, so it passes.
  if (!base) return
  // Must come before the token check, or a form without a token would reopen a closed link.
  if (currentToken === undefined) {
    throw new HttpError(409, 'LINK_CLOSED', {
      en: 'This link was closed meanwhile, and stays closed.',
      zh: '此链接已被关闭，未重新开启',
    })
  }
  if (token === undefined || token === currentToken) return
  throw new HttpError(409, 'LINK_REPLACED', {
    en: 'Another link stands here by now. Please look at its settings, then save again.',
    zh: '此处的链接已被更换，请核对当前设置后再保存',
  })
}

/**
 * A missing key means "not sent", which differs from `null`.
 */
type ShareSettings = Partial<Pick<StoredShare, 'permission' | 'passwordHash' | 'maxViews' | 'expiresAt'>>

/** Reads the sent settings. `null` removes the expiry or the limit. */
async function settingsOf(input: Input, userId: string): Promise<ShareSettings> {
  const settings: ShareSettings = {}
  const permission = textOf(input, 'permission')
  if (permission !== undefined) {
    if (!permissions.includes(permission as SharePermission)) throw invalid('There is no such permission.', '权限无效')
    settings.permission = permission as SharePermission
  }
  const expiresAt = expiryOf(input)
  if (expiresAt !== undefined) settings.expiresAt = expiresAt
  const { maxViews } = input
  if (maxViews === null) settings.maxViews = null
  else if (maxViews !== undefined) {
    // Numbers sent as text, fractions, zero and negative values are all refused; 1 is the smallest
    // limit.
    if (!Number.isSafeInteger(maxViews) || (maxViews as number) < 1) {
      throw invalid(
        'The maximum number of access sessions must be a positive whole number.',
        '最大访问会话数必须是正整数',
      )
    }
    settings.maxViews = maxViews as number
  }
  const password = textOf(input, 'password')?.trim()
  // Blank text counts as no password sent and leaves a stored one in place. The length is measured
  // after trimming, so " abc " has three characters and is refused.
  if (password) {
    if (password.length < minPasswordLength || password.length > 1000) {
      throw invalid(
        `The password needs at least ${minPasswordLength} characters.`,
        `密码至少 ${minPasswordLength} 个字符`,
      )
    }
    settings.passwordHash = await hashResourcePassword(password, userId)
  }
  return settings
}

/**
 * Filters that are missing or empty let every link pass, and the others must all match. The search
 * looks in titles and tokens, so a pasted token finds its link. For `hasPassword`, '1' asks for
 * links with a password and other text for links without.
 */
function matches(share: ManagedShare, { q = '', status, permission, hasPassword }: ShareQuery): boolean {
  const searchText = q.trim().toLowerCase()
  return (
    (!searchText || [share.noteTitle, share.shareToken].some((text) => text.toLowerCase().includes(searchText))) &&
    (!status || statusOf(share) === status) &&
    (!permission || share.permission === permission) &&
    (!hasPassword || share.hasPassword === (hasPassword === '1'))
  )
}

const statusOf = ({ revokedCreator, effectiveStatus = 'active' }: ManagedShare): ListedShareStatus =>
  revokedCreator ? 'revoked' : effectiveStatus

function managementPage(rows: ManagedShare[], { sort = 'updatedAt', order, ...query }: ShareQuery) {
  // Unknown sort names fall back to `updatedAt`, so a query can't choose other fields.
  const field = (['createdAt', 'expiresAt', 'noteTitle'] as const).find((name) => name === sort) ?? 'updatedAt'
  const direction = order === 'asc' ? 1 : -1
  /** Links without an expiry date come last in both directions. */
  function compare(a: ManagedShare, b: ManagedShare): number {
    const [left, right] = [a[field], b[field]]
    // An empty value on the left gives 1 and on the right -1, before the direction applies. Hidden
    // titles are empty and also come last.
    if (!left || !right) return Number(!left) - Number(!right)
    return (
      direction * (field === 'noteTitle' ? left.localeCompare(right, 'zh-CN') : left < right ? -1 : +(left > right))
    )
  }
  const pageSize = countOf(query.pageSize, 20, maxPageSize)
  const page = countOf(query.page, 1)
  const stats: ShareStats = { total: rows.length, active: 0, disabled: 0, expired: 0, exhausted: 0 }
  // Counts the filtered links of all pages. `revoked` has no initial zero, so it is present only
  // when such a link exists.
  for (const row of rows) stats[statusOf(row)] = (stats[statusOf(row)] ?? 0) + 1
  // Page 2 with 20 links per page takes the positions 20 to 39. A page past the end is empty.
  const items = rows.sort(compare).slice((page - 1) * pageSize, page * pageSize)
  return { items, total: rows.length, page, pageSize, stats }
}
