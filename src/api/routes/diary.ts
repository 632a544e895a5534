import { t } from '@/i18n'
import { registerSignedAttachmentUrls, registerUrlsOf } from '../attachmentAccess'
import type { NotePermission, SuccessResponse } from '../records'
import { getJson, route, sendForm, sendJson, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { getCurrentWorkspace } from '../session'
import { type UpdateMergeBase, withBase } from '../updateBody'
import { uploadTimeout } from '../upload'
import { nextWriteStamp } from '../writeStamps'
import type { DayRange } from './habits'

/** Signed URLs of the files, for elements that send no token. */
interface WithAccessUrls {
  accessUrls?: Record<string, string>
}

export interface MomentMedia {
  id: string
  type: 'image' | 'video'
  mimeType?: string
}

export interface DiaryPost extends WithAccessUrls {
  id: string
  /** Markdown. */
  contentText: string
  /** Empty: none. */
  mood: string
  media: MomentMedia[]
  /** Ids of images, only used if `media` is empty. */
  images: string[]
  createdAt: string
  /** Only in team workspaces. */
  creatorName?: string
  userId?: string
}

export type DiaryPostBody = Pick<DiaryPost, 'contentText' | 'mood' | 'media' | 'images'> &
  Partial<Pick<DiaryPost, 'createdAt'>> & {
    /** Idempotency key: a repeated request creates no second moment. */
    clientKey?: string
  }

export interface DiaryFilters extends DayRange {
  mediaType?: 'all' | 'image' | 'video' | 'text'
  mood?: string
  q?: string
}

export interface DiaryTimeline extends WithAccessUrls {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
  /** The user's right in a team workspace. Absent in the personal space. */
  permission?: NotePermission
}

export interface DiaryStats {
  total: number
  todayCount: number
}

export const diaryRoutes = {
  postDiary: async (moment: DiaryPostBody, workspaceId = getCurrentWorkspace()) =>
    registerUrlsOf(sendJson<DiaryPost>('POST', withQuery('/diary', workspaceQuery(workspaceId)), moment)),
  getDiaryTimeline: async (
    cursor?: string | null,
    limit?: number,
    filters: DiaryFilters = {},
    workspaceId = getCurrentWorkspace(),
  ) => {
    const query = { cursor, limit, ...diaryQuery(filters), ...workspaceQuery(workspaceId) }
    return registerUrlsOf(getJson<DiaryTimeline>(withQuery('/diary/timeline', query)))
  },
  deleteDiary: (id: string) => sendJson<SuccessResponse>('DELETE', route`/diary/${id}`),
  /** `writer`: id of the form, so that text from an unconfirmed request isn't merged twice. */
  updateDiary: async (
    id: string,
    changes: Partial<DiaryPostBody>,
    base: UpdateMergeBase<DiaryPostBody>,
    writer: string,
  ) =>
    registerUrlsOf(
      sendJson<DiaryPost>(
        'PUT',
        route`/diary/${id}`,
        withBase<object>({ ...changes, writer, step: nextWriteStamp() }, base),
      ),
    ),
  getDiaryStats: (filters: DiaryFilters = {}, workspaceId = getCurrentWorkspace()) => {
    const { mediaType, mood, q, from, to } = diaryQuery(filters)
    return getJson<DiaryStats>(
      withQuery('/diary/stats', { from, to, mediaType, mood, q, ...workspaceQuery(workspaceId) }),
    )
  },

  diaryImages: {
    /** The file stays on this device until the upload is confirmed. */
    upload: async (file: File, workspaceId = getCurrentWorkspace()) => {
      const path = withQuery('/diary/attachments', workspaceQuery(workspaceId))
      const failure = (status: number) => t('api.failed.picture', { status })
      const options = { failure, timeout: uploadTimeout(file), isStoredLocally: true }
      return registerUrlsOf(sendForm<MomentMedia & WithAccessUrls>(path, [['file', file]], options))
    },
    /** Renews the signed URLs of images in restored drafts and long-open pages. */
    refreshAddresses: async (ids: readonly string[]) => {
      const { urls } = await getJson<{ urls: Record<string, string> }>(
        withQuery('/diary/attachments/access/urls', { ids: ids.join(',') }),
      )
      registerSignedAttachmentUrls(urls)
    },
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/diary/attachments/${id}`),
    urlFor: (id: string) => getBaseUrl() + route`/diary/attachments/${id}`,
  },
}

function diaryQuery({ mediaType, mood, q, from, to }: DiaryFilters) {
  return {
    mediaType: mediaType === 'all' ? undefined : mediaType,
    mood,
    q,
    from,
    to,
  }
}
