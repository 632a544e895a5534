import { createHash, randomBytes } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import { parseStoredJson } from '../requests/json'
import { type Database, type TokenLimits, type TokenScope, tokenScopes } from '../types'

const prefix = 'sorna_'
const storeDelay = 5000

export const createTokenText = () => prefix + randomBytes(32).toString('base64url')

export const isAccessToken = (text: string) => text.startsWith(prefix)

export const hashToken = (text: string) => createHash('sha256').update(text).digest('base64url')

interface StoredToken {
  id: string
  userId: string
  scopes: string
  resourceMode: 'restricted' | 'unrestricted'
}

type FoundToken = TokenLimits & { userId: string }

interface StoredResource {
  notebookId: string
  permission: 'read' | 'write'
  includeDescendants: 0 | 1
}

export function createAccessTokens(db: Database) {
  function select(column: 'hash' | 'id') {
    return db.prepare(
      `SELECT id, userId, scopes, resourceMode FROM access_tokens
       WHERE ${column} = ? AND revokedAt IS NULL AND (expiresAt IS NULL OR expiresAt > ?)`,
    )
  }

  const findByHash = select('hash')
  const findToken = select('id')
  const findNotebooks = db.prepare(
    'SELECT notebookId, permission, includeDescendants FROM access_token_notebooks WHERE tokenId = ?',
  )
  const acceptedScopes = new Set<TokenScope>()
  const calls = new Map<string, { tokenId: string; day: string; count: number; at: string; ip: string }>()
  let timer: NodeJS.Timeout | undefined

  const find = (text: string) => toToken(findByHash.get(hashToken(text), serverTimestamp()) as StoredToken | undefined)

  /** For signed URLs, which are valid as long as their token. */
  const findById = (id: string) => toToken(findToken.get(id, serverTimestamp()) as StoredToken | undefined)

  function toToken(row: StoredToken | undefined): FoundToken | undefined {
    if (!row) return undefined
    const { id, userId, resourceMode } = row
    const notebooks = new Map(
      (findNotebooks.all(id) as StoredResource[]).map(({ notebookId, permission, includeDescendants }) => [
        notebookId,
        { permission, includeDescendants: !!includeDescendants },
      ]),
    )
    return {
      id,
      userId,
      scopes: parseStoredJson(row.scopes),
      notebooks: resourceMode === 'restricted' ? notebooks : null,
    }
  }

  /** Called for the scope of each route. Users can only choose scopes that some route accepts. */
  function addAvailableScope(scope: TokenScope): void {
    acceptedScopes.add(scope)
  }

  /** Counts in memory and stores the counts after a delay, so that not every request writes to the database. */
  function count(tokenId: string, ip: string): void {
    const at = serverTimestamp()
    const day = at.slice(0, 10)
    const key = `${tokenId} ${day}`
    calls.set(key, { tokenId, day, count: (calls.get(key)?.count ?? 0) + 1, at, ip })
    timer ??= setTimeout(flushUsageCounts, storeDelay).unref()
  }

  /** Call before reading the counts, and when the server stops. */
  function flushUsageCounts(): void {
    clearTimeout(timer)
    timer = undefined
    const counted = [...calls.values()]
    calls.clear()
    const store = db.transaction(() => {
      for (const call of counted) {
        // The token may have been deleted in the meantime.
        const updated = db
          .prepare('UPDATE access_tokens SET lastUsedAt = @at, lastUsedIp = @ip WHERE id = @tokenId')
          .run({ tokenId: call.tokenId, at: call.at, ip: call.ip })
        if (updated.changes === 0) continue
        db.prepare(
          `INSERT INTO access_token_calls (tokenId, day, count) VALUES (?, ?, ?)
           ON CONFLICT DO UPDATE SET count = count + excluded.count`,
        ).run(call.tokenId, call.day, call.count)
      }
    })
    try {
      store()
    } catch (error) {
      // Called by a timer, where an uncaught error would end the process.
      console.error('Counting the calls of access tokens:', error)
    }
  }

  return {
    find,
    findById,
    count,
    flushUsageCounts,
    addAvailableScope,
    availableScopes: () => tokenScopes.filter((scope) => acceptedScopes.has(scope)),
  }
}
