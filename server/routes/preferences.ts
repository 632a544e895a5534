import type { UserPreferences } from '@/api/records'
import { isAllowedPreference } from '@/auth/preferences'
import { inputOf } from '../input'
import type { RouteFamily } from '../services'

interface StoredRow {
  preferences: string
  revision: number
}

export const preferenceRoutes: RouteFamily = (app, { db, auth, transaction }) => {
  function read(userId: string) {
    const row = db.prepare('SELECT preferences, revision FROM user_preferences WHERE userId = ?').get(userId) as
      | StoredRow
      | undefined
    const preferences = row ? (JSON.parse(row.preferences) as Partial<UserPreferences>) : {}
    return { userId, hasPreferences: row !== undefined, revision: row?.revision ?? 0, preferences }
  }

  function answer(userId: string) {
    const { preferences, ...rest } = read(userId)
    return { ...preferences, ...rest }
  }

  app.get('/user-preferences', (request) => answer(auth.requireUser(request).id))

  /**
   * Changes merge key by key, whatever revision they were made on: the last word on a key counts. A migration is a
   * device's whole old state, so it only fills what no other device has set meanwhile.
   */
  app.put('/user-preferences', (request) => {
    const { id } = auth.requireUser(request)
    const input = inputOf(request.body)
    const changes = Object.fromEntries(Object.entries(input).filter(([key, value]) => isAllowedPreference(key, value)))
    return transaction(() => {
      const { preferences, revision } = read(id)
      const merged = input._migration === true ? { ...changes, ...preferences } : { ...preferences, ...changes }
      db.prepare('INSERT OR REPLACE INTO user_preferences (userId, preferences, revision) VALUES (?, ?, ?)').run(
        id,
        JSON.stringify(merged),
        revision + 1,
      )
      return answer(id)
    })
  })
}
