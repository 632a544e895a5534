/*
 * Lists the conversations and lets the user open, rename or delete each one. The data and the
 * actions belong to the parent; a row only remembers whether it is being renamed. While it is,
 * `RenameField` takes the place of its buttons, and the result of `onRename` travels back through
 * `onEnd` to decide whether the field closes.
 */
import clsx from 'clsx'
import { MessageSquare, PencilLine, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiConversation } from '@/api/routes/ai'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import '../texts'

interface ConversationListProps {
  /** `null` until loaded. */
  conversations: readonly AiConversation[] | null
  activeId: string | undefined
  /**
   * Disables only the delete buttons; opening and renaming stay possible during an answer.
   */
  isAnswering: boolean
  onOpen(id: string): void
  /** Returns `false` if the server rejects the name; it then stays in its field. */
  onRename(id: string, title: string): Promise<boolean>
  onDelete(id: string): void
}

/**
 * `rest` carries `isAnswering` and the callbacks to the rows unchanged.
 */
export function ConversationList({ conversations, activeId, ...rest }: ConversationListProps) {
  const { t } = useTranslation()
  // Not loaded and empty are kept apart, so that the text about having no conversations doesn't
  // appear during loading.
  if (!conversations) return null
  if (conversations.length === 0) return <p className="px-4 py-2 text-tertiary">{t('aiChat.noConversations')}</p>
  return (
    <ul className="flex flex-col gap-px px-2 pb-2">
      {conversations.map((conversation) => (
        <ConversationListRow
          key={conversation.id}
          conversation={conversation}
          active={conversation.id === activeId}
          {...rest}
        />
      ))}
    </ul>
  )
}

interface RowProps extends Omit<ConversationListProps, 'conversations' | 'activeId'> {
  conversation: AiConversation
  active: boolean
}

function ConversationListRow({ conversation, active, isAnswering, onOpen, onRename, onDelete }: RowProps) {
  const { t } = useTranslation()
  const [isRenaming, setRenaming] = useState(false)
  const { id, title } = conversation
  if (isRenaming) {
    return (
      <li>
        <RenameField
          title={title}
          onEnd={async (next) => {
            // `null` closes the field without calling `onRename`. After `false`, the row stays in
            // renaming mode, and the same result tells the field to accept another attempt.
            const canClose = next === null || (await onRename(id, next))
            if (canClose) setRenaming(false)
            return canClose
          }}
        />
      </li>
    )
  }
  return (
    <li
      className={clsx(
        'ui-host flex h-[30px] items-center rounded-button pr-0.5 pointer-coarse:h-11',
        active ? 'bg-active' : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={active}
        onClick={() => onOpen(id)}
        className={clsx(
          'flex h-full min-w-0 flex-1 items-center gap-2 rounded-button pl-2 text-left -outline-offset-2',
          active ? 'font-medium text-primary' : 'text-secondary',
        )}
      >
        <MessageSquare className="size-3.5 shrink-0 text-faint" />
        <span className="truncate">{title || t('aiChat.untitledConversation')}</span>
      </button>
      <span
        className={clsx(
          'ui-tools sr-only flex shrink-0 with-tools:not-sr-only [&_svg]:size-[13px]!',
          // On touch screens, the buttons of the open conversation are visible.
          active && 'pointer-coarse:not-sr-only',
        )}
      >
        <IconButton label={t('aiChat.renameConversation')} onClick={() => setRenaming(true)}>
          <PencilLine />
        </IconButton>
        <IconButton label={t('aiChat.deleteConversation')} danger disabled={isAnswering} onClick={() => onDelete(id)}>
          <Trash2 />
        </IconButton>
      </span>
    </li>
  )
}

/** Calls `onEnd` with the title, or `null` after Escape. The field stays open until `onEnd` returns `true`. */
function RenameField({ title, onEnd }: { title: string; onEnd(title: string | null): Promise<boolean> }) {
  const { t } = useTranslation()
  // Enter, Escape and leaving the field can overlap: if the focus leaves while a save started by
  // Enter is still running, the second call must not save again. A ref takes effect at once,
  // whereas state would change only with the next render.
  const isFinishing = useRef(false)
  const finish = async (next: string | null) => {
    if (isFinishing.current) return
    isFinishing.current = true
    // `false` unlocks the field for another try. `true` keeps it locked, so a late blur while the
    // field is being removed does nothing.
    isFinishing.current = await onEnd(next)
  }

  const layer = useFieldLayer(true, () => void finish(null))
  return (
    <Input
      autoFocus
      aria-label={t('aiChat.renameConversation')}
      defaultValue={title}
      onFocus={(event) => {
        layer.onFocus()
        // With the whole title selected, typing replaces it.
        event.currentTarget.select()
      }}
      onBlur={(event) => {
        // Leaving the field saves its text just as Enter does; only `null` discards it.
        layer.onBlur()
        void finish(event.currentTarget.value)
      }}
      onKeyDown={(event) => {
        // An Enter that confirms an input method's composition belongs to the text and must not
        // end the renaming.
        if (event.key === 'Enter' && !isComposing(event.nativeEvent)) void finish(event.currentTarget.value)
      }}
      className="h-[30px] pointer-coarse:h-11"
    />
  )
}
