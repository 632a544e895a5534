/*
 * Describes the toolbar buttons as data, in groups for the full toolbar and in a short list for
 * phones. The `action` of an entry is either a command function or a word that names a file picker
 * or the assistant, so code that runs an entry has to tell the two apart first. Entries that are
 * needed in several places are constants, and the lists share these objects.
 */
import { openSearchPanel } from '@codemirror/search'
import {
  Bold,
  Code,
  FileSearch,
  FileUp,
  Film,
  Image,
  Inbox,
  Italic,
  Link,
  List,
  ListOrdered,
  ListTodo,
  type LucideIcon,
  Minus,
  Quote,
  Search,
  Sparkles,
  SquareCode,
  Strikethrough,
  Table,
} from 'lucide-react'
import type { TextIn, TextKey } from '@/i18n'
import { captureSelection } from '../commands/captureSelection'
import {
  type MarkdownCommand,
  setHeadingPrefix,
  toggleBold,
  toggleCodeFence,
  toggleInlineCode,
  toggleItalic,
  toggleMarkdownBlockquote,
  toggleMarkdownBulletList,
  toggleMarkdownOrderedList,
  toggleMarkdownTaskList,
  toggleStrikethrough,
} from '../commands/formatting'
import { insertHorizontalRule, insertLinkTemplate, insertTableTemplate } from '../commands/insertion'
import '@/editor/texts'

/** `library` selects an existing file on the server. */
export type FilePickerKind = 'image' | 'video' | 'file' | 'library'

/**
 * Actions given as a word instead of a function. Whoever handles the button has to carry them out.
 */
export type ToolKind = FilePickerKind | 'assistant'

/** A toolbar button. Its label is the text `tiptap.<name>`. */
export interface ToolbarEntry {
  /**
   * `quickCapture` and `find` are added to the type by hand, and both entries bring their own
   * `labelKey`.
   */
  name: TextIn<'tiptap'> | 'quickCapture' | 'find'
  labelKey?: TextKey
  /**
   * A string is shown as text, such as `H1`, in place of an icon component.
   */
  icon: LucideIcon | string
  action: MarkdownCommand | ToolKind
}

/**
 * `as const` keeps the levels literal, so the type of `name` can be checked instead of widening to
 * any string. Level 2 gives `heading2`, `H2` and the command that `setHeadingPrefix(2)` returns.
 */
const headings = ([1, 2, 3, 4, 5, 6] as const).map(
  (level): ToolbarEntry => ({ name: `heading${level}`, icon: `H${level}`, action: setHeadingPrefix(level) }),
)

const bold: ToolbarEntry = { name: 'bold', icon: Bold, action: toggleBold }
const bulletList: ToolbarEntry = { name: 'bulletList', icon: List, action: toggleMarkdownBulletList }

/**
 * Also the second group of `toolbarGroups`, so an entry added here appears there, too.
 */
export const inlineEntries: readonly ToolbarEntry[] = [
  bold,
  { name: 'italic', icon: Italic, action: toggleItalic },
  { name: 'strikethrough', icon: Strikethrough, action: toggleStrikethrough },
  { name: 'inlineCode', icon: Code, action: toggleInlineCode },
]

export const captureEntry: ToolbarEntry = {
  name: 'quickCapture',
  labelKey: 'tasks.quickCaptureToInbox',
  icon: Inbox,
  action: captureSelection,
}

export const aiEntry: ToolbarEntry = { name: 'aiAssistant', icon: Sparkles, action: 'assistant' }

/**
 * Each inner list is one group. The `image`, `video`, `file`, `library` and `assistant` entries
 * hold words, the others functions.
 */
export const toolbarGroups: readonly (readonly ToolbarEntry[])[] = [
  headings,
  inlineEntries,
  [
    bulletList,
    { name: 'orderedList', icon: ListOrdered, action: toggleMarkdownOrderedList },
    { name: 'taskList', icon: ListTodo, action: toggleMarkdownTaskList },
  ],
  [
    { name: 'blockquote', icon: Quote, action: toggleMarkdownBlockquote },
    { name: 'codeBlock', icon: SquareCode, action: toggleCodeFence },
    { name: 'horizontalRule', icon: Minus, action: insertHorizontalRule },
    { name: 'insertLink', icon: Link, action: insertLinkTemplate },
    { name: 'insertImage', icon: Image, action: 'image' },
    { name: 'insertVideo', icon: Film, action: 'video' },
    { name: 'uploadAndInsertAttachment', icon: FileUp, action: 'file' },
    { name: 'insertExistingAttachment', icon: FileSearch, action: 'library' },
    { name: 'insertTable', icon: Table, action: insertTableTemplate },
  ],
  [
    captureEntry,
    aiEntry,
    { name: 'find', labelKey: 'searchReplace.findPlaceholder', icon: Search, action: openSearchPanel },
  ],
]

/** Buttons that fit into one row on phones. */
export const compactEntries: readonly ToolbarEntry[] = [...headings.slice(0, 1), bold, bulletList]
