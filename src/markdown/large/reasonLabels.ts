import type { EditorRuntimeReason } from '@/content/runtime'
import { hasText, t } from '@/i18n'
import './texts'

/** Why a note is not opened like others, in words. */
export function runtimeReasonLabel(reason: string): string {
  return hasText(`largeNoteReasons.${reason}`) ? t(`largeNoteReasons.${reason as EditorRuntimeReason}`) : reason
}
