import type { Editor } from '@tiptap/core'
import type { ComponentType } from 'react'
import type { TextIn, TextKey } from '@/i18n/index'
import type { EditorSession } from '../editorSession'

/** A toolbar button. To add one, add its entry to a group in `toolbarEntries.tsx`. */
export interface ToolbarButtonEntry {
  /** The title is the text `tiptap.<name>`, unless `labelKey` is set. */
  name: TextIn<'tiptap'> | 'quickCapture'
  labelKey?: TextKey
  icon: ComponentType
  run(session: EditorSession): void
  /** Whether the format is active at the caret. Called after every change: keep it fast. */
  isActive?(editor: Editor): boolean
  isEnabled?(editor: Editor): boolean
  /** Also shown in a folded toolbar. */
  isEssential?: boolean
  danger?: boolean
}
