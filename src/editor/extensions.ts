/*
 * Assembles the extension list of an editor from Tiptap's packages, the shared schema in
 * `content/` and the editor's own behaviour. The session goes only to the keyboard extension,
 * while the slash command bridge and the search extension are created anew with each call, so
 * editors don't share them. The import of `./texts` is there for its side effects.
 */
import type { Extensions } from '@tiptap/core'
import { TaskList } from '@tiptap/extension-list'
import { TextAlign } from '@tiptap/extension-text-align'
import { StarterKit } from '@tiptap/starter-kit'
import { code } from '@/content/schema/code'
import { link } from '@/content/schema/link'
import { tableCell, tableHeader } from '@/content/schema/tables'
import { highlight, textStyleExtras } from '@/content/schema/textStyle'
import { t } from '@/i18n'
import { belowText } from './belowText'
import { blockIds } from './blockIds'
import { mergeIntoList } from './commands/mergeIntoList'
import { toggleQuote } from './commands/toggleQuote'
import type { EditorSession } from './editorSession'
import { keepScrollOnPress } from './keepScrollOnPress'
import { indent } from './keyboard/indent'
import { createKeyboardExtension } from './keyboard/keyboardRules'
import { lineHeight } from './keyboard/lineHeight'
import { typeAfterSelectedNode } from './keyboard/typeAfterSelectedNode'
import { keepEditedLinkText } from './linkTitles/keepEditedLinkText'
import { markdownRules } from './markdownRules'
import { withTightMarks } from './markdownRules/tightMarks'
import {
  blockEmbed,
  callouts,
  codeBlock,
  footnoteDefinition,
  footnoteReference,
  image,
  mathBlock,
  mathInline,
  tableRow,
  taskItem,
  video,
} from './nodes'
import { placeholder } from './placeholder'
import { removedBlockCaret } from './removedBlockCaret'
import { createSearchReplaceExtension } from './search/searchReplace'
import { createSlashCommandsExtension, createSlashEventBridge } from './slash/slashCommands'
import { table } from './tables/table'
import { undoRedo } from './undoRedo'
import { blockHighlight } from './viewState/blockHighlight'
import './texts'

/**
 * Wraps each extension that the kit contributes in `withTightMarks`. The kit adds its marks
 * itself, so they can't be wrapped in the list below, as `code` and `highlight` are.
 */
const starterKit = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map(withTightMarks)
  },
})

/**
 * All extensions of the visible editor. The order matters: if two handle the same key or input rule, Tiptap calls the
 * one with the higher `priority` first, then the later one in this list. Nodes and marks have the same names as in the
 * headless schema in `content/`.
 */
export function editorExtensions(session: EditorSession): Extensions {
  // The kit's `code`, `codeBlock`, `link` and `undoRedo` are switched off because the list has its
  // own; with both, the same name would be registered twice. When adding an extension, check its
  // place: at equal priority, one placed after the kit handles a shared key before the kit does,
  // and one placed before it comes later.
  return [
    createKeyboardExtension(session),
    typeAfterSelectedNode,
    removedBlockCaret,
    starterKit.configure({
      code: false,
      codeBlock: false,
      heading: { levels: [1, 2, 3, 4, 5, 6] },
      link: false,
      listKeymap: false,
      trailingNode: false,
      undoRedo: false,
    }),
    undoRedo,
    withTightMarks(code),
    link.configure({
      openOnClick: false,
      // Addresses that start with "note:" are accepted without Tiptap's own check, which knows
      // only the usual schemes and would reject them. All others still depend on that check, so
      // "note:abc" passes here and "https:" addresses pass there.
      isAllowedUri: (address, { defaultValidate }) => address.startsWith('note:') || defaultValidate(address),
    }),
    keepEditedLinkText,
    placeholder,
    image.configure({ inline: true, allowBase64: true }),
    codeBlock,
    withTightMarks(highlight.configure({ HTMLAttributes: { class: 'highlight-mark' } })),
    TaskList.configure({ HTMLAttributes: { class: 'task-list' } }),
    taskItem.configure({
      nested: true,
      HTMLAttributes: { class: 'task-item' },
      a11y: { checkboxLabel: (node) => node.firstChild?.textContent || t('tiptap.taskList') },
    }),
    table,
    tableRow,
    tableHeader,
    tableCell,
    TextAlign.configure({ types: ['heading', 'paragraph'] }),
    mergeIntoList,
    toggleQuote,
    indent,
    lineHeight,
    blockIds,
    createSlashCommandsExtension(createSlashEventBridge()),
    ...markdownRules,
    mathInline,
    mathBlock,
    footnoteReference,
    footnoteDefinition,
    ...textStyleExtras,
    video,
    blockEmbed,
    callouts,
    belowText,
    blockHighlight,
    keepScrollOnPress,
    createSearchReplaceExtension(),
  ]
}
