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
  const offered = new Set<TokenScope>()
  const calls = new Map<string, { tokenId: string; day: string; count: number; at: string; ip: string }>()
  let timer: NodeJS.Timeout | undefined

  function find(text: string): FoundToken | undefined {
    return read(findByHash.get(hashToken(text), serverTimestamp()) as StoredToken | undefined)
  }

  /** For what was signed for a token, and ends with it. */
  function findById(id: string): FoundToken | undefined {
    return read(findToken.get(id, serverTimestamp()) as StoredToken | undefined)
  }

  function read(row: StoredToken | undefined): FoundToken | undefined {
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

  /** Only what some route asks for can be chosen. */
  function offer(scope: TokenScope): void {
    offered.add(scope)
  }

  /** A call is counted at once and stored a little later, or each read would be a write. */
  function count(tokenId: string, ip: string): void {
    const at = serverTimestamp()
    const day = at.slice(0, 10)
    const key = `${tokenId} ${day}`
    calls.set(key, { tokenId, day, count: (calls.get(key)?.count ?? 0) + 1, at, ip })
    timer ??= setTimeout(storeCalls, storeDelay).unref()
  }

  /** To be called before the counts are read, and on closing. */
  function storeCalls(): void {
    clearTimeout(timer)
    timer = undefined
    const counted = [...calls.values()]
    calls.clear()
    const store = db.transaction(() => {
      for (const call of counted) {
        // The token may be gone by now.
        const seen = db
          .prepare('UPDATE access_tokens SET lastUsedAt = @at, lastUsedIp = @ip WHERE id = @tokenId')
          .run({ tokenId: call.tokenId, at: call.at, ip: call.ip })
        if (seen.changes === 0) continue
        db.prepare(
          `INSERT INTO access_token_calls (tokenId, day, count) VALUES (?, ?, ?)
           ON CONFLICT DO UPDATE SET count = count + excluded.count`,
        ).run(call.tokenId, call.day, call.count)
      }
    })
    try {
      store()
    } catch (error) {
      // Nobody waits for these, and an error that nobody catches would end the server.
      console.error('Counting the calls of access tokens:', error)
    }
  }

  return {
    find,
    findById,
    count,
    storeCalls,
    offer,
    availableScopes: () => tokenScopes.filter((scope) => offered.has(scope)),
  }
}
