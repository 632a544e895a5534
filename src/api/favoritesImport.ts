/*
 * Uploads a package of favorites with its import settings and returns a report about each item.
 * The server answers with the report or with a background job; `waitForJob` takes both, so callers
 * get a report either way.
 */
import type { OnProgress } from '@/lib/transferProgress'
import type { BackgroundJob } from './records'
import { keepEmpty, sendForm, withQuery } from './routeHelpers'
import { getCurrentWorkspace } from './session'
import { waitForJob } from './waitForJob'

export interface WechatImportConfig {
  /** Empty: the default name. */
  rootNotebookName: string
  groupByYear: boolean
  preserveTags: boolean
  /** Import the text even if one of its files is missing. */
  continueOnMissingMedia: boolean
  /** What to do with favorites that were imported before. */
  duplicateStrategy: 'skip' | 'update' | 'duplicate'
  selectedTypes: string[]
}

export interface WechatImportItem {
  externalId: string
  title: string
  status: 'imported' | 'updated' | 'skipped' | 'partial' | 'failed'
  error?: string
  warnings?: string[]
}

export interface WechatImportReport {
  /**
   * Any count may be missing, so a reader needs a fallback before calculating with it.
   */
  counts: Partial<
    Record<
      'total' | 'duplicateExisting' | 'imported' | 'updated' | 'skipped' | 'partial' | 'failed' | 'attachments',
      number
    >
  >
  stats: {
    types?: Record<string, number>
    mediaReferences?: number
    mediaAvailable?: number
    mediaMissing?: number
    mediaBytes?: number
  }
  warnings: string[]
  items: WechatImportItem[]
}

export async function importWechatFavoritesPackage(
  file: File,
  config: WechatImportConfig,
  dryRun: boolean,
  onProgress?: OnProgress,
): Promise<WechatImportReport> {
  // The workspace is the one that is current when the import starts; switching later doesn't
  // change the request.
  const path = withQuery('/attachments/import-wechat-favorites-package', {
    dryRun: keepEmpty(dryRun ? 1 : 0),
    workspaceId: getCurrentWorkspace(),
  })
  // The settings travel as JSON text beside the file, since a form field can't hold an object.
  const started = await sendForm<WechatImportReport | { job: BackgroundJob }>(
    path,
    [
      ['file', file],
      ['config', JSON.stringify(config)],
    ],
    { failure: (status) => `HTTP ${status}` },
  )
  // `onProgress` is passed on only here, so it hears nothing during the upload before.
  return waitForJob<WechatImportReport>(started, { onProgress })
}
