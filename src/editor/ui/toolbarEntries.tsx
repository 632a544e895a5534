/*
 * Defines the editor's toolbars as data: entries combine a name with either an icon and a command
 * or a component of their own, and arrays put them into groups. A command gets the session when it
 * is run, while the checks for active and enabled states read the editor anew at each call, so the
 * entries hold no state. Entries needed in several places are constants, and the groups refer to
 * the same objects. The lists are built once while the module loads, so the arrow helpers and
 * constants must stand above the entries that use them.
 */
import type { Editor } from '@tiptap/core'
import { redoDepth, undoDepth } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  Bold,
  Brain,
  Code,
  FileSearch,
  Film,
  Image,
  ImagePlus,
  Inbox,
  IndentDecrease,
  IndentIncrease,
  Italic,
  Link,
  List,
  ListOrdered,
  ListTodo,
  Minus,
  MonitorPlay,
  Paperclip,
  Quote,
  Redo2,
  Sigma,
  Sparkles,
  SquareCode,
  Strikethrough,
  Superscript,
  Trash2,
  Underline,
  Undo2,
  Workflow,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { getActiveListKind } from '../activeList'
import { openAiAssistant } from '../commands/aiAssistant'
import { chainCommand } from '../commands/chainCommand'
import { changeSelectionIndent } from '../commands/changeSelectionIndent'
import {
  canToggleCodeBlock,
  insertDivider,
  insertEmptyMathBlock,
  insertMermaidFlowchart,
  insertMermaidMindmap,
  toggleCodeBlockMerged,
} from '../commands/insertBlocks'
import { insertFootnote } from '../commands/insertFootnote'
import { insertImageFromUrl, insertVideoLink } from '../commands/insertMedia'
import { captureSelectionToInbox } from '../commands/selection'
import { toggleHeadingSmart } from '../commands/toggleHeading'
import type { ListKind } from '../editorSession'
import { FormatPainterButton } from '../formatPainter/FormatPainterButton'
import { toggleBulletListAndJoin, toggleOrderedListAndJoin } from '../joinLists'
import { editLink } from '../links'
import { insertPictures, insertVideos } from '../media/chooseMedia'
import { insertFileAttachment, insertLibraryFile } from '../media/insertFiles'
import { SearchButton } from '../search/SearchPanelHost'
import { TableSizePicker } from '../tables/TableSizePicker'
import { ColorMenu } from './ColorMenu'
import { FontSizeMenu } from './FontSizeMenu'
import { LineHeightMenu } from './LineHeightMenu'
import type { ToolbarButtonEntry } from './toolbarEntry'
import { isBlockActive } from './useEditorSelector'

/** A toolbar entry that renders its own button and panel. */
interface ToolbarMenuEntry {
  /**
   * Any string will do, whereas a button's name is also the key of its title.
   */
  name: string
  Menu: ComponentType
  isEssential?: boolean
}

/**
 * The two kinds have no common tag. What tells them apart is `Menu`, which only the second has.
 */
type ToolbarEntry = ToolbarButtonEntry | ToolbarMenuEntry

/**
 * None of these is essential, so a folded toolbar leaves them out.
 */
export const styleMenus: readonly ToolbarMenuEntry[] = [
  { name: 'fontSize', Menu: FontSizeMenu },
  { name: 'lineHeight', Menu: LineHeightMenu },
  { name: 'color', Menu: ColorMenu },
]

export const painterEntry: ToolbarMenuEntry = { name: 'formatPainter', Menu: FormatPainterButton, isEssential: true }

/**
 * Needs `labelKey`, because its title isn't among the `tiptap` texts from which titles are
 * otherwise taken by name.
 */
export const captureEntry: ToolbarButtonEntry = {
  name: 'quickCapture',
  labelKey: 'tasks.quickCaptureToInbox',
  icon: Inbox,
  run: captureSelectionToInbox,
}

export const aiEntry: ToolbarButtonEntry = {
  name: 'aiAssistant',
  icon: Sparkles,
  run: openAiAssistant,
  isEssential: true,
}

const undo: ToolbarButtonEntry = {
  name: 'undo',
  icon: Undo2,
  run: chainCommand((chain) => chain.undo()),
  // The depth is the number of steps that can be undone, so the button is off in a fresh document
  // and after the last step was taken back.
  isEnabled: ({ state }) => undoDepth(state) > 0,
  isEssential: true,
}

const redo: ToolbarButtonEntry = {
  name: 'redo',
  icon: Redo2,
  run: chainCommand((chain) => chain.redo()),
  isEnabled: ({ state }) => redoDepth(state) > 0,
  isEssential: true,
}

/**
 * Returns the check instead of its result, so that it can be asked again after each change. It
 * takes the mark's name in the schema, which may differ from the entry's: `strikethrough` asks for
 * `strike`, `inlineCode` for `code`.
 */
const hasMark = (mark: string) => (editor: Editor) => editor.isActive(mark)

/**
 * For formats that belong to a block rather than to the text in it. The match gets the block's
 * node, so it can compare the type as well as attributes.
 */
const isInBlock = (isMatch: (block: Node) => boolean) => (editor: Editor) =>
  isBlockActive(editor.state.selection, isMatch)

/**
 * Compares with the single kind found for the state, so at most one of the three list buttons is
 * active at a time.
 */
const isInList = (kind: ListKind) => (editor: Editor) => getActiveListKind(editor.state) === kind

/**
 * Stands in place of an icon, as words tell row and column actions apart. Its text comes from
 * `editor`, while the button's title comes from `tiptap`, so the two keys may differ.
 */
function TableLabel({ name }: { name: TextIn<'editor'> }) {
  const { t } = useTranslation()
  return <span className="whitespace-nowrap font-bold text-2xs">{t(`editor.${name}`)}</span>
}

/**
 * Levels 1 to 3 stay in a folded toolbar. Level 4, for example, gives `heading4` with the label H4
 * and `isEssential` false. It is active only if both type and level match, so an H2 doesn't light
 * up the other heading buttons.
 */
function createHeadingEntry(level: 1 | 2 | 3 | 4 | 5 | 6): ToolbarButtonEntry {
  return {
    name: `heading${level}`,
    // Created once per entry, not at each drawing. A new function each time would be a new
    // component to React, which would then mount the label again.
    icon: () => <HeadingLabel>{`H${level}`}</HeadingLabel>,
    run: ({ editor }) => toggleHeadingSmart(editor, level),
    isActive: isInBlock(({ type, attrs }) => type.name === 'heading' && attrs.level === level),
    isEssential: level <= 3,
  }
}

function HeadingLabel({ children }: { children: string }) {
  return <span className="font-semibold text-sm in-data-[size=lg]:text-md">{children}</span>
}

/**
 * `side` is both the value to set and the one compared with. A block without an explicit
 * `textAlign` therefore activates none of the three buttons, not even the left one.
 */
function createAlignEntry(name: TextIn<'tiptap'>, icon: ComponentType, side: string): ToolbarButtonEntry {
  return {
    name,
    icon,
    run: chainCommand((chain) => chain.setTextAlign(side)),
    isActive: isInBlock(({ attrs }) => attrs.textAlign === side),
  }
}

/**
 * Keep the levels ascending: `phoneGroups` takes the first two by position and expects H1 and H2.
 */
const headings = ([1, 2, 3, 4, 5, 6] as const).map(createHeadingEntry)
const bold: ToolbarButtonEntry = {
  name: 'bold',
  icon: Bold,
  run: chainCommand((chain) => chain.toggleBold()),
  isActive: hasMark('bold'),
  isEssential: true,
}

/**
 * A constant because the full toolbar and the phone's first row both show it.
 */
const bulletList: ToolbarButtonEntry = {
  name: 'bulletList',
  icon: List,
  // The session may have no editor; the click then does nothing.
  run: ({ editor }) => editor && toggleBulletListAndJoin(editor),
  isActive: isInList('bulletList'),
  isEssential: true,
}

/**
 * Also exported by itself, and spread into the third group below. A mark added here therefore
 * appears in the toolbar without another change.
 */
export const markEntries: readonly ToolbarButtonEntry[] = [
  bold,
  {
    name: 'italic',
    icon: Italic,
    run: chainCommand((chain) => chain.toggleItalic()),
    isActive: hasMark('italic'),
    isEssential: true,
  },
  {
    name: 'underline',
    icon: Underline,
    run: chainCommand((chain) => chain.toggleUnderline()),
    isActive: hasMark('underline'),
    isEssential: true,
  },
  {
    name: 'strikethrough',
    icon: Strikethrough,
    run: chainCommand((chain) => chain.toggleStrike()),
    isActive: hasMark('strike'),
    isEssential: true,
  },
]

export const linkEntry: ToolbarButtonEntry = {
  name: 'link',
  icon: Link,
  // `void` drops the result, since `run` returns nothing; nobody here waits for the editing to
  // end.
  run: (session) => void editLink(session),
  isActive: hasMark('link'),
  isEssential: true,
}

export const inlineCodeEntry: ToolbarButtonEntry = {
  name: 'inlineCode',
  icon: Code,
  run: chainCommand((chain) => chain.toggleCode()),
  isActive: hasMark('code'),
}

/**
 * Active by the block's type, so inline code, which is a mark, doesn't light it up. Besides undo
 * and redo, this is the only button here that can be disabled.
 */
export const codeBlockEntry: ToolbarButtonEntry = {
  name: 'codeBlock',
  icon: SquareCode,
  run: toggleCodeBlockMerged,
  isActive: isInBlock(({ type }) => type.name === 'codeBlock'),
  isEnabled: canToggleCodeBlock,
  isEssential: true,
}

/**
 * Each inner array is one group, and the order of groups and entries is part of the data. Buttons
 * and entries with their own `Menu` can be mixed, as in the group with the table picker.
 */
export const toolbarGroups: readonly (readonly ToolbarEntry[])[] = [
  [undo, redo],
  headings,
  [...markEntries, ...styleMenus, painterEntry, linkEntry, inlineCodeEntry],
  [
    bulletList,
    {
      name: 'orderedList',
      icon: ListOrdered,
      run: ({ editor }) => editor && toggleOrderedListAndJoin(editor),
      isActive: isInList('orderedList'),
      isEssential: true,
    },
    {
      name: 'taskList',
      icon: ListTodo,
      run: chainCommand((chain) => chain.toggleTaskList()),
      isActive: isInList('taskList'),
      isEssential: true,
    },
  ],
  [
    {
      name: 'blockquote',
      icon: Quote,
      run: chainCommand((chain) => chain.toggleBlockquote()),
      isActive: isInBlock(({ type }) => type.name === 'blockquote'),
      isEssential: true,
    },
  ],
  [
    codeBlockEntry,
    { name: 'horizontalRule', icon: Minus, run: insertDivider },
    { name: 'insertImage', icon: Image, run: insertPictures, isEssential: true },
    { name: 'insertImageUrl', icon: ImagePlus, run: insertImageFromUrl },
    { name: 'insertVideoLink', icon: MonitorPlay, run: insertVideoLink },
    { name: 'uploadLocalVideo', icon: Film, run: insertVideos },
    { name: 'uploadAndInsertAttachment', icon: Paperclip, run: insertFileAttachment },
    { name: 'insertExistingAttachment', icon: FileSearch, run: insertLibraryFile },
    { name: 'insertTable', Menu: TableSizePicker, isEssential: true },
    { name: 'insertMermaid', icon: Workflow, run: insertMermaidFlowchart },
    { name: 'insertMindMap', icon: Brain, run: insertMermaidMindmap },
    { name: 'insertMath', icon: Sigma, run: insertEmptyMathBlock },
    { name: 'insertFootnote', icon: Superscript, run: insertFootnote },
  ],
  [
    { name: 'indent', icon: IndentIncrease, run: (session) => changeSelectionIndent(session, 1) },
    { name: 'outdent', icon: IndentDecrease, run: (session) => changeSelectionIndent(session, -1) },
  ],
  [
    createAlignEntry('alignLeft', AlignLeft, 'left'),
    createAlignEntry('alignCenter', AlignCenter, 'center'),
    createAlignEntry('alignRight', AlignRight, 'right'),
    { name: 'search', Menu: SearchButton, isEssential: true },
  ],
  [captureEntry, aiEntry],
]

/** Shown in the toolbar while the caret is in a table. */
export const tableEntries: readonly ToolbarButtonEntry[] = [
  {
    name: 'addRowAfter',
    // The visible text is `editor.addRow`, but the title is `tiptap.addRowAfter`; both must exist.
    icon: () => <TableLabel name="addRow" />,
    run: chainCommand((chain) => chain.addRowAfter()),
  },
  {
    name: 'deleteRow',
    icon: () => <TableLabel name="deleteRow" />,
    run: chainCommand((chain) => chain.deleteRow()),
    danger: true,
  },
  {
    name: 'addColumnAfter',
    icon: () => <TableLabel name="addColumn" />,
    run: chainCommand((chain) => chain.addColumnAfter()),
  },
  {
    name: 'deleteColumn',
    icon: () => <TableLabel name="deleteColumn" />,
    run: chainCommand((chain) => chain.deleteColumn()),
    danger: true,
  },
  {
    name: 'deleteTable',
    // Wrapped in a component to give the icon a fixed size, because `icon` takes a component and
    // no props for it.
    icon: () => <Trash2 className="size-[13px]" />,
    run: chainCommand((chain) => chain.deleteTable()),
    danger: true,
  },
]

/** The tools in the phone's first row, next to "more". */
export const phoneGroups: readonly (readonly ToolbarButtonEntry[])[] = [
  [undo, redo],
  [...headings.slice(0, 2), bold, bulletList],
  [aiEntry],
]
