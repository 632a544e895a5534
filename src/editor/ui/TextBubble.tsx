/*
 * Draws the floating bar for selected text, from copying and selecting all to formats, links,
 * capture and AI. Some buttons are written out here and call their command directly; the others
 * come from the shared toolbar entries, so they behave as in the main toolbar. Entries that bring
 * their own `Menu` component are rendered as that component, the rest through EntryButton, which
 * draws nothing for an entry that isn't offered.
 */
import { Copy, ExternalLink, Phone, RemoveFormatting, TextSelect } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { clearInlineFormats } from '@/content/schema/textStyle'
import { copySelectionText, selectAllContent } from '../commands/selection'
import { useRichTextEditor } from '../editorContext'
import { openDetectedTarget } from '../links'
import { FloatingBar } from './FloatingBar'
import { useRegisterSelectionMenu } from './selectionMenus'
import { SelectionSlot } from './selectionSlot'
import { EntryButton, ToolbarButton, ToolbarDivider } from './ToolbarButton'
import {
  aiEntry,
  captureEntry,
  codeBlockEntry,
  inlineCodeEntry,
  linkEntry,
  markEntries,
  painterEntry,
  styleMenus,
} from './toolbarEntries'
import type { SelectionMenu } from './trackBubbleMenus'
import '../texts'

/**
 * Accepts only the text kind of selection menu. The width of 600 given to the bar is a fixed
 * assumption, not measured, so it doesn't follow when buttons are added or removed.
 */
export function TextBubble({ menu }: { menu: Extract<SelectionMenu, { kind: 'text' }> }) {
  const { t } = useTranslation()
  const { editor, session } = useRichTextEditor()
  // Set when there is something to open for the selection. A phone number gets its own icon, and
  // the button's title is the value itself.
  const { target } = menu
  useRegisterSelectionMenu()
  return (
    <FloatingBar position={menu} assumedWidth={600} label={t('editor.selectionTools')}>
      <ToolbarButton title={t('common.copy')} onClick={() => void copySelectionText(session)}>
        <Copy />
      </ToolbarButton>
      <ToolbarButton title={t('tiptap.selectAllText')} onClick={() => selectAllContent(session)}>
        <TextSelect />
      </ToolbarButton>
      {target && (
        <ToolbarButton title={target.value} onClick={() => void openDetectedTarget(target)}>
          {target.type === 'phone' ? <Phone /> : <ExternalLink />}
        </ToolbarButton>
      )}
      <ToolbarDivider />
      {markEntries.map((entry) => (
        <EntryButton key={entry.name} entry={entry} />
      ))}
      {[...styleMenus, painterEntry].map(({ name, Menu }) => (
        <Menu key={name} />
      ))}
      <ToolbarDivider />
      {[inlineCodeEntry, linkEntry, codeBlockEntry].map((entry) => (
        <EntryButton key={entry.name} entry={entry} />
      ))}
      <ToolbarButton title={t('tiptap.clearFormat')} onClick={() => clearInlineFormats(editor)}>
        <RemoveFormatting />
      </ToolbarButton>
      <ToolbarDivider />
      <EntryButton entry={captureEntry} />
      <EntryButton entry={aiEntry} />
      <SelectionSlot editor={editor} Button={ToolbarButton} />
    </FloatingBar>
  )
}
