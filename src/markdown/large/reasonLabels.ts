import type { EditorRuntimeReason } from '@/content/runtime'
import { hasText, t } from '@/i18n'
import './texts'

/** The text for the reason why a note is opened in a restricted mode. */
export function runtimeReasonLabel(reason: string): string {
  return hasText(`largeNoteReasons.${reason}`) ? t(`largeNoteReasons.${reason as EditorRuntimeReason}`) : reason
}
