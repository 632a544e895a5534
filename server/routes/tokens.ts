/*
 * Lets a signed-in user create, list, limit and revoke access tokens and see how often they were
 * called. Each route starts by demanding a session and binds its queries to that user's id. The
 * scopes of a token are JSON in its own row, while its folder limits are rows of a second table,
 * read by `resourcesOf` and replaced as a whole by `storeResources`, which admits only folders
 * from `listOptions` or from the previous entries. A change of limits is checked for conflicts,
 * merged and stored in one transaction, so it overwrites exactly the state it was compared with.
 */
import { randomUUID } from 'node:crypto'
import type {
  PersonalAccessToken,
  TokenNotebookOption,
  TokenNotebookResource,
  TokenUsageReport,
} from '@/api/routes/accounts'
import { mergeChange } from '@/lib/mergeChange'
import { invalid, notFound } from '../httpError'
import { listNotebooks } from '../notes/folders'
import { serverTimestamp } from '../notes/time'
import { countOf, flagOf, type Input, inputOf, listOf, requiredText, textOf, textsOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { refuseAccessConflict } from '../rights/accessConflicts'
import { createTokenText, hashToken } from '../rights/accessTokens'
import type { IdParams, RouteFamily } from '../services'
import type { Principal, Space, TokenScope } from '../types'

type StoredToken = Omit<PersonalAccessToken, 'scopes'> & { scopes: string }

const dayLength = 86_400_000
const maxLifetimeDays = 3650
/**
 * The usage query covers twice this range, up to 180 days, because it also needs the period
 * before.
 */
const maxReportDays = 90
/** Maximum number of folder names shown in a path. */
const maxPathNames = 12

/** Manages access tokens for other programs. Tokens can't use these routes themselves. */
export const tokenRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, access } = services
  const { accessTokens } = auth

  app.get('/tokens', (request) => {
    const user = auth.requireSession(request)
    // Pending usage is written first, so that the rows below can include the latest calls.
    accessTokens.flushUsageCounts()
    // The rows are spread into the answer, so the columns are listed one by one and the hash stays
    // out. `rowid` puts the newer token first when two have the same creation time.
    const rows = db
      .prepare(
        `SELECT id, name, scopes, resourceMode, createdAt, expiresAt, lastUsedAt, lastUsedIp, revokedAt
         FROM access_tokens WHERE userId = ? ORDER BY createdAt DESC, rowid DESC`,
      )
      .all(user.id) as StoredToken[]
    const tokens = rows.map((row): PersonalAccessToken => {
      return { ...row, scopes: parseStoredJson(row.scopes), notebookResources: resourcesOf(row.id) }
    })
    return { tokens, availableScopes: accessTokens.availableScopes() }
  })

  function resourcesOf(tokenId: string): TokenNotebookResource[] {
    const rows = db
      .prepare(
        `SELECT notebookId, notebookName, permission, includeDescendants FROM access_token_notebooks
         WHERE tokenId = ? ORDER BY notebookName, notebookId`,
      )
      .all(tokenId) as (Omit<TokenNotebookResource, 'includeDescendants'> & { includeDescendants: 0 | 1 })[]
    // The database keeps the flag as 0 or 1, but clients expect a boolean.
    return rows.map((row) => ({ ...row, includeDescendants: row.includeDescendants === 1 }))
  }

  app.get('/tokens/notebook-options', (request) => ({ notebooks: listOptions(auth.requireSession(request).id) }))

  /** The folders that a token without restrictions could open. Locked folders aren't included. */
  function listOptions(userId: string): TokenNotebookOption[] {
    // Poses as a token, so that the access functions judge as they would for one instead of for
    // the signed-in user. `notebooks: null` means no folder limit.
    const principal: Principal = { id: userId, token: { id: '', scopes: [], notebooks: null } }
    const workspaces = db
      .prepare(
        `SELECT workspaces.id AS workspaceId, name, '' AS userId FROM workspaces
         JOIN workspace_members ON workspaceId = workspaces.id WHERE workspace_members.userId = ? ORDER BY name`,
      )
      .all(userId) as (Space & { name?: string })[]
    // The personal space has no name, so its paths start with the top folder, as in "Top / Below".
    // Paths in a workspace start with the name of the workspace.
    const spaces = [{ userId, workspaceId: null }, ...workspaces, ...access.sharedSpaces(principal)]
    return spaces.flatMap((space: Space & { name?: string }) => {
      const notebooks = listNotebooks(services, principal, space)
      const byId = new Map(notebooks.map((notebook) => [notebook.id, notebook]))
      /** The path of a folder, starting with its space, because several spaces may have folders of the same name. */
      function pathOf(id: string | null | undefined, names: readonly string[] = []): string {
        const notebook = id ? byId.get(id) : undefined
        // Climbs from the folder to the top, putting each parent's name in front. It ends at a
        // parent that isn't in the list or after 12 names, so even a loop of parents would end.
        // With 13 nested folders, the 12 nearest names remain and "…" replaces the topmost one.
        if (notebook && names.length < maxPathNames) return pathOf(notebook.parentId, [notebook.name, ...names])
        return [space.name, notebook && '…', ...names].filter(Boolean).join(' / ')
      }
      const { where, values } = access.rowFilter(principal, space, 'write', { table: 'notebooks' })
      // One query finds the writable folders of the space, which spares a check for each folder.
      const writable = new Set(
        db
          .prepare(`SELECT id FROM notebooks WHERE ${where}`)
          .pluck()
          .all(...values),
      )
      // A single folder is asked on behalf of the whole space. Without rights on it, `canWrite` is
      // false for each folder here. If the space has no folders, nothing is listed anyway.
      const [first] = notebooks
      // Notes may be disabled in a workspace.
      const isOn = first && access.forFeature('notes').rightsOn(principal, { ...space, node: `notebook:${first.id}` })
      return notebooks
        .map(({ id }) => ({
          id,
          name: pathOf(id),
          canWrite: !!isOn && writable.has(id),
        }))
        .sort((a, b) => a.name.localeCompare(b.name))
    })
  }

  // The answer is the only place where the token text appears. Only its hash is stored, so a lost
  // token must be replaced by a new one.
  app.post('/tokens', (request) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    const name = requiredText(input, 'name', 64)
    const scopes = scopesOf(input)
    const days = lifetimeOf(input)
    // Both dates derive from this one moment, so a lifetime of 30 days is exactly 30 × 86,400,000
    // ms.
    const now = new Date()
    const id = randomUUID()
    const token = createTokenText()
    transaction(() => {
      // `modeOf` runs while the values are gathered, so an invalid mode throws before the row is
      // inserted.
      db.prepare(
        `INSERT INTO access_tokens (id, userId, name, hash, scopes, resourceMode, createdAt, expiresAt)
         VALUES (@id, @userId, @name, @hash, @scopes, @resourceMode, @createdAt, @expiresAt)`,
      ).run({
        id,
        userId: user.id,
        name,
        hash: hashToken(token),
        scopes: JSON.stringify(scopes),
        resourceMode: modeOf(input),
        createdAt: serverTimestamp(now),
        expiresAt: days === null ? null : serverTimestamp(new Date(now.getTime() + days * dayLength)),
      })
      if (input.notebookResources !== undefined) storeResources(id, user.id, listOf(input, 'notebookResources'))
    })
    return { name, token }
  })

  function scopesOf(input: Input): TokenScope[] {
    const requested: readonly string[] = textsOf(input, 'scopes') ?? []
    // Filtering the available scopes also drops duplicates, hence the comparison with a set.
    // Asking twice for 'notes:read' gives 1 and 1 and passes; 'notes:read' with 'all' gives 1 and
    // 2 and is refused, as 'all' isn't available.
    const scopes = accessTokens.availableScopes().filter((scope) => requested.includes(scope))
    if (scopes.length === 0 || scopes.length < new Set(requested).size) {
      throw invalid('Please choose what the token may do.', '请至少选择一个有效的权限范围')
    }
    return scopes
  }

  /** Returns the resulting folders, because other devices may have removed some since the form was opened. */
  app.patch<IdParams>('/tokens/:id/resources', (request) => {
    const user = auth.requireSession(request)
    const { id } = request.params
    transaction(() => {
      const resourceMode = db
        .prepare('SELECT resourceMode FROM access_tokens WHERE id = ? AND userId = ? AND revokedAt IS NULL')
        .pluck()
        .get(id, user.id) as PersonalAccessToken['resourceMode'] | undefined
      // A token that is missing, revoked or owned by somebody else gets the same answer.
      if (!resourceMode) throw notFound()
      const notebookResources = resourcesOf(id)
      const sent = inputOf(request.body)
      // Must see the request as sent, with its `base`, before the merge. Afterwards, the fields
      // within each entry are merged first and the list as a whole second.
      refuseResourceConflict(sent, { resourceMode, notebookResources })
      const input = mergeChange(mergeResourceChanges(sent, notebookResources), { notebookResources })
      // A field that is absent after merging leaves the stored value alone.
      if (input.resourceMode !== undefined) {
        db.prepare('UPDATE access_tokens SET resourceMode = ? WHERE id = ?').run(modeOf(input), id)
      }
      if (input.notebookResources !== undefined) storeResources(id, user.id, listOf(input, 'notebookResources'))
    })
    return { success: true, notebookResources: resourcesOf(id) }
  })

  /**
   * Concurrent changes of the folder list are merged by folder. They conflict if one switches between "all folders" and
   * the list, or if newly included subfolders contain a folder that was removed from the list in the meantime.
   */
  function refuseResourceConflict(
    sent: Input,
    current: Pick<PersonalAccessToken, 'resourceMode' | 'notebookResources'>,
  ): void {
    // Without a `base`, there is no telling what the client started from, so its values apply as
    // they are.
    if (sent.base === undefined) return
    const base = inputOf(sent.base)
    const change = mergeChange(sent)
    // True if this client switches the mode or somebody else has done so. That alone refuses
    // nothing; it only leads to the comparison below, which treats mode and list as one group.
    const hasOtherMode = change.resourceMode !== undefined || base.resourceMode !== current.resourceMode
    if (!hasOtherMode && !regrantsRemoved(change, base, current.notebookResources)) return
    const fields = [['resourceMode', 'notebookResources']]
    refuseAccessConflict(comparable(change), { base: comparable(base), current: comparable(current), fields })
  }

  // Example: the base lists "Below", a child of "Top". Another device removes "Below" while this
  // client adds "Top" with subfolders. Storing that would give the token "Below" again, so the
  // result is true.
  function regrantsRemoved(change: Input, base: Input, current: readonly TokenNotebookResource[] = []): boolean {
    if (change.notebookResources === undefined || base.notebookResources === undefined) return false
    const baseEntries = listOf(base, 'notebookResources')
    const removed = baseEntries.filter((entry) => !current.some(({ notebookId }) => notebookId === entry.notebookId))
    // Folders that included their subfolders from the start don't count as newly included.
    const hadSubfolders = new Set(baseEntries.flatMap((entry) => (entry.includeDescendants ? entry.notebookId : [])))
    const newlyRecursive = listOf(change, 'notebookResources').flatMap(({ includeDescendants, notebookId }) =>
      includeDescendants && !hadSubfolders.has(notebookId) ? `notebook:${notebookId}` : [],
    )
    return removed.some(({ notebookId }) => {
      // The first key of the path is the folder itself. Only the folders above it matter here.
      const [, ...ancestors] = access.pathOf(`notebook:${notebookId}`)
      return ancestors.some((node) => newlyRecursive.includes(node))
    })
  }

  /** Stores the folder list. Folders that aren't available now, such as locked ones, keep their entries. */
  function storeResources(tokenId: string, userId: string, entries: readonly Input[]): void {
    // Has to be read before the rows are deleted below. A folder that can't be opened now keeps
    // its old limit: an entry for reading can't become one for writing while the folder is locked.
    const existing = resourcesOf(tokenId).map(({ notebookId, notebookName, permission }) => {
      return { id: notebookId, name: notebookName, canWrite: permission === 'write' }
    })
    // Later entries win in a map, so folders that are available now replace their stored copies
    // and bring their current name and rights.
    const options = new Map([...existing, ...listOptions(userId)].map((option) => [option.id, option]))
    db.prepare('DELETE FROM access_token_notebooks WHERE tokenId = ?').run(tokenId)
    // The values go by position and must follow the column order of the table.
    const insert = db.prepare('INSERT OR REPLACE INTO access_token_notebooks VALUES (?, ?, ?, ?, ?)')
    for (const entry of entries) {
      const option = options.get(textOf(entry, 'notebookId') ?? '')
      // Unknown folders, such as those of other users, are skipped instead of failing the whole
      // request.
      if (!option) continue
      // A wish to write is lowered to reading where the user can't write. The name stored below
      // also comes from the option, not from the request.
      const permission = entry.permission === 'write' && option.canWrite ? 'write' : 'read'
      insert.run(tokenId, option.id, option.name, permission, flagOf(entry, 'includeDescendants') ?? 0)
    }
  }

  app.delete<IdParams>('/tokens/:id', (request) => {
    const user = auth.requireSession(request)
    // The row stays, so the token remains in the list and in the usage report. Revoking it again
    // changes nothing and gives 404, which preserves the first date.
    const { changes } = db
      .prepare('UPDATE access_tokens SET revokedAt = ? WHERE id = ? AND userId = ? AND revokedAt IS NULL')
      .run(serverTimestamp(), request.params.id, user.id)
    if (changes === 0) throw notFound()
    return { success: true }
  })

  app.get<{ Querystring: { days?: string } }>('/tokens/usage', (request): TokenUsageReport => {
    const user = auth.requireSession(request)
    accessTokens.flushUsageCounts()
    const days = countOf(request.query.days, 7, maxReportDays)
    const now = Date.now()
    // Relies on timestamps that begin with a ten-character date, so that days can be compared as
    // text. `now` is fixed above, so a report made around midnight doesn't shift between its
    // parts.
    const dayKey = (ago: number) => serverTimestamp(new Date(now - ago * dayLength)).slice(0, 10)
    // Loads two periods at once. For 7 days, it starts at `dayKey(13)`, which makes 14 days
    // including today; the recent half starts at `dayKey(6)`.
    const calls = db
      .prepare(
        `SELECT tokenId, name, day, count FROM access_token_calls JOIN access_tokens ON id = tokenId
         WHERE userId = ? AND day >= ?`,
      )
      .all(user.id, dayKey(2 * days - 1)) as { tokenId: string; name: string; day: string; count: number }[]
    const sum = (some: readonly { count: number }[]) => some.reduce((total, { count }) => total + count, 0)
    const first = dayKey(days - 1)
    // What remains of `calls` is the period before, counted as `prevTotal`.
    const recent = calls.filter(({ day }) => day >= first)
    const byToken = new Map<string, TokenUsageReport['byToken'][number]>()
    for (const { tokenId, name, count } of recent) {
      // Sums the days of each token by id, because two tokens may have the same name.
      byToken.set(tokenId, { tokenId, name, count: count + (byToken.get(tokenId)?.count ?? 0) })
    }
    return {
      total: sum(recent),
      prevTotal: sum(calls) - sum(recent),
      days,
      series: Array.from({ length: days }, (_, index) => {
        // Runs from the oldest day to today: for 7 days, index 0 is 6 days ago and index 6 is
        // today. Days without calls appear with 0, so the series has no gaps.
        const day = dayKey(days - 1 - index)
        return { day, count: sum(recent.filter((call) => call.day === day)) }
      }),
      byToken: [...byToken.values()].sort((a, b) => b.count - a.count),
    }
  })
}

/** Normalizes the limits for a comparison, ignoring the order and the names of folders. */
function comparable({ notebookResources, ...limits }: Input): Input {
  // A list that wasn't sent stays absent, because an empty one would mean that all folders were
  // removed.
  if (notebookResources === undefined) return limits
  const entries = listOf({ notebookResources }, 'notebookResources')
  // A missing `includeDescendants` equals `false` here, so the two don't count as a difference.
  const texts = entries.map((entry) => `${entry.notebookId} ${entry.permission} ${!!entry.includeDescendants}`)
  return { ...limits, notebookResources: texts.sort() }
}

/** Merges the changes of each folder entry by field: adding subfolders doesn't restore a removed right to write. */
function mergeResourceChanges(sent: Input, stored: readonly TokenNotebookResource[]): Input {
  const base = sent.base === undefined ? {} : inputOf(sent.base)
  if (base.notebookResources === undefined || sent.notebookResources === undefined) return sent
  const baseEntries = new Map(listOf(base, 'notebookResources').map((entry) => [entry.notebookId, entry]))
  const storedEntries = new Map<unknown, TokenNotebookResource>(stored.map((entry) => [entry.notebookId, entry]))
  const notebookResources = listOf(sent, 'notebookResources').map((entry) => {
    const [baseEntry, current] = [baseEntries.get(entry.notebookId), storedEntries.get(entry.notebookId)]
    // The folder is new or was removed meanwhile. The later merge of the whole list deals with
    // that.
    if (!current) return entry
    // Example: base and request say 'write', the request adds subfolders, and the stored entry was
    // lowered to 'read'. Only the subfolders count as a change, so the result is 'read' with
    // subfolders.
    if (baseEntry) return { ...current, ...mergeChange({ ...entry, base: baseEntry }) }
    // Both have added the folder.
    const base = { permission: null, includeDescendants: null }
    // The base of nulls makes both sides count as changed. If no conflict is thrown, the entry
    // stays as sent.
    refuseAccessConflict(entry, { base, current, fields: [['permission', 'includeDescendants']] })
    return entry
  })
  return { ...sent, notebookResources }
}

function modeOf(input: Input): PersonalAccessToken['resourceMode'] {
  const mode = textOf(input, 'resourceMode')
  if (mode === 'restricted' || mode === 'unrestricted') return mode
  throw invalid('Please choose what the token may reach.', '请选择令牌的资源范围')
}

function lifetimeOf({ expiresInDays: days }: Input): number | null {
  // A token without an end must be requested with an explicit `null`. A missing field is refused
  // like 0, 1.5, '30' or 3651.
  if (days === null) return null
  if (typeof days === 'number' && Number.isInteger(days) && days > 0 && days <= maxLifetimeDays) return days
  throw invalid('Please choose how long the token is good for.', '请选择令牌的有效期')
}
