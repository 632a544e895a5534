/*
 * Requests for site settings, fonts, version and release, and for the user's own profile,
 * preferences and note icons. Calls through `fetchPublic` get the raw response, so each of them
 * decides here what a failed status means: defaults, an empty list, a reason or an error. The
 * others use the JSON helpers and resolve to the parsed body. Updates of settings and preferences
 * pass through `withBase`, so their callers supply a merge base along with the changes.
 */
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type {
  LatestReleaseInfo,
  ServerVersionInfo,
  SiteSettings,
  SuccessResponse,
  User,
  UserPreferences,
} from '../records'
import { fetchPublic, getJson, getList, keepEmpty, route, sendForm, sendJson, withQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type UpdateMergeBase, withBase } from '../updateBody'

/**
 * The six picked settings are required, so `defaultSettings` has to supply each of them. Callers
 * must expect any other setting to be undefined.
 */
type PublicSiteSettings = Pick<
  SiteSettings,
  | 'site_title'
  | 'site_favicon'
  | 'site_icp_beian'
  | 'editor_font_family'
  | 'feature_personal_export_enabled'
  | 'feature_personal_import_enabled'
> &
  Partial<SiteSettings>

type SiteSettingsChange = Partial<
  Pick<
    SiteSettings,
    'site_title' | 'site_favicon' | 'site_icp_beian' | 'site_public_web_origin' | 'editor_font_family'
  > & {
    web_ui_enabled: boolean
  }
>

export interface EditorFont {
  id: string
  name: string
  /** File extension. */
  format: string
}

/**
 * `revision` is the number that a later change can send back as `_baseRevision`.
 */
interface StoredPreferences extends Partial<UserPreferences> {
  userId: string
  hasPreferences: boolean
  revision: number
}

interface PreferencesChange extends Partial<UserPreferences> {
  /** The revision that the change is based on. */
  _baseRevision?: number
  _migration?: boolean
  /** Id of the edit, the same in all its attempts. */
  writer?: string
}

/**
 * The two feature flags are the text 'true', not booleans, so compare them as strings.
 */
const defaultSettings: PublicSiteSettings = {
  site_title: 'sorna-note',
  site_favicon: '',
  site_icp_beian: '',
  editor_font_family: '',
  feature_personal_export_enabled: 'true',
  feature_personal_import_enabled: 'true',
}

/**
 * Milliseconds, so the probe gives up after 3 seconds.
 */
const probeTimeout = 3000

export const siteRoutes = {
  // A failed status such as 500 gives a fresh copy of the defaults, so a caller that changes the
  // result can't alter the shared object. A rejected request isn't caught here and reaches the
  // caller.
  getSiteSettingsPublic: async (): Promise<PublicSiteSettings> => {
    const response = await fetchPublic('/settings', { cache: 'no-store' })
    return response.ok ? response.json() : { ...defaultSettings }
  },
  getVersion: async (): Promise<ServerVersionInfo> => {
    const response = await fetchPublic('/version')
    if (!response.ok) throw new Error(t('api.failed.version', { status: response.status }))
    return response.json()
  },
  /** Never throws: without a response, no release is available. */
  getLatestRelease: async (): Promise<LatestReleaseInfo> => {
    try {
      const response = await fetchPublic('/releases/latest')
      // The `await` keeps the parsing inside the `try`: without it, a body that isn't JSON would
      // reject in the caller instead of becoming a reason. A 502 gives the reason 'HTTP 502'.
      return response.ok ? await response.json() : { available: false, reason: `HTTP ${response.status}` }
    } catch (error) {
      return { available: false, reason: messageOf(error) }
    }
  },
  getSiteSettings: () => getJson<SiteSettings>('/settings'),
  updateSiteSettings: (settings: SiteSettingsChange, base: UpdateMergeBase<SiteSettingsChange>) =>
    sendJson<SiteSettings>('PUT', '/settings', withBase(settings, base)),

  getFonts: () => getList<EditorFont>('/fonts'),
  getFontsPublic: async (): Promise<EditorFont[]> => {
    const response = await fetchPublic('/fonts')
    return response.ok ? response.json() : []
  },
  // Each file becomes its own form entry under the same field name, 'files'. The answer has
  // `errors` beside `uploaded`, so check both even when the promise resolves.
  uploadFonts: (files: Iterable<File>) =>
    sendForm<{ uploaded: EditorFont[]; errors: string[] }>(
      '/fonts/upload',
      Array.from(files, (file) => ['files', file]),
      { failure: () => t('settings.uploadFailed') },
    ),
  deleteFont: (id: string) => sendJson<SuccessResponse>('DELETE', route`/fonts/${id}`),
  // Only builds the address and sends nothing. The base URL is read at each call, so a stored
  // result doesn't follow a later change of server.
  getFontFileUrl: (id: string) => getBaseUrl() + route`/fonts/file/${id}`,

  getMe: () => getJson<User>('/me'),
  getUserPreferences: () => getJson<StoredPreferences>('/user-preferences'),
  updateUserPreferences: (preferences: PreferencesChange, base: UpdateMergeBase<PreferencesChange>) =>
    sendJson<StoredPreferences>('PUT', '/user-preferences', withBase(preferences, base)),
  /** Returns icons by note id. Notes without one are left out. */
  getNoteIcons: (noteIds: readonly string[]) =>
    getJson<{ icons: Record<string, string> }>(
      withQuery('/user-preferences/note-icons', { ids: keepEmpty(noteIds.join(',')) }),
    ),
  setNoteIcon: (noteId: string, icon: string | null) =>
    sendJson<{ icon: string | null }>(
      'PUT',
      route`/user-preferences/note-icons/${noteId}`,
      withBase({ icon }, 'one value'),
    ),
}

/** An old server responds with 404. */
export async function isServerReachable(): Promise<boolean> {
  try {
    const response = await fetchPublic('/health', { method: 'HEAD', cache: 'no-store', timeout: probeTimeout })
    // Other failed statuses, such as 503, count as unreachable, as do a timeout and a network
    // failure, which end in the `catch`.
    return response.ok || response.status === 404
  } catch {
    return false
  }
}
