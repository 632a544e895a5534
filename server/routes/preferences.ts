import type { UserPreferences } from '@/api/records'
import type { RouteFamily } from '../services'

const isBoolean = (value: unknown) => typeof value === 'boolean'
const isOneOf =
  (...values: readonly unknown[]) =>
  (value: unknown) =>
    values.includes(value)

const allowed: Record<keyof UserPreferences, (value: unknown) => boolean> = {
  noteTitleAsAppTitle: isBoolean,
  outlineDefaultOpen: isBoolean,
  lockOnOpen: isBoolean,
  folderAutoLockMinutes: isOneOf(0, 5, 15, 30, 60),
  folderLockOnBackground: isBoolean,
  readingDensity: isOneOf('cozy', 'compact'),
  showNoteListUpdatedTime: isBoolean,
  enableNoteTabs: isBoolean,
  markdownDefaultViewMode: isOneOf('source', 'preview', 'split'),
  defaultEditorMode: isOneOf('tiptap', 'md'),
  codeBlockTheme: isOneOf('github-dark', 'github-light', 'dracula', 'monokai', 'solarized-light', 'one-dark', 'nord'),
  noteListTitleOnly: isBoolean,
}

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
  app.put<{ Body: Record<string, unknown> }>(
    '/user-preferences',
    { schema: { body: { type: 'object' } } },
    (request) => {
      const { id } = auth.requireUser(request)
      const changes = Object.fromEntries(
        Object.entries(request.body).filter(
          ([key, value]) => Object.hasOwn(allowed, key) && allowed[key as keyof UserPreferences](value),
        ),
      )
      return transaction(() => {
        const { preferences, revision } = read(id)
        const merged =
          request.body._migration === true ? { ...changes, ...preferences } : { ...preferences, ...changes }
        db.prepare('INSERT OR REPLACE INTO user_preferences (userId, preferences, revision) VALUES (?, ?, ?)').run(
          id,
          JSON.stringify(merged),
          revision + 1,
        )
        return answer(id)
      })
    },
  )
}
