/*
 * Inserts either the current time as plain text or a link to the journal of a chosen day. The time
 * goes in at once, whereas a link waits until the journal has been fetched or created, with an
 * anchor holding its place meanwhile.
 */
import { Fragment, Slice } from '@tiptap/pm/model'
import { noteLinkHref, noteLinkRel } from '@/content/noteLink'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { getOrCreateJournal, journalLinkToastText } from '@/notes/journals/journals'
import {
  askForJournalDate,
  formatLocalDateTime,
  type JournalSlashItem,
  resolveJournalItemDateKey,
} from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { insertAt, withInsertAnchor } from './insertMedia'
import '@/notes/journals/texts'

export async function insertDateOrJournalLink(session: EditorSession, item: JournalSlashItem): Promise<void> {
  if (item.kind === 'timestamp') {
    session.editor?.chain().focus().insertContent(`${formatLocalDateTime()} `).run()
    return
  }
  const isPicked = item.kind === 'pick-journal-date'
  const dateKey = isPicked ? await askForJournalDate() : resolveJournalItemDateKey(item)
  // No key, for instance when no date was picked, ends the command before an anchor or a journal
  // is created.
  if (dateKey) await insertJournalLink(session, dateKey)
}

/** Inserts a link to the journal of that day, after any text typed while the journal is loading. */
function insertJournalLink(session: EditorSession, dateKey: string): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    try {
      const journal = await getOrCreateJournal(dateKey)
      const { editor } = session
      // The editor is read again after the wait, because the note may have been closed while the
      // journal was loading.
      if (!editor || editor.isDestroyed) return
      const { schema } = editor
      const attrs = { href: noteLinkHref(journal.id), target: '_blank', rel: noteLinkRel('auto') }
      const link = schema.text(dateKey, [schema.mark('link', attrs)])
      // The space after the link carries no link mark, which separates the link from the text that
      // follows.
      const content = new Slice(Fragment.fromArray([link, schema.text(' ')]), 0, 0)
      if (insertAt(session, anchor, content)) toast.success(journalLinkToastText(journal, dateKey))
    } catch (error) {
      toast.error(messageOf(error, t('journal.failed')))
    }
  })
}
