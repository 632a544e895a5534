/*
 * Translation keys for the actions of an import plan. The index is a plain string, so an unlisted
 * action gives undefined at runtime.
 */
import type { TextIn } from '@/i18n'

export type ReviewText = TextIn<'packageReview'>

export const actionTexts: Record<string, ReviewText> = {
  'merge-directory': 'mergeDirectory',
  'rename-note': 'renameNote',
  'sync-create-directory': 'syncCreateDirectory',
  'sync-update-directory': 'syncUpdateDirectory',
  'sync-create-note': 'syncCreateNote',
  'sync-update-note': 'syncUpdateNote',
  'sync-local-conflict': 'syncLocalConflict',
  'sync-replace-attachment': 'syncReplaceAttachment',
}
