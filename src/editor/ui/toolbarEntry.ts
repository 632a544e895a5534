import type { Editor } from '@tiptap/core'
import type { ComponentType } from 'react'
import type { TextIn, TextKey } from '@/i18n/index'
import type { EditorSession } from '../editorSession'

/** One button. To add one, add its entry to a group below. */
export interface ToolbarButtonEntry {
  /** Its title is the text of `tiptap.<name>`, unless `labelKey` names another. */
  name: TextIn<'tiptap'> | 'quickCapture'
  labelKey?: TextKey
  icon: ComponentType
  run(session: EditorSession): void
  /** For buttons that show what the caret stands in. Asked after every change, so it must be quick. */
  isActive?(editor: Editor): boolean
  isEnabled?(editor: Editor): boolean
  /** Stays in the one row that a folded toolbar keeps. */
  isEssential?: boolean
  danger?: boolean
}
