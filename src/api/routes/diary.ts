import { t } from '@/i18n'
import { registerSignedAttachmentUrls } from '../attachmentAccess'
import { changed, type UpdateMergeBase } from '../changed'
import type { NotePermission, SuccessResponse } from '../records'
import { getJson, route, sendForm, sendJson, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { getCurrentWorkspace } from '../session'
import { uploadTimeout } from '../upload'
import { nextWriteStamp } from '../writeStamps'
import type { DayRange } from './habits'

/** Page elements send no token: these addresses open their files without one. */
interface WithAddresses {
  accessUrls?: Record<string, string>
}

export interface MomentMedia {
  id: string
  type: 'image' | 'video'
  mimeType?: string
}

/** A moment: a short dated post. */
export interface DiaryPost extends WithAddresses {
  id: string
  /** Markdown. */
  contentText: string
  /** Empty: none. */
  mood: string
  media: MomentMedia[]
  /** Ids of pictures, counted only while `media` is empty. */
  images: string[]
  createdAt: string
  /** In team workspaces. */
  creatorName?: string
  userId?: string
}

export type DiaryPostBody = Pick<DiaryPost, 'contentText' | 'mood' | 'media' | 'images'> &
  Partial<Pick<DiaryPost, 'createdAt'>> & {
    /** The same for a repeated attempt, which then makes no second moment. */
    clientKey?: string
  }

export interface DiaryFilters extends DayRange {
  mediaType?: 'all' | 'image' | 'video' | 'text'
  mood?: string
  q?: string
}

export interface DiaryTimeline extends WithAddresses {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
  /** What the reader may do in a team's space; missing in their own. */
  permission?: NotePermission
}

export interface DiaryStats {
  total: number
  todayCount: number
}

export const diaryRoutes = {
  postDiary: async (moment: DiaryPostBody, workspaceId = getCurrentWorkspace()) =>
    withMedia(await sendJson<DiaryPost>('POST', withQuery('/diary', workspaceQuery(workspaceId)), moment)),
  getDiaryTimeline: async (
    cursor?: string | null,
    limit?: number,
    filters: DiaryFilters = {},
    workspaceId = getCurrentWorkspace(),
  ) => {
    const query = { cursor, limit, ...diaryQuery(filters), ...workspaceQuery(workspaceId) }
    return withMedia(await getJson<DiaryTimeline>(withQuery('/diary/timeline', query)))
  },
  deleteDiary: (id: string) => sendJson<SuccessResponse>('DELETE', route`/diary/${id}`),
  /** `writer`: the same for all that one form sends, so that words whose answer got lost don't count twice. */
  updateDiary: async (
    id: string,
    changes: Partial<DiaryPostBody>,
    base: UpdateMergeBase<DiaryPostBody>,
    writer: string,
  ) =>
    withMedia(
      await sendJson<DiaryPost>(
        'PUT',
        route`/diary/${id}`,
        changed<object>({ ...changes, writer, step: nextWriteStamp() }, base),
      ),
    ),
  getDiaryStats: (filters: DiaryFilters = {}, workspaceId = getCurrentWorkspace()) => {
    const { mediaType, mood, q, from, to } = diaryQuery(filters)
    return getJson<DiaryStats>(
      withQuery('/diary/stats', { from, to, mediaType, mood, q, ...workspaceQuery(workspaceId) }),
    )
  },

  diaryImages: {
    /** The file lies on this device until it has arrived. */
    upload: async (file: File, workspaceId = getCurrentWorkspace()) => {
      const path = withQuery('/diary/attachments', workspaceQuery(workspaceId))
      const failure = (status: number) => t('api.failed.picture', { status })
      const options = { failure, timeout: uploadTimeout(file), isKept: true }
      return withMedia(await sendForm<MomentMedia & WithAddresses>(path, [['file', file]], options))
    },
    /** Signs what a restored draft or a page left open for days still shows. */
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

/** Learns the addresses that came along. */
function withMedia<T extends WithAddresses>(answer: T): T {
  registerSignedAttachmentUrls(answer.accessUrls)
  return answer
}
