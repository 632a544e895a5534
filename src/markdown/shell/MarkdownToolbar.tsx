/*
 * Draws the buttons above a note's text: editing tools, undo and redo, and the choice of view
 * mode. `CompactToolbar` and `ExpandedToolbar` take the same props and are shown or hidden by CSS
 * widths, so both can be mounted at once, with `isMoreOpen` held by the parent. A click fetches
 * the editor through `getView`, then runs a command on it or hands a tool name to `onTool`.
 * `ReadOnlyToolbar` offers nothing but the view modes.
 */
import type { EditorView } from '@codemirror/view'
import clsx from 'clsx'
import { ChevronDown, Columns2, Eye, type LucideIcon, PenLine, Redo2, Sparkle, Undo2 } from 'lucide-react'
import { Fragment, type MouseEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { useIsOffered } from '@/editor/guestWriting'
import { trackToolbarHeight } from '@/editor/ui/toolbarHeight'
import type { TextKey } from '@/i18n'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { focusAfterClick, type MarkdownCommand } from '../commands/formatting'
import type { TextSource } from '../source/createView'
import { keepSelectedText } from '../source/formattedSelection'
import { compactEntries, type ToolbarEntry, type ToolKind, toolbarGroups } from './toolbarEntries'
import { type MarkdownViewMode, viewModes } from './viewMode'
import '@/editor/texts'

interface ToolbarProps {
  /**
   * Called on each click rather than at render. While it returns null, undo, redo and editor
   * commands do nothing.
   */
  getView(): EditorView | null
  source: Pick<TextSource, 'undo' | 'redo'>
  viewMode: MarkdownViewMode
  onViewModeChange(mode: MarkdownViewMode): void
  /**
   * Receives the entries whose action is a name instead of a command, even if there is no editor
   * yet.
   */
  onTool(kind: ToolKind): void
  /** On phones, whether the second row is open. */
  isMoreOpen: boolean
  onMoreChange(open: boolean): void
  isGuest: boolean
}

/**
 * The `Record` type makes a new view mode without an icon a compile error.
 */
const modeIcons: Record<MarkdownViewMode, LucideIcon> = {
  source: PenLine,
  live: Sparkle,
  preview: Eye,
  split: Columns2,
}

/** The toolbar on phones: the most important buttons and "More". */
export function CompactToolbar({ isMoreOpen, onMoreChange, ...props }: ToolbarProps) {
  const { t } = useTranslation()
  // In the preview, the entries are left out. Below `sm`, "More" disappears as well, because the
  // second row is hidden there in that mode.
  return (
    <div
      ref={trackToolbarHeight}
      data-markdown-mobile-toolbar="compact"
      role="toolbar"
      onMouseDown={keepFocus}
      onMouseUp={keepFocus}
      className="sticky top-0 z-10 flex flex-none items-center gap-px border-b bg-bg px-2 py-0.5 md:hidden"
    >
      <HistoryButtons {...props} size="lg" />
      <Divider />
      <SourcePreviewButtons {...props} size="lg" />
      {(props.viewMode === 'preview' ? [] : compactEntries).map((entry) => (
        <EntryButton key={entry.name} entry={entry} size="lg" {...props} />
      ))}
      <IconButton
        label={t('common.more')}
        size="lg"
        aria-expanded={isMoreOpen}
        onClick={() => onMoreChange(!isMoreOpen)}
        className={clsx('ml-auto', props.viewMode === 'preview' && 'max-sm:hidden')}
      >
        <ChevronDown className={clsx('transition-transform', isMoreOpen && 'rotate-180')} />
      </IconButton>
    </div>
  )
}

/** Keeps the caret and the on-screen keyboard when a button is clicked. On Linux, the middle button would paste. */
export const keepFocus = (event: MouseEvent) => event.preventDefault()

/** The complete toolbar. On phones, it contains the buttons missing in the first row. */
export function ExpandedToolbar({ isMoreOpen, onMoreChange, ...props }: ToolbarProps) {
  const { t } = useTranslation()
  // When opened on phones, this row is positioned absolutely over the content and takes no space
  // in the layout, so it doesn't get the `trackToolbarHeight` ref. The divider before the first
  // group is hidden on phones together with the history buttons it would separate.
  return (
    <div
      ref={isMoreOpen ? undefined : trackToolbarHeight}
      data-markdown-mobile-toolbar="expanded"
      role="toolbar"
      onMouseDown={keepFocus}
      onMouseUp={keepFocus}
      className={clsx(
        '@container flex-none items-start gap-2 border-b bg-bg px-3 py-1 md:sticky md:top-0 md:z-10 md:flex md:border-t',
        isMoreOpen
          ? 'max-md:absolute max-md:inset-x-0 max-md:top-11 max-md:z-10 max-md:flex max-md:max-h-[38vh] max-md:overflow-y-auto max-md:shadow-floating'
          : 'max-md:hidden',
        // In the preview, only the view modes remain, which phones have in the first row.
        props.viewMode === 'preview' && 'max-sm:hidden',
      )}
    >
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-px">
        <span className="contents max-md:hidden">
          <HistoryButtons {...props} />
        </span>
        {groupsFor(props.viewMode).map((group, index) => (
          <Fragment key={group[0]?.name}>
            <span className={clsx('contents', index === 0 && 'max-md:hidden')}>
              <Divider />
            </span>
            {group.map((entry) => (
              <span key={entry.name} className={clsx('contents', compactEntries.includes(entry) && 'max-md:hidden')}>
                {/* Closes the second row, because the find bar opens in its place. */}
                <EntryButton entry={entry} {...props} onRun={() => entry.name === 'find' && onMoreChange(false)} />
              </span>
            ))}
          </Fragment>
        ))}
        <IconButton
          label={t('markdown.view.live')}
          pressed={props.viewMode === 'live'}
          onClick={() => {
            // A toggle: `live` goes back to `source`, and every other mode goes to `live`. The
            // button exists only below `sm`, where `ViewChoice` is hidden and the first row has
            // just `source` and `preview`.
            props.onViewModeChange(props.viewMode === 'live' ? 'source' : 'live')
            onMoreChange(false)
          }}
          className="ml-auto sm:hidden"
        >
          <Sparkle />
        </IconButton>
      </div>
      <ViewChoice
        viewMode={props.viewMode}
        onViewModeChange={(mode) => {
          // Between `sm` and `md`, this choice is visible inside the open second row, so choosing
          // a mode also closes that row.
          props.onViewModeChange(mode)
          onMoreChange(false)
        }}
      />
    </div>
  )
}

type ViewChoiceProps = Pick<ToolbarProps, 'viewMode' | 'onViewModeChange'>

/** For notes that can't be edited. On phones, only users who may comment have it: they select text in the source. */
export function ReadOnlyToolbar({ isCommenter, ...props }: ViewChoiceProps & { isCommenter: boolean }) {
  // Two forms of the same choice: below `sm` the two large buttons, and from `sm` on `ViewChoice`,
  // which hides itself on narrower screens.
  return (
    <div
      role="toolbar"
      className={clsx(
        '@container flex flex-none justify-end border-y bg-bg px-3 py-1 max-md:border-t-0 max-md:px-2 max-md:py-0.5',
        !isCommenter && 'max-sm:hidden',
      )}
    >
      <span className="flex gap-px sm:hidden">
        <SourcePreviewButtons {...props} size="lg" />
      </span>
      <ViewChoice {...props} />
    </div>
  )
}

function ViewChoice({ viewMode, onViewModeChange }: ViewChoiceProps) {
  const { t } = useTranslation()
  return (
    <SegmentedChoice
      look="raised"
      small
      value={viewMode}
      options={viewModes.map((mode) => {
        const Icon = modeIcons[mode]
        return {
          value: mode,
          label: <span className="@max-4xl:sr-only">{t(`markdown.view.${mode}`)}</span>,
          icon: <Icon />,
          title: t(`markdown.view.${mode}`),
          ...(mode === 'live' && { 'data-sorna-markdown-live': '1' }),
        }
      })}
      onChange={onViewModeChange}
      className="flex-none max-sm:hidden"
    />
  )
}

/** No formatting buttons in the preview, because the caret isn't visible there. */
const groupsFor = (mode: MarkdownViewMode) => (mode === 'preview' ? [] : toolbarGroups)

/**
 * Undo and redo come from the text source instead of being imported, so the caller decides which
 * history they act on.
 */
function HistoryButtons({ getView, source, size }: Pick<ToolbarProps, 'getView' | 'source'> & { size?: 'lg' }) {
  const { t } = useTranslation()
  // Returns the click handler, so the editor is looked up when the button is used. The command
  // runs first, because the two calls after it work on the selection it leaves behind.
  const run = (command: MarkdownCommand) => () => {
    const view = getView()
    if (!view) return
    command(view)
    keepSelectedText(view)
    focusAfterClick(view)
  }
  return (
    <>
      <IconButton label={t('tiptap.undo')} size={size} onClick={run(source.undo)}>
        <Undo2 />
      </IconButton>
      <IconButton label={t('tiptap.redo')} size={size} onClick={run(source.redo)}>
        <Redo2 />
      </IconButton>
    </>
  )
}

/**
 * For narrow screens. `live` and `split` have no button here, so neither button is pressed in
 * those modes.
 */
function SourcePreviewButtons({ viewMode, onViewModeChange, size }: ViewChoiceProps & { size?: 'lg' }) {
  const { t } = useTranslation()
  return (['source', 'preview'] as const).map((mode) => {
    const Icon = modeIcons[mode]
    return (
      <IconButton
        key={mode}
        label={t(`markdown.view.${mode}`)}
        size={size}
        pressed={viewMode === mode}
        onClick={() => onViewModeChange(mode)}
      >
        <Icon />
      </IconButton>
    )
  })
}

/**
 * One tool button, also used by the selection bubble. An entry without a `labelKey` takes it from
 * its name: `find` would give `tiptap.find`. An icon given as a string is shown as bold text.
 */
export function EntryButton({
  entry: { name, labelKey = `tiptap.${name}` as TextKey, icon: Icon, action },
  getView,
  onTool,
  onRun,
  size,
  isGuest,
}: Pick<ToolbarProps, 'getView' | 'onTool' | 'isGuest'> & {
  entry: ToolbarEntry
  size?: 'lg'
  onRun?(): void
}) {
  const { t } = useTranslation()
  const isOffered = useIsOffered(name, isGuest)
  const run = () => {
    const view = getView()
    // A string names a tool for the parent to open and needs no editor here. A function is an
    // editor command and is skipped without a view.
    if (typeof action === 'string') onTool(action)
    else if (view) action(view)
    // A new table offers its first title for replacement.
    if (view && name !== 'insertTable') keepSelectedText(view)
    // Runs last and even without an editor, so `find` closes the second row in that case too.
    onRun?.()
  }

  if (!isOffered) return null
  return (
    <IconButton label={t(labelKey)} size={size} onClick={run}>
      {typeof Icon === 'string' ? (
        <span className={size === 'lg' ? 'font-semibold text-md' : 'font-semibold text-sm'}>{Icon}</span>
      ) : (
        <Icon />
      )}
    </IconButton>
  )
}

function Divider() {
  return <i className="mx-[5px] h-[18px] w-px flex-none bg-line" />
}
