/*
 * Builds the entries of the slash command menu and searches them. A static table keeps the editor
 * commands as short tuples grouped by category; buildSlashCommandItems turns them into full items
 * with translated texts and puts the journal entries before them. filterSlashItems then narrows
 * such a finished list by the text typed after the "/". The table itself holds text keys instead
 * of labels, and an action gets its editor session as an argument when it runs, so the table can
 * be set up once when the module loads.
 */
import {
  Bold,
  CalendarDays,
  Clock,
  Code,
  FileSearch,
  Film,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Heading5,
  Heading6,
  Highlighter,
  Image,
  Italic,
  Link,
  List,
  ListOrdered,
  ListTodo,
  type LucideIcon,
  Minus,
  Quote,
  Sigma,
  Sparkles,
  SquareCode,
  Strikethrough,
  Superscript,
  Table2,
  Workflow,
} from 'lucide-react'
import type { DescribedTextIn, TextKey } from '@/i18n'
import { JOURNAL_SLASH_ITEMS, journalItemTexts } from '@/notes/journals/slashItems'
import { openAiAssistant } from '../commands/aiAssistant'
import { chainCommand } from '../commands/chainCommand'
import {
  insertDecisionFlowchart,
  insertDivider,
  insertEmptyMathBlock,
  insertTableOfSize,
  toggleCodeBlockMerged,
} from '../commands/insertBlocks'
import { insertFootnote } from '../commands/insertFootnote'
import { insertDateOrJournalLink } from '../commands/insertJournalLink'
import { insertVideoLink } from '../commands/insertMedia'
import type { EditorSession } from '../editorSession'
import { toggleBulletListAndJoin, toggleOrderedListAndJoin } from '../joinLists'
import { editLink } from '../links'
import { insertPictures } from '../media/chooseMedia'
import { insertLibraryFile } from '../media/insertFiles'
import '../texts'

/**
 * One menu entry whose texts are already translated, so the list has to be built again when the
 * interface language changes.
 */
export interface SlashCommandItem {
  id: string
  label: string
  description: string
  icon: LucideIcon
  /** Heading under which the menu groups the entry. */
  category: string
  keywords: string[]
  /** Runs after the "/" and the query were deleted. */
  action(session: EditorSession): void
}

/**
 * Each name is also a text key: `slash.catLists` is the heading of the lists.
 */
type Category = 'catHeadings' | 'catLists' | 'catFormat' | 'catInline' | 'catInsert' | 'catAI'
/**
 * The keywords are one string with a space between them, which buildSlashCommandItems splits. A
 * single keyword therefore can't contain a space.
 */
type Entry = [id: DescribedTextIn<'slash'>, icon: LucideIcon, keywords: string, action: SlashCommandItem['action']]

/** The texts of each entry are `slash.<id>` and `slash.<id>Desc`. */
const entries: Record<Category, readonly Entry[]> = {
  catHeadings: [
    createHeadingEntry(1, Heading1, 'title 标题 一级'),
    createHeadingEntry(2, Heading2, 'subtitle 标题 二级'),
    createHeadingEntry(3, Heading3, '标题 三级'),
    createHeadingEntry(4, Heading4, '标题 四级'),
    createHeadingEntry(5, Heading5, '标题 五级'),
    createHeadingEntry(6, Heading6, '标题 六级'),
  ],
  catLists: [
    ['bulletList', List, 'ul bullet list 无序 列表', ({ editor }) => editor && toggleBulletListAndJoin(editor)],
    [
      'orderedList',
      ListOrdered,
      'ol ordered number 有序 编号 列表',
      ({ editor }) => editor && toggleOrderedListAndJoin(editor),
    ],
    ['taskList', ListTodo, 'todo task checkbox 待办 任务 复选', chainCommand((chain) => chain.toggleTaskList())],
  ],
  catFormat: [
    ['blockquote', Quote, 'quote blockquote 引用', chainCommand((chain) => chain.toggleBlockquote())],
    ['codeBlock', SquareCode, 'code codeblock 代码 代码块', toggleCodeBlockMerged],
    ['mermaid', Workflow, 'mermaid flowchart diagram graph 流程 流程图 图表', insertDecisionFlowchart],
    ['math', Sigma, 'math latex katex formula equation 公式 数学 方程', insertEmptyMathBlock],
    ['footnote', Superscript, 'footnote fn 脚注 注释 注解', insertFootnote],
    ['horizontalRule', Minus, 'hr divider separator 分割线 横线', insertDivider],
  ],
  catInline: [
    ['bold', Bold, 'bold strong 加粗 粗体', chainCommand((chain) => chain.toggleBold())],
    ['italic', Italic, 'italic em 斜体', chainCommand((chain) => chain.toggleItalic())],
    ['highlight', Highlighter, 'highlight mark 高亮 标记', chainCommand((chain) => chain.toggleHighlight())],
    [
      'strike',
      Strikethrough,
      'strike strikethrough del 删除 删除线 横线',
      chainCommand((chain) => chain.toggleStrike()),
    ],
    ['inlineCode', Code, 'code inline monospace 行内 代码', chainCommand((chain) => chain.toggleCode())],
    ['link', Link, 'link url hyperlink 链接 超链接', (session) => void editLink(session)],
  ],
  catInsert: [
    ['image', Image, 'image picture photo 图片 插图', insertPictures],
    ['attachmentLibrary', FileSearch, 'fj attachment file library 附件 文件 文件管理', insertLibraryFile],
    ['video', Film, 'video movie bilibili youtube mp4 视频 记录片', insertVideoLink],
    ['table', Table2, 'table grid 表格', (session) => insertTableOfSize(session, 3, 3)],
  ],
  catAI: [['ai', Sparkles, 'ai assistant write 写作 助手 智能', openAiAssistant]],
}

/** The whole menu in the interface language. */
export function buildSlashCommandItems(translate: (key: TextKey) => string): SlashCommandItem[] {
  // The texts are spread first, so the fields below win over equal names. Label, description and
  // category have to come from journalItemTexts, as nothing else sets them.
  const journalItems = JOURNAL_SLASH_ITEMS.map(
    (item): SlashCommandItem => ({
      ...journalItemTexts(item),
      id: item.id,
      icon: item.kind === 'timestamp' ? Clock : CalendarDays,
      keywords: item.keywords,
      // `void` drops the result, since an action returns nothing that the menu could wait for.
      action: (session) => void insertDateOrJournalLink(session, item),
    }),
  )
  // Object.keys gives the names in the order in which `entries` is written, so moving a category
  // there moves its group in the list. The cast is needed because Object.keys is typed as
  // string[].
  const editorItems = (Object.keys(entries) as Category[]).flatMap((category) =>
    entries[category].map(([id, icon, keywords, action]) => ({
      id,
      icon,
      action,
      keywords: keywords.split(' '),
      label: translate(`slash.${id}`),
      description: translate(`slash.${id}Desc`),
      category: translate(`slash.${category}`),
    })),
  )
  // This order also decides the order of search results, which filterSlashItems keeps except for
  // an exact id.
  return [...journalItems, ...editorItems]
}

/**
 * Must stay a function declaration: `entries` calls it while the module loads, when a const
 * further down would not be initialized yet. Level 2 gives the id `heading2` and the keywords "h2
 * heading subtitle 标题 二级", so "h2" finds it.
 */
function createHeadingEntry(level: 1 | 2 | 3 | 4 | 5 | 6, icon: LucideIcon, keywords: string): Entry {
  return [
    `heading${level}`,
    icon,
    `h${level} heading ${keywords}`,
    chainCommand((chain) => chain.toggleHeading({ level })),
  ]
}

/**
 * Finds the query, in upper or lower case, anywhere inside the label, the description, the id or
 * one keyword. The result may be empty, and `items` is not changed.
 */
export function filterSlashItems(items: readonly SlashCommandItem[], query: string): readonly SlashCommandItem[] {
  const lowerCaseQuery = query.toLowerCase()
  // Right after the "/" the query is empty, and the given array itself is returned, not a copy.
  if (!lowerCaseQuery) return items
  const matches = items.filter(({ id, label, description, keywords }) =>
    [label, description, id, ...keywords].some((text) => text.toLowerCase().includes(lowerCaseQuery)),
  )
  // An exact name comes first: "ai" also matches "daily".
  const exactMatch = matches.find(({ id }) => id.toLowerCase() === lowerCaseQuery)
  // For "ai" the entry with that id, which was built last, moves to the front and the others
  // follow in their old order. Without an exact id the matches stay as they are.
  return exactMatch ? [exactMatch, ...matches.filter((item) => item !== exactMatch)] : matches
}
