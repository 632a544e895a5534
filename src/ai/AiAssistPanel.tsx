import './panel.css'
import clsx from 'clsx'
import {
  AlignLeft,
  ArrowDownToLine,
  Check,
  Code,
  Copy,
  FoldVertical,
  Hash,
  Languages,
  Lightbulb,
  type LucideIcon,
  PencilLine,
  RefreshCw,
  Replace,
  RotateCcw,
  Sparkles,
  SpellCheck,
  TextCursorInput,
  UnfoldVertical,
  WandSparkles,
  X,
} from 'lucide-react'
import {
  type ReactNode,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { useCopy } from '@/platform/useCopy'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { CustomInstruction } from './CustomInstruction'
import type { AssistAction } from './text/prompts'
import { useAssistance } from './useAssistance'
import './texts'

interface AiAssistPanelProps {
  /** The text for the actions. If empty, they use the whole note, and "continue" uses the text before the caret. */
  selectedText: string
  fullText: string
  /** `false` if the answer can only be inserted after the selection. */
  isReplaceable?: boolean
  /** Returns the text from the beginning of the note to the caret. */
  textBefore(): string
  /** Replaces placeholders by readable names, for display. */
  readable?(text: string): string
  onInsert(text: string): void
  onReplace(text: string): void
  onClose(): void
  /** Position in pixels of the window. By default, the panel is centered. */
  position?: { top: number; left: number }
}

interface FrameHandle {
  /** Prevents the panel from closing when the user clicks in a dialog that it has opened. */
  keepOpenDuring<T>(showDialog: () => Promise<T>): Promise<T>
}

const assistActions: readonly { id: AssistAction; labelKey: TextKey; icon: LucideIcon }[] = [
  { id: 'continue', labelKey: 'ai.actionContinue', icon: TextCursorInput },
  { id: 'rewrite', labelKey: 'ai.actionRewrite', icon: RefreshCw },
  { id: 'polish', labelKey: 'ai.actionPolish', icon: WandSparkles },
  { id: 'shorten', labelKey: 'ai.actionShorten', icon: FoldVertical },
  { id: 'expand', labelKey: 'ai.actionExpand', icon: UnfoldVertical },
  { id: 'fix_grammar', labelKey: 'ai.actionFixGrammar', icon: SpellCheck },
  { id: 'translate_zh', labelKey: 'ai.actionTranslateZh', icon: Languages },
  { id: 'translate_en', labelKey: 'ai.actionTranslateEn', icon: Languages },
  { id: 'summarize', labelKey: 'ai.actionSummarize', icon: AlignLeft },
  { id: 'explain', labelKey: 'ai.actionExplain', icon: Lightbulb },
  { id: 'format_markdown', labelKey: 'ai.actionFormatMarkdown', icon: Hash },
  { id: 'format_code', labelKey: 'ai.actionFormatCode', icon: Code },
]

const highlightName = 'sorna-ai-selection'

/** The writing assistant. The note isn't changed until the user accepts the answer. */
export function AiAssistPanel({
  selectedText,
  fullText,
  isReplaceable = true,
  textBefore,
  readable: replacePlaceholders = identity,
  onInsert,
  onReplace,
  onClose,
  position,
}: AiAssistPanelProps) {
  const { t } = useTranslation()
  const [isCustomOpen, setCustomOpen] = useState(false)
  const [lastRun, setLastRun] = useState<{
    action: AssistAction
    instruction?: string
    clear?(): void
  } | null>(null)
  const assistant = useAssistance({ selectedText, fullText, textBefore })
  const { result, error, isLoading, usedContext: context } = assistant
  const hasAnswer = isLoading || result !== ''
  const isStart = !hasAnswer && !error
  const canReplace = isReplaceable && context?.source === 'selection' && context.isComplete

  const run = async (action: AssistAction, instruction?: string, clearDraft?: () => void) => {
    setLastRun({ action, instruction, clear: clearDraft })
    setCustomOpen(false)
    if (await assistant.run(action, instruction)) clearDraft?.()
  }

  const startOver = () => {
    setLastRun(null)
    setCustomOpen(false)
    assistant.reset()
  }

  const acceptAnswer = (apply: (text: string) => void, answer = result) => {
    apply(answer)
    onClose()
  }

  const label = assistActions.find(({ id }) => id === lastRun?.action)?.labelKey
  const frame = useRef<FrameHandle>(null)
  return (
    <PanelFrame
      ref={frame}
      onClose={onClose}
      position={position}
      title={label ? `${t('ai.assistant')} · ${t(label)}` : t('ai.assistant')}
    >
      {isStart && !isCustomOpen && (
        <section className="px-3.5 pb-2.5">
          <h3 className="ui-caption">{t(selectedText ? 'ai.selectedText' : 'aiAssist.note')}</h3>
          <p className="mt-0.5 line-clamp-3 whitespace-pre-line break-words text-secondary text-sm">
            {selectedText ? replacePlaceholders(selectedText.slice(0, 500)) : t('aiAssist.nothingSelected')}
          </p>
        </section>
      )}
      {!isStart && context && (
        <p className="ui-caption px-3.5 pb-1.5">
          {t(context.isComplete ? `aiAnswer.${context.source}` : `aiAnswer.${context.source}Part`)}
        </p>
      )}
      {isStart && !isCustomOpen && (
        <>
          <div className="grid grid-cols-2 gap-x-1 border-line border-t p-1.5">
            {assistActions.map(({ id, labelKey, icon: Icon }) => (
              <button key={id} type="button" onClick={() => run(id)} className="ui-menu-item pointer-coarse:min-h-11">
                <Icon aria-hidden className="text-tertiary" />
                {t(labelKey)}
              </button>
            ))}
          </div>
          <div className="border-line border-t p-1.5">
            <button type="button" onClick={() => setCustomOpen(true)} className="ui-menu-item pointer-coarse:min-h-11">
              <PencilLine className="text-tertiary" />
              {t('ai.customAction')}
            </button>
          </div>
        </>
      )}
      {isStart && isCustomOpen && (
        <CustomInstruction
          onSend={(instruction, clearDraft) => void run('custom', instruction, clearDraft)}
          onCancel={() => setCustomOpen(false)}
          keepPanelOpenDuring={(showDialog) => frame.current?.keepOpenDuring(showDialog) ?? showDialog()}
        />
      )}
      {hasAnswer && <Answer text={replacePlaceholders(result)} loading={isLoading} />}
      <ErrorLine text={error} className="mx-3.5 mb-3" />
      {error && !result && (
        <div className="flex items-center justify-between border-line border-t px-2.5 py-1.5">
          {lastRun && (
            <Button
              size="sm"
              icon={<RefreshCw />}
              onClick={() => run(lastRun.action, lastRun.instruction, lastRun.clear)}
            >
              {t('aiAssist.again')}
            </Button>
          )}
          <IconButton label={t('ai.retry')} size="md" onClick={startOver}>
            <RotateCcw />
          </IconButton>
        </div>
      )}
      {result && !isLoading && (
        <footer className="flex items-center gap-1 border-line border-t px-2.5 py-2">
          {canReplace && (
            <Button
              size="sm"
              icon={<Replace />}
              onClick={() => acceptAnswer(onReplace, restoreOuterWhitespace(selectedText, result))}
            >
              {t('ai.replace')}
            </Button>
          )}
          <Button
            size="sm"
            variant={canReplace ? 'ghost' : 'default'}
            icon={<ArrowDownToLine />}
            onClick={() => acceptAnswer(onInsert)}
          >
            {t('ai.insertAfter')}
          </Button>
          <CopyButton text={replacePlaceholders(result)} />
          <span className="flex-1" />
          <IconButton label={t('ai.retry')} onClick={startOver}>
            <RotateCcw />
          </IconButton>
        </footer>
      )}
    </PanelFrame>
  )
}

const identity = (text: string) => text

/** Restores the whitespace around the selected text, which models omit. */
function restoreOuterWhitespace(selected: string, answer: string): string {
  const [, leadingSpace = '', trailingSpace = ''] = /^(\s*)[\s\S]*?(\s*)$/.exec(selected) ?? []
  return leadingSpace + answer.trim() + trailingSpace
}

function Answer({ text, loading }: { text: string; loading: boolean }) {
  const { t } = useTranslation()
  const scroller = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the latest text
  useLayoutEffect(() => {
    const area = scroller.current
    if (area && loading) area.scrollTop = area.scrollHeight
  }, [text, loading])
  return (
    <div
      ref={scroller}
      aria-busy={loading}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: long answers can be scrolled with the keyboard
      tabIndex={0}
      className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-3.5 pb-3 -outline-offset-2"
    >
      {text ? (
        <p className="whitespace-pre-wrap break-words text-md text-primary leading-relaxed">
          {text}
          {loading && <i aria-hidden className="ml-0.5 inline-block h-4 w-0.5 animate-pulse bg-accent align-[-3px]" />}
        </p>
      ) : (
        <p role="status" className="flex items-center gap-2 py-2 text-tertiary">
          <Spinner />
          {t('ai.generating')}
        </p>
      )}
    </div>
  )
}

function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  return (
    <Button size="sm" variant="ghost" icon={isCopied ? <Check /> : <Copy />} onClick={() => void copy(text)}>
      {t(isCopied ? 'ai.copied' : 'ai.copy')}
    </Button>
  )
}

interface FrameProps {
  ref: Ref<FrameHandle>
  title: string
  position: AiAssistPanelProps['position']
  onClose(): void
  children: ReactNode
}

/** Places the panel below the selection, or at the bottom of the screen on phones. */
function PanelFrame({ ref, title, position, onClose, children }: FrameProps) {
  const { t } = useTranslation()
  const panel = useRef<HTMLDivElement>(null)
  const isDialogOpen = useRef(false)
  useLayer(true, onClose)
  useSelectionHighlight()
  useImperativeHandle(ref, () => ({
    keepOpenDuring: async (showDialog) => {
      isDialogOpen.current = true
      try {
        return await showDialog()
      } finally {
        isDialogOpen.current = false
      }
    },
  }))

  const closeOnOutsideClick = useEffectEvent(({ target }: PointerEvent) => {
    if (isDialogOpen.current || !(target instanceof Element)) return
    if (!panel.current?.contains(target) && !target.closest('[data-toasts]')) onClose()
  })

  useEffect(() => {
    panel.current?.focus({ preventScroll: true })
    document.addEventListener('pointerdown', closeOnOutsideClick, true)
    return () => document.removeEventListener('pointerdown', closeOnOutsideClick, true)
  }, [])
  return createPortal(
    <div
      ref={panel}
      role="dialog"
      aria-label={title}
      tabIndex={-1}
      style={
        position &&
        ({
          '--panel-top': `${Math.max(8, position.top)}px`,
          '--panel-left': `${Math.max(8, position.left)}px`,
        } as object)
      }
      className={clsx(
        'ai-panel ui-panel fixed z-popover flex max-h-[480px] w-[400px] max-w-[calc(100vw-16px)] animate-menu-in flex-col overflow-hidden outline-none',
        !position && 'ai-panel-centred',
      )}
    >
      <header className="flex shrink-0 items-center gap-2 py-2 pr-2 pl-3.5">
        <Sparkles className="size-4 shrink-0 text-accent-strong" />
        <h2 className="min-w-0 flex-1 truncate font-semibold text-md tracking-tight">{title}</h2>
        <IconButton label={t('common.close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">{children}</div>
    </div>,
    document.body,
  )
}

/** Keeps the selected text highlighted while a field of the panel has the focus. */
function useSelectionHighlight(): void {
  useLayoutEffect(() => {
    const selection = getSelection()
    if (typeof Highlight === 'undefined' || !selection?.rangeCount || selection.isCollapsed) return
    const range = selection.getRangeAt(0).cloneRange()
    const controller = new AbortController()
    const updateHighlight = () => {
      const isSelected = !selection.isCollapsed && selection.containsNode(range.startContainer, true)
      if (isSelected) CSS.highlights.delete(highlightName)
      else CSS.highlights.set(highlightName, new Highlight(range))
    }
    document.addEventListener('selectionchange', updateHighlight, { signal: controller.signal })
    return () => {
      controller.abort()
      CSS.highlights.delete(highlightName)
    }
  }, [])
}
