/*
 * Translates a reason key for display, or returns the key if it has no text.
 */
import type { EditorRuntimeReason } from '@/content/runtime'
import { hasText, t } from '@/i18n'
import './texts'

export function runtimeReasonLabel(reason: string): string {
  return hasText(`largeNoteReasons.${reason}`) ? t(`largeNoteReasons.${reason as EditorRuntimeReason}`) : reason
}
