/*
 * Lays out the knowledge chat: conversations, header, messages, folder choice and question field.
 * `useKnowledgeChat` supplies the state and the actions; it receives the `ask` function and the
 * scope chosen through `useScope`, and its result feeds the list, `Messages` and `Composer`. A
 * question reaches `chat.send` either from `Composer`, whose text lives in `chat.drafts`, or from
 * a suggestion in `EmptyChat`. The statistics and the folder choice react to the
 * `sorna:workspace-changed` event. On phones, the conversations open in a dialog instead of a
 * sidebar.
 */
import './chat.css'
import clsx from 'clsx'
import {
  ArrowUp,
  ChevronRight,
  CloudOff,
  Eraser,
  MessagesSquare,
  PanelLeftClose,
  PanelLeftOpen,
  Plus,
  RotateCcw,
  Sparkles,
  Square,
  X,
} from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { AiReference } from '@/api/records'
import type { KnowledgeStats } from '@/api/routes/ai'
import { on } from '@/lib/events'
import { isComposing } from '@/lib/isComposing'
import { useObservableValue } from '@/lib/observableValue'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { aiFailureText } from '../failure'
import { AiProfileSwitcher } from './AiProfileSwitcher'
import { ChatMessageItem, isAttachment } from './ChatMessageItem'
import { ConversationList } from './ConversationList'
import { downloadSource } from './downloadSource'
import { KnowledgeToolsSection } from './KnowledgeToolsSection'
import type { QuestionDrafts } from './questionDrafts'
import type { AskKnowledge, KnowledgeScope } from './receiveAnswer'
import { type KnowledgeChat, useKnowledgeChat } from './useKnowledgeChat'
import '../texts'

export interface KnowledgeChatProps {
  onClose(): void
  /**
   * If it is missing, `ChatMessageItem` gets no `onOpenNote`, and opening a reference to a note
   * does nothing.
   */
  onNavigateToNote?(noteId: string): void
  /** Notes in these folders can't be changed. */
  lockedNotebookIds?: ReadonlySet<string>
}

interface KnowledgeChatPanelProps extends KnowledgeChatProps {
  /**
   * Replaces the direct API call as the way to ask a question. The rest of the panel works the
   * same with either.
   */
  ask?: AskKnowledge
  /** On phones, shown below the title. */
  phoneContext?: ReactNode
  /** There is nothing to search, as explained above the chat. */
  isDimmed?: boolean
}

/**
 * Text keys, not questions: the translated text is both shown and sent, so the question is in the
 * language of the interface.
 */
const suggestions = ['aiChat.suggestRecent', 'aiChat.suggestSummary', 'aiChat.suggestTodo'] as const
/**
 * In pixels. A longer question scrolls inside its field.
 */
const maxInputHeight = 96
/**
 * One shared set, so that the default is the same object in every render. A `new Set()` in the
 * parameter list would differ each time.
 */
const noFolders: ReadonlySet<string> = new Set()

export function KnowledgeChatPanel({
  ask = askDirectly,
  onClose,
  onNavigateToNote,
  lockedNotebookIds = noFolders,
  phoneContext,
  isDimmed = false,
}: KnowledgeChatPanelProps) {
  const { t } = useTranslation()
  const isPhone = useIsPhone()
  // The sidebar starts open, but the dialog starts closed, since it would cover the chat.
  const [isListOpen, setListOpen] = useState(!isPhone)
  // Crossing the phone width resets the choice in both directions. Without this, an open sidebar
  // would turn into an open dialog when the window gets narrow.
  useEffect(() => setListOpen(!isPhone), [isPhone])
  const { stats, loadStats } = useKnowledgeStats()
  const scopeChoice = useScope()
  const chat = useKnowledgeChat(ask, scopeChoice.scope)
  const { conversations, activeId, messages, isAnswering } = chat

  // Built once, then placed in either the dialog or the sidebar.
  const list = (
    <ConversationList
      conversations={conversations}
      activeId={activeId}
      isAnswering={isAnswering}
      onOpen={(id) => {
        // On phones the dialog has to close, or it would hide the conversation just opened.
        chat.open(id)
        if (isPhone) setListOpen(false)
      }}
      onRename={chat.rename}
      onDelete={chat.removeConversation}
    />
  )
  // Appears in the page header and, on wide screens, also in the header of the open sidebar. Both
  // are disabled during an answer.
  const newConversationButton = (
    <IconButton
      label={t('aiChat.newConversation')}
      size={isPhone ? 'lg' : 'sm'}
      disabled={isAnswering}
      onClick={() => {
        if (isPhone) setListOpen(false)
        void chat.startConversation()
      }}
    >
      <Plus />
    </IconButton>
  )
  return (
    <section className="flex min-h-0 min-w-0 flex-1 bg-bg">
      {isPhone ? (
        <Dialog open={isListOpen} onOpenChange={setListOpen} title={t('aiChat.conversations')} size="sm">
          <div className="-mx-5">{list}</div>
        </Dialog>
      ) : (
        isListOpen && (
          <aside className="flex w-55 shrink-0 flex-col border-line border-r bg-surface">
            <header className="flex h-11 shrink-0 items-center pr-2 pl-4">
              <h2 className="flex-1 font-semibold text-md tracking-tight">{t('aiChat.conversations')}</h2>
              {newConversationButton}
            </header>
            <div className="min-h-0 flex-1 overflow-y-auto">{list}</div>
          </aside>
        )
      )}
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <PageHeader
          isColumn
          start={
            <IconButton
              label={t(isListOpen ? 'aiChat.collapseSidebar' : 'aiChat.expandSidebar')}
              size={isPhone ? 'lg' : 'sm'}
              aria-expanded={isListOpen}
              onClick={() => setListOpen(!isListOpen)}
            >
              {isPhone ? <MessagesSquare /> : isListOpen ? <PanelLeftClose /> : <PanelLeftOpen />}
            </IconButton>
          }
          title={t('aiChat.title')}
          detail={
            stats && !isPhone && <span className="text-sm">{t('aiChat.statsNotes', { count: stats.noteCount })}</span>
          }
          className="flex-wrap gap-y-1 border-line border-b md:py-1 md:pl-2.5"
        >
          {!isPhone && <AiProfileSwitcher />}
          <div className="flex shrink-0">
            {newConversationButton}
            {messages.length > 0 && (
              <IconButton
                label={t('aiChat.clearChat')}
                size={isPhone ? 'lg' : 'sm'}
                disabled={isAnswering}
                onClick={chat.clear}
              >
                <Eraser />
              </IconButton>
            )}
            <IconButton label={t('common.close')} size={isPhone ? 'lg' : 'sm'} onClick={onClose}>
              <X />
            </IconButton>
          </div>
        </PageHeader>
        {isPhone && phoneContext}
        <div className={clsx('flex min-h-0 flex-1 flex-col', isDimmed && 'opacity-60')}>
          <Messages
            chat={chat}
            onNavigateToNote={onNavigateToNote}
            emptyState={
              <EmptyChat
                stats={stats}
                onAsk={chat.send}
                tools={<KnowledgeToolsSection lockedNotebookIds={lockedNotebookIds} onImported={loadStats} />}
              />
            }
          />
          <div className="mx-auto w-full max-w-[768px] shrink-0 px-6 pb-[calc(var(--safe-area-bottom,0px)+8px)] max-md:px-4">
            <ScopeBar choice={scopeChoice} />
            <Composer drafts={chat.drafts} isAnswering={isAnswering} onSend={chat.send} onStop={chat.stop} />
          </div>
        </div>
      </div>
    </section>
  )
}

/**
 * Defined outside the component so that the default `ask` stays the same function between renders.
 * It looks up `api.aiAsk` only when a question is asked.
 */
const askDirectly: AskKnowledge = (...question) => api.aiAsk(...question)

/**
 * Loads on mount, after a change of workspace, and whenever a caller runs `loadStats`, as the
 * tools section gets it for `onImported`.
 */
function useKnowledgeStats() {
  const [stats, setStats] = useState<KnowledgeStats | null>(null)
  // A failed load is ignored on purpose of the empty handler: earlier numbers stay, and if there
  // are none, `stats` remains `null` and the numbers are left out.
  const loadStats = useCallback(() => {
    api.getKnowledgeStats().then(setStats, () => {})
  }, [])

  // What `on` returns becomes the cleanup of the effect, so the listener ends with the component.
  useEffect(() => {
    loadStats()
    return on('sorna:workspace-changed', loadStats)
  }, [loadStats])

  return { stats, loadStats }
}

/** The searched folder. It is ignored if it doesn't exist, for example after changing the workspace. */
function useScope() {
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  // The empty string stands for all folders.
  const [chosenId, setChosenId] = useState('')
  const [includeChildren, setIncludeChildren] = useState(true)
  useEffect(() => on('sorna:workspace-changed', () => setChosenId('')), [])
  // Checked in every render instead of being corrected in an effect, so no render ever uses an id
  // that isn't in `notebooks`. If the chosen folder is missing from the list for a moment, the
  // choice falls back to all folders and applies again once the folder is back.
  const notebookId = notebooks.some(({ id }) => id === chosenId) ? chosenId : ''
  // `null` means no restriction, in which case `includeChildren` has no effect. With a folder,
  // this is a new object in every render, so compare its fields rather than the object.
  const scope: KnowledgeScope | null = notebookId ? { notebookId, includeChildren } : null
  return { notebooks, notebookId, includeChildren, setChosenId, setIncludeChildren, scope }
}

/**
 * The select uses the value `all` where the state uses an empty string, and translates in both
 * directions. The checkbox appears only with a chosen folder, but its value is remembered while
 * hidden.
 */
function ScopeBar({ choice }: { choice: ReturnType<typeof useScope> }) {
  const { t } = useTranslation()
  const { notebooks, notebookId, includeChildren, setChosenId, setIncludeChildren } = choice
  return (
    <div className="flex min-h-9 flex-wrap items-center gap-x-2.5 gap-y-1 pb-1.5 text-sm text-tertiary">
      <span aria-hidden>
        {t('aiChat.knowledgeScope')}
        {t('common.colon')}
      </span>
      <Select
        aria-label={t('aiChat.knowledgeScope')}
        value={notebookId || 'all'}
        options={[
          { value: 'all', label: t('aiChat.scopeAll') },
          ...notebooks.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onValueChange={(value) => setChosenId(value === 'all' ? '' : value)}
        className="h-[26px]! w-37! px-2! text-sm! max-md:h-8!"
      />
      {notebookId && (
        <Checkbox checked={includeChildren} label={t('aiChat.includeChildren')} onCheckedChange={setIncludeChildren} />
      )}
    </div>
  )
}

interface MessagesProps {
  chat: KnowledgeChat
  onNavigateToNote?(noteId: string): void
  emptyState: ReactNode
}

/**
 * Shows the first that applies: messages, loading, a load error, the empty state. Messages come
 * first, so those already present stay visible during loading or after an error.
 */
function Messages({ chat, onNavigateToNote, emptyState }: MessagesProps) {
  const { t } = useTranslation()
  const { messages, isLoading, loadError, isAnswering } = chat
  // `undefined` for an empty list. If the last message is from the user and no answer is running,
  // the question has been left unanswered, and a button offers to ask it again.
  const last = messages.at(-1)
  const scrollProps = useAutoScroll(messages)
  // Lets the callbacks below keep the same identity for the life of the component and still reach
  // the current `chat` and `onNavigateToNote`. Reading those directly with empty dependencies
  // would freeze the values of the first render.
  const latest = useLatest({ chat, onNavigateToNote })
  const openNote = useCallback((noteId: string) => latest.current.onNavigateToNote?.(noteId), [])
  const openReference = useCallback(
    (reference: AiReference) => {
      // For a note, the id of the reference is the id of the note. An attachment is downloaded
      // instead, and a failure appears as a toast because nothing awaits this callback's result.
      if (!isAttachment(reference)) return openNote(reference.id)
      downloadSource(reference).catch((error) => toast.error(aiFailureText(error)))
    },
    [openNote],
  )

  // Passes the result of `chat.edit` back to the message, unlike the two callbacks below, which
  // discard theirs.
  const edit = useCallback((id: string, text: string) => latest.current.chat.edit(id, text), [])
  const regenerate = useCallback((id: string) => void latest.current.chat.regenerate(id), [])
  const remove = useCallback((id: string) => void latest.current.chat.remove(id), [])
  return (
    <div {...scrollProps} className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
      <div className="mx-auto flex min-h-full max-w-[768px] flex-col px-6 py-5 max-md:px-4">
        {messages.length > 0 ? (
          <>
            {messages.map((message) => (
              <ChatMessageItem
                key={message.id}
                message={message}
                isAnswering={isAnswering}
                onOpenReference={openReference}
                onOpenNote={onNavigateToNote && openNote}
                onEdit={edit}
                onRegenerate={regenerate}
                onDelete={remove}
              />
            ))}
            {last?.role === 'user' && !isAnswering && (
              <p className="mt-4 flex flex-wrap items-center gap-x-3 gap-y-1.5 text-tertiary md:pl-9">
                {t('aiMessage.unanswered')}
                <Button size="sm" variant="outline" icon={<RotateCcw />} onClick={() => void chat.answer(last.id)}>
                  {t('aiMessage.askAgain')}
                </Button>
              </p>
            )}
          </>
        ) : isLoading ? (
          <div className="grid flex-1 place-items-center text-tertiary">
            <Spinner label={t('common.loading')} className="size-5" />
          </div>
        ) : loadError ? (
          <EmptyState
            failed
            icon={<CloudOff />}
            title={loadError}
            action={<Button onClick={chat.reload}>{t('aiConversation.retry')}</Button>}
            className="flex-1"
          />
        ) : (
          emptyState
        )}
      </div>
    </div>
  )
}

/** Scrolls to new text unless the user has scrolled up. */
function useAutoScroll(messages: readonly { id: string }[]) {
  const ref = useRef<HTMLDivElement>(null)
  // Starts as `true`, so the first text is scrolled to. A ref is enough, since scrolling needs no
  // render.
  const isAtEnd = useRef(true)
  const count = useRef(0)
  // A layout effect scrolls before the browser paints, so new text isn't shown at the old position
  // first.
  useLayoutEffect(() => {
    const area = ref.current
    if (!area) return
    // An added message scrolls to the end even if the user has scrolled up. Going from 4 to 5
    // messages always scrolls; when the fifth merely grows, the count stays at 5 and `isAtEnd`
    // decides.
    const isNew = messages.length > count.current
    // Stored also when the list gets shorter, so that the next added message is recognized as new.
    count.current = messages.length
    if (isNew || isAtEnd.current) area.scrollTop = area.scrollHeight
  }, [messages])

  const onScroll = () => {
    const area = ref.current
    // Leaves some tolerance, so the user needn't hit the exact end. With a content height of 2000
    // and a visible height of 600, a position of 1370 leaves 30 pixels and counts as the end; 1300
    // leaves 100 and doesn't.
    if (area) isAtEnd.current = area.scrollHeight - area.scrollTop - area.clientHeight < 40
  }

  return { ref, onScroll }
}

interface EmptyChatProps {
  stats: KnowledgeStats | null
  onAsk(question: string): void
  tools: ReactNode
}

/**
 * A click on a suggestion asks at once, without putting the text into the question field.
 */
function EmptyChat({ stats, onAsk, tools }: EmptyChatProps) {
  const { t } = useTranslation()
  // The tools are mounted only while open, so closing the section discards any state held inside
  // them.
  const [isToolsOpen, setToolsOpen] = useState(false)
  // The values may be `undefined` here, but the list is rendered only once `stats` exists and
  // counts at least one note.
  const statistics = [
    ['aiChat.statNotes', stats?.noteCount],
    ['aiChat.statIndexed', stats?.ftsCount],
    ['aiChat.statNotebooks', stats?.notebookCount],
  ] as const
  return (
    <div className="my-auto flex flex-col items-center gap-5 py-4 text-center">
      <div>
        <Sparkles className="mx-auto mb-3 size-7 stroke-[1.4] text-accent-strong" />
        <p className="font-medium text-lg text-primary">{t('aiChat.empty')}</p>
        <p className="mt-0.5 text-tertiary">{t('aiChat.emptyHint')}</p>
      </div>
      {stats && stats.noteCount > 0 && (
        <dl className="flex gap-8">
          {statistics.map(([label, value]) => (
            <div key={label} className="flex flex-col-reverse">
              <dt className="text-tertiary text-xs">{t(label)}</dt>
              <dd className="font-semibold text-xl tabular-nums">{value}</dd>
            </div>
          ))}
        </dl>
      )}
      <section className="w-full max-w-110">
        <h2 className="ui-caption mb-1 text-left">{t('aiChat.trySuggestions')}</h2>
        {suggestions.map((key) => (
          <button
            key={key}
            type="button"
            onClick={() => onAsk(t(key))}
            className="flex w-full items-center border-line border-t px-1.5 py-2 text-left text-secondary -outline-offset-2 hover:bg-hover hover:text-primary pointer-coarse:py-3"
          >
            {t(key)}
          </button>
        ))}
      </section>
      <section className="w-full">
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={isToolsOpen}
          icon={<ChevronRight className={clsx('transition-transform', isToolsOpen && 'rotate-90')} />}
          onClick={() => setToolsOpen(!isToolsOpen)}
        >
          {t('aiChat.toolsSection')}
        </Button>
        {isToolsOpen && <div className="mt-2">{tools}</div>}
      </section>
    </div>
  )
}

interface ComposerProps {
  /**
   * Holds the unsent text outside `Composer`, so the field shows any change to it, not just
   * typing.
   */
  drafts: QuestionDrafts
  isAnswering: boolean
  onSend(question: string): void
  onStop(): void
}

function Composer({ drafts, isAnswering, onSend, onStop }: ComposerProps) {
  const { t } = useTranslation()
  const question = useObservableValue(drafts.text)
  const field = useRef<HTMLTextAreaElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the height follows the text
  useLayoutEffect(() => {
    const area = field.current
    if (!area) return
    // The height must be released first: `scrollHeight` is never less than the visible height, so
    // without this the field would grow but not shrink again.
    area.style.height = 'auto'
    // A content height of 60 gives 60 pixels; 140 is capped at 96.
    area.style.height = `${Math.min(area.scrollHeight, maxInputHeight)}px`
  }, [question])

  const send = () => {
    // The button can't send in these cases, but Enter still gets here, because a read-only field
    // receives key events. Trimming serves only as a test for an empty question; the text is sent
    // as typed.
    if (isAnswering || !question.trim()) return
    continueTyping(field.current)
    onSend(question)
  }
  // The hint about stopping is made invisible rather than removed, so it keeps its space and the
  // field doesn't jump when an answer starts or ends.
  return (
    <>
      <div className="flex items-end gap-2 rounded-xl border border-line-strong bg-input py-[3px] pr-1.5 pl-3.5 focus-within:border-accent focus-within:outline-1 focus-within:outline-accent">
        <textarea
          ref={field}
          rows={1}
          value={question}
          // `readOnly` instead of `disabled`, so that the field keeps the focus.
          readOnly={isAnswering}
          aria-disabled={isAnswering}
          aria-label={t('aiChat.placeholder')}
          placeholder={t('aiChat.placeholder')}
          onChange={(event) => drafts.setText(event.target.value)}
          onKeyDown={(event) => {
            // Shift+Enter is left to the browser and adds a line break, and an Enter during
            // composition goes to the input method.
            if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return
            // Runs before the checks in `send`, so plain Enter adds no line break even if nothing
            // can be sent.
            event.preventDefault()
            send()
          }}
          className="min-h-[38px] flex-1 resize-none bg-transparent py-[9px] text-md outline-none placeholder:text-tertiary aria-disabled:opacity-50"
        />
        {isAnswering ? (
          <button
            type="button"
            aria-label={t('aiConversation.stop')}
            title={t('aiConversation.stop')}
            onClick={onStop}
            className="mb-[3px] grid size-8 shrink-0 place-items-center rounded-full bg-danger-muted text-danger pointer-coarse:size-9"
          >
            <Square className="size-3 fill-current" />
          </button>
        ) : (
          <button
            type="button"
            aria-label={t('aiChat.send')}
            title={t('aiChat.send')}
            disabled={!question.trim()}
            onClick={send}
            className="mb-[3px] grid size-8 shrink-0 place-items-center rounded-full bg-accent-strong text-inverse disabled:bg-hover disabled:text-tertiary pointer-coarse:size-9"
          >
            <ArrowUp className="size-4" />
          </button>
        )}
      </div>
      <p className={clsx('mt-1.5 text-center text-tertiary text-xs', !isAnswering && 'invisible')}>
        {t('aiConversation.stopHint')}
      </p>
    </>
  )
}
