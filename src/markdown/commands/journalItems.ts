/*
 * Builds slash commands that insert the current date and time or a link to a journal. Each run
 * remembers the caret in the shared `anchors`, may wait for a date and for the journal, then
 * inserts at the remembered place and releases it.
 */
import type { EditorView } from '@codemirror/view'
import { CalendarDays, Clock } from 'lucide-react'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { getOrCreateJournal, journalLinkToastText } from '@/notes/journals/journals'
import {
  askForJournalDate,
  formatLocalDateTime,
  JOURNAL_SLASH_ITEMS,
  type JournalSlashItem,
  journalItemTexts,
  resolveJournalItemDateKey,
} from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'
import type { InsertAnchors } from '../shell/insertAnchors'
import type { MarkdownSlashItem } from './slashItems'
import '@/editor/texts'
import '@/notes/journals/texts'

/** Slash commands for links to journals. A link is inserted at the original caret even if the user continues typing. */
export function buildMarkdownJournalSlashItems(anchors: InsertAnchors): MarkdownSlashItem[] {
  return JOURNAL_SLASH_ITEMS.map((item) => ({
    ...journalItemTexts(item),
    id: item.id,
    icon: item.kind === 'timestamp' ? Clock : CalendarDays,
    keywords: item.keywords,
    run(view) {
      void runItem(view, anchors, item)
      return true
    },
  }))
}

async function runItem(view: EditorView, anchors: InsertAnchors, item: JournalSlashItem): Promise<void> {
  // Created before the first `await`, while the selection is still the one the command was started
  // with.
  const anchor = anchors.create(view.state.selection.main)
  function insert(text: string): boolean {
    if (anchors.insert(view, anchor, () => text)) return true
    toast.error(t('tiptap.attachmentInsertPositionLost'))
    return false
  }
  try {
    if (item.kind === 'timestamp') {
      insert(`${formatLocalDateTime()} `)
      return
    }
    const isPicked = item.kind === 'pick-journal-date'
    const dateKey = isPicked ? await askForJournalDate() : resolveJournalItemDateKey(item)
    // Without a date nothing is created or inserted, but `finally` still releases the anchor.
    if (!dateKey) return
    const journal = await getOrCreateJournal(dateKey)
    // By now the journal exists even if the insertion fails, in which case `insert` has already
    // shown the error.
    if (insert(`[[note:${journal.id}|${dateKey}]] `)) toast.success(journalLinkToastText(journal, dateKey))
    view.focus()
  } catch (error) {
    toast.error(messageOf(error, t('journal.failed')))
  } finally {
    anchors.release(anchor)
  }
}
