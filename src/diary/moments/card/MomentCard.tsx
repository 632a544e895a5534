/*
 * Shows one moment and replaces it in place with an editor while it is being changed. MomentCard
 * chooses between the two views and holds the focus and the delete confirmation, while the edited
 * text and files belong to the change from momentChange, outside these components. That lets the
 * editor close and return without losing text. After saving, MomentEditor hands the post to
 * onSaved, which drops the change, closes the editor and passes the post on to the parent.
 */
import clsx from 'clsx'
import { Pencil, Trash2, User } from 'lucide-react'
import { memo, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DiaryPost } from '@/api/routes/diary'
import { personalWorkspace } from '@/api/session'
import { useObservableValue } from '@/lib/observableValue'
import { RelativeTime } from '@/notes/RelativeTime'
import { Button } from '@/ui/Button'
import { onFirstClick } from '@/ui/onFirstClick'
import { MediaTiles, MomentControls } from '../composer/MomentControls'
import { MomentMarkdown } from '../MomentMarkdown'
import { MomentTextArea } from '../MomentTextArea'
import { momentMediaList } from '../media'
import { discardChange, hasUnsavedMomentChange, isBeingEdited, openMomentChange } from '../momentChange'
import { formatMomentTime } from '../momentTime'
import { momentMoodEmoji } from '../moods'
import { MomentImageGrid, MomentVideo } from './MomentMedia'
import '@/diary/texts'

interface MomentCardProps {
  item: DiaryPost
  workspaceId: string
  /**
   * When this turns false the editor closes, but the change isn't discarded.
   */
  mayEdit: boolean
  mayDelete: boolean
  onDelete(id: string): void
  onUpdate(post: DiaryPost): void
}

interface MomentEditorProps {
  item: DiaryPost
  workspaceId: string
  autoFocus: boolean
  onCancel(): void
  onEscape(): void
  onSaved(post: DiaryPost): void
}

const deleteConfirmDuration = 3000

/**
 * memo skips rendering while the props stay identical, so it helps only if the parent passes the
 * same item and callback references again.
 */
export const MomentCard = memo(function MomentCard({
  item,
  workspaceId,
  mayEdit,
  mayDelete,
  onDelete,
  onUpdate,
}: MomentCardProps) {
  const { t } = useTranslation()
  // Read at mount, so that a moment whose edit is still open starts with the editor instead of
  // flashing the plain card.
  const [isEditing, setEditing] = useState(() => mayEdit && isBeingEdited(item.id))
  /** The edit button moves the focus into the text, and gets it back afterwards. A restored edit doesn't take it. */
  const [focused, setFocused] = useState<'text' | 'editButton' | null>(null)
  // The first click only arms the delete button. Without a second one within 3000 ms it goes back
  // to normal, and the cleanup stops the timer if the card disappears earlier.
  const [isConfirmingDelete, setConfirmingDelete] = useState(false)
  // Continues editing after the right to write returns, unless the text was moved elsewhere in the meantime.
  useEffect(() => setEditing(mayEdit && isBeingEdited(item.id)), [mayEdit, item.id])
  useEffect(() => {
    if (!isConfirmingDelete) return
    const timer = setTimeout(() => setConfirmingDelete(false), deleteConfirmDuration)
    return () => clearTimeout(timer)
  }, [isConfirmingDelete])

  const openEditor = () => {
    setEditing(true)
    setFocused('text')
  }

  // Leaves the change alone, so that it can be continued later.
  const closeEditor = () => {
    setEditing(false)
    setFocused('editButton')
  }

  // For cancel, for a finished save and for Escape without unsaved changes. A change that isn't
  // discarded here would come back at the next edit.
  const endEditing = () => {
    discardChange(item.id)
    closeEditor()
  }

  // The right is checked here too, because the effect that resets isEditing runs only after the
  // render in which the right was lost.
  if (isEditing && mayEdit) {
    return (
      <MomentEditor
        item={item}
        workspaceId={workspaceId}
        autoFocus={focused === 'text'}
        onCancel={endEditing}
        // Escape never discards text: unsaved changes are restored when editing continues.
        onEscape={() => (hasUnsavedMomentChange(item.id) ? closeEditor() : endEditing())}
        onSaved={(post) => {
          // The card shows the item prop, so the new content appears only when the parent passes
          // the post back.
          endEditing()
          onUpdate(post)
        }}
      />
    )
  }
  const media = momentMediaList(item)
  const images = media.filter(({ type }) => type === 'image').map(({ id }) => id)
  // Only the first video gets a player, while all pictures go to the grid.
  const video = media.find(({ type }) => type === 'video')
  const isTeam = workspaceId !== personalWorkspace
  return (
    <article data-diary-id={item.id} className="ui-host animate-fade-in pb-5">
      {item.contentText && <MomentMarkdown content={item.contentText} />}
      <MomentImageGrid ids={images} />
      {video && <MomentVideo id={video.id} />}
      <footer className="flex h-8 items-center gap-2 text-sm text-tertiary">
        {item.mood && <span className="text-md">{momentMoodEmoji(item.mood)}</span>}
        <time dateTime={item.createdAt}>
          <RelativeTime value={item.createdAt} format={formatMomentTime} />
        </time>
        {item.creatorName && isTeam && (
          <span title={t('common.createdBy', { name: item.creatorName })} className="flex items-center gap-1">
            <span aria-hidden>·</span>
            <User className="size-3.5" />
            {item.creatorName}
          </span>
        )}
        <span className="flex-1" />
        {mayEdit && (
          <Button
            autoFocus={focused === 'editButton'}
            size="sm"
            variant="ghost"
            icon={<Pencil />}
            onClick={openEditor}
            className="ui-tools"
          >
            {t('diary.edit')}
          </Button>
        )}
        {mayDelete && (
          <Button
            size="sm"
            variant={isConfirmingDelete ? 'destructive' : 'ghost'}
            icon={<Trash2 />}
            onClick={isConfirmingDelete ? onFirstClick(() => onDelete(item.id)) : () => setConfirmingDelete(true)}
            className={clsx(!isConfirmingDelete && 'ui-tools')}
          >
            {t(isConfirmingDelete ? 'diary.confirmDelete' : 'diary.delete')}
          </Button>
        )}
      </footer>
    </article>
  )
})

function MomentEditor({ item, workspaceId, autoFocus, onCancel, onEscape, onSaved }: MomentEditorProps) {
  const { t } = useTranslation()
  // Runs on each render, so openMomentChange must return the same object while the change is open.
  // A new one each time would lose what has been typed.
  const unsentMoment = openMomentChange(item, workspaceId)
  const state = useObservableValue(unsentMoment)
  // Both flags only choose the hint on the save button, where a running upload wins over a failed
  // one. Whether the button is disabled depends on canSend.
  const isUploading = state.items.some(({ status }) => status === 'uploading')
  const hasFailed = state.items.some(({ status }) => status === 'error')

  // Shared by the button and the submit of the text area. If no post comes back, the editor stays
  // open.
  const save = async () => {
    const post = await unsentMoment.save()
    if (post) onSaved(post)
  }
  // Has the same data-diary-id as the plain card, so a lookup by that attribute finds the moment
  // in both views.
  return (
    <article data-diary-id={item.id} className="mb-5 rounded-card border border-line-strong bg-input">
      <p className="flex items-center gap-1.5 px-3.5 pt-2.5 text-sm text-tertiary">
        <Pencil className="size-3.5" />
        {t('diary.editing')}
      </p>
      <div className="px-3.5 pt-1 pb-1">
        <MomentTextArea
          autoFocus={autoFocus}
          value={state.text}
          placeholder={t('diary.editPlaceholder')}
          onChange={(text) => unsentMoment.change({ text })}
          onSubmit={save}
          onEscape={onEscape}
        />
        {/* Removed files stay on the server, because the moment shows them until the change is saved. */}
        <MediaTiles
          items={state.items}
          onRemove={(removed) => unsentMoment.remove(removed, false)}
          onRetry={unsentMoment.retryUpload}
        />
      </div>
      <div className="@container flex flex-wrap items-center gap-0.5 border-line border-t px-2 py-1.5">
        <MomentControls unsentMoment={unsentMoment} state={state} formKind="editor" />
        <span className="ml-auto flex gap-0.5">
          <Button size="sm" variant="ghost" disabled={state.isSending} onClick={onCancel}>
            {t('diary.cancel')}
          </Button>
          <Button
            size="sm"
            busy={state.isSending}
            disabled={!unsentMoment.canSend}
            title={isUploading ? t('diary.waitingUpload') : hasFailed ? t('diary.errorImagesHint') : undefined}
            onClick={save}
          >
            {t('diary.save')}
          </Button>
        </span>
      </div>
    </article>
  )
}
