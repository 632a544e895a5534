/*
 * Decides which single notice, if any, stands above a note, and which buttons go with it. `notice`
 * tests the conditions in order of precedence, and the first that applies wins. The last of them,
 * the length, is expensive to measure, so `checkLength` keeps its latest result at module level
 * between renders.
 */
import { useTranslation } from 'react-i18next'
import { type Note, rightsOn } from '@/api/records'
import { decideEditorRuntime, isNearlyTooLong } from '@/content/runtime/decideEditorRuntime'
import { toolbarHeight } from '@/editor/ui/toolbarHeight'
import { announce } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { useAreNotesOff } from '@/workspace/NotesOff'
import type { NoteController } from './controller'
import { getEditorKind } from './editorMode'
import { detectSplitLevel } from './headingSplit/splitLevel'
import { isFullHtmlDocument } from './html/htmlNote'
import type { NoteActions } from './noteActions'
import { openNotePanel } from './openNotePanel'
import './texts'

/**
 * The label also serves as React key, so the labels within one notice must differ.
 */
type NoticeAction = [label: string, take: () => unknown]

interface NoteNoticeProps {
  note: Note
  controller: NoteController
  actions: NoteActions
}

/**
 * No `limit` means that the note is short enough. `canSplit` is true only together with a limit.
 */
interface LengthCheck {
  limit?: 'near' | 'passed'
  canSplit: boolean
}

const belowLimit: LengthCheck = { canSplit: false }
/**
 * Shared by all notices and remembers one note only, so showing another long note measures again.
 */
let lastCheck = { ...belowLimit, noteId: '', length: 0 }

/** Says above the title why a note is read-only or near its size limit, and warns while text can't be stored. */
export function NoteNotice({ note, controller, actions }: NoteNoticeProps) {
  const { t } = useTranslation()
  // The split dialog works only for the note in the main editor.
  const isInMainEditor = useAppValue(({ activeNote }) => activeNote?.id === note.id)
  const currentToolbarHeight = useObservableValue(toolbarHeight)
  const areNotesOff = useAreNotesOff()
  // Returns the text followed by its buttons, or null for no notice. The order matters: a locked
  // note in the trash offers restoring, not unlocking.
  const notice = (): [text: string, ...NoticeAction[]] | null => {
    if (areNotesOff) return [t('workspaceSwitcher.notesOff')]
    if (note.isTrashed) {
      const restore: NoticeAction = [t('pane.restore'), actions.restore]
      return [t('pane.inTrash'), ...(rightsOn(note).mayMove ? [restore] : [])]
    }
    // The bar is given the current toolbar height for a locked note only.
    if (note.isLocked) return [t('pane.isLocked'), [t('pane.unlock'), actions.toggleLock]]
    if (controller.isHtmlView) {
      const banner = isFullHtmlDocument(note.content) ? 'fullPageBanner' : 'banner'
      return [t(`editor.htmlPreview.${banner}`), [t('editor.htmlPreview.switchToEdit'), controller.toggleHtmlView]]
    }
    const { limit, canSplit } = checkLength(note)
    // Only notes in the rich text editor get this warning, as its remedy is converting to
    // Markdown.
    if (!limit || getEditorKind(note) !== 'tiptap') return null
    const split: NoticeAction = [t('pane.splitDocument'), () => openNotePanel(note.id, 'split')]
    const convert = () =>
      announce('sorna:request-note-format-conversion', { noteId: note.id, targetFormat: 'markdown' })
    return [
      t(limit === 'passed' ? 'pane.tooLong' : 'pane.nearlyTooLong'),
      ...(canSplit && isInMainEditor ? [split] : []),
      [t('pane.convertToMarkdown'), convert],
    ]
  }

  // Without a notice `text` is undefined and the bar is left out. Buttons appear only if the
  // controller says the note is writable, but the text is shown regardless.
  const [text, ...buttons] = notice() ?? []
  return (
    <>
      {controller.hasUnstoredText && (
        <ErrorLine text={t('pane.textNotKept')} className="mx-5 my-1.5 shrink-0 max-md:mx-4" />
      )}
      {text && (
        <div
          role="status"
          style={{ minHeight: note.isLocked ? currentToolbarHeight : undefined }}
          className="flex shrink-0 flex-wrap items-center gap-x-3 gap-y-1 border-line border-b bg-hover px-5 py-1 text-secondary max-md:px-4"
        >
          <span className="min-w-0 flex-1 basis-52">{text}</span>
          {controller.isWritable && (
            <span className="flex gap-2">
              {buttons.map(([label, onClick]) => (
                <Button key={label} size="sm" variant="outline" onClick={onClick}>
                  {label}
                </Button>
              ))}
            </span>
          )}
        </div>
      )}
    </>
  )
}

/** Measuring long text is slow, so it is repeated only after larger changes, more often near the limit. */
function checkLength(note: Note): LengthCheck {
  const { id, content } = note
  // Shorter notes are never measured, and `lastCheck` remains untouched.
  if (content.length < 500_000) return belowLimit
  // A note measured at 600,000 characters without a limit is measured again above 620,000 or below
  // 580,000. Once a limit was found, a change of more than 2000 is enough, so the notice soon
  // disappears when text is deleted.
  const minChange = lastCheck.limit ? 2000 : 20_000
  if (lastCheck.noteId !== id || Math.abs(lastCheck.length - content.length) > minChange) {
    const { mode, profile } = decideEditorRuntime({ content })
    const limit = mode === 'emergency-readonly' ? 'passed' : isNearlyTooLong(profile) ? 'near' : undefined
    // Headings are examined only if there is a limit, since splitting isn't offered otherwise.
    const canSplit = !!limit && detectSplitLevel(note) !== null
    lastCheck = { noteId: id, length: content.length, canSplit, ...(limit && { limit }) }
  }
  return lastCheck
}
