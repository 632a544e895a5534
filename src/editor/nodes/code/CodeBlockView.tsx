/*
 * Renders a code block in the editor: a toolbar, the editable code and, for Mermaid code, a
 * diagram that can take its place. The language is an attribute of the node and is changed through
 * the node view, whereas folding is local state and the choice between diagram and source is read
 * from the node and its decorations. The toolbar and its popups are built in stages, as hover,
 * focus or a click calls for them. Both popups show a `ChoiceList`, whose choice is applied before
 * the popup closes.
 */
import clsx from 'clsx'
import {
  Check,
  ChevronDown,
  ChevronsDownUp,
  ChevronsUpDown,
  Code,
  Copy,
  Eye,
  type LucideIcon,
  Palette,
  Pilcrow,
} from 'lucide-react'
import { type ComponentProps, type MouseEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isMermaidLanguage } from '@/content/diagrams'
import { normalizeCodeLanguage } from '@/content/runtime/codeLanguageLabel'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { isEditorCapabilityEnabled } from '@/content/runtime/runtimeState'
import { useObservableValue } from '@/lib/observableValue'
import { useCopy } from '@/platform/useCopy'
import { Popover } from '@/ui/Popover'
import { editableState } from '../../editableState'
import { isEditorWritable } from '../../isEditorWritable'
import { clampIndent } from '../../keyboard/indent'
import type { NodeViewProps } from '../componentNodeView'
import { ChoiceList } from './ChoiceList'
import { listCodeLanguages } from './codeLanguages'
import { CODE_BLOCK_THEMES, setCodeBlockTheme, useCodeBlockTheme } from './codeThemes'
import { DeferredMermaidView } from './DeferredMermaidView'
import { dissolveCodeBlock } from './dissolveCodeBlock'
import { isShownAsDiagram, toggleSource } from './renderedDiagrams'
import '@/editor/texts'

export function CodeBlockView(view: NodeViewProps) {
  const { t } = useTranslation()
  const { node } = view
  // A missing or empty attribute is treated as `auto`; the language picker stores null for that
  // choice.
  const language: string = node.attrs.language || 'auto'
  const isDiagram = isMermaidLanguage(language)
  const code = node.textContent
  // Lives only as long as this view and isn't written to the note. It has no effect on diagrams,
  // whose toggle switches between source and preview instead.
  const [isFolded, setFolded] = useState(false)
  const hidesSource = isShownAsDiagram(node, view.decorations)
  /** In very long notes with hundreds of code blocks, the toolbar is rendered on first hover or focus. */
  const [tools, setTools] = useState<'none' | 'shown' | 'focused'>(() =>
    isEditorCapabilityEnabled('rich-node-toolbars') ? 'shown' : 'none',
  )
  const pre = useRef<HTMLElement>(null)

  useEffect(() => {
    // The `code` element isn't rendered by this component but looked up inside `pre`, so React
    // doesn't manage its class here, and it has to be set by hand.
    const element = pre.current?.querySelector('code')
    if (element) {
      // Only the first word of the language gets into the class: `js title` gives `language-js`.
      // `auto` adds no language class.
      element.className = clsx(
        'code-block-content hljs',
        language !== 'auto' && `language-${language.replace(/\s.*/s, '')}`,
      )
    }
  }, [language])

  return (
    <div
      data-indent={clampIndent(node.attrs.indent) || undefined}
      onPointerEnter={() => tools === 'none' && setTools('shown')}
      className={clsx(
        'code-block-wrapper',
        hidesSource && 'shows-diagram',
        hidesSource && view.selected && 'is-selected',
      )}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the code by itself */}
      <div
        contentEditable={false}
        data-node-control
        onMouseDown={(event) => hidesSource || putCaretIntoCode(event, view)}
        className="code-block-toolbar"
      >
        {tools === 'none' ? (
          <button type="button" onFocus={() => setTools('focused')} className="code-block-tool-btn keeps-label">
            {normalizeCodeLanguage(language)}
          </button>
        ) : (
          <CodeBlockTools
            view={view}
            language={language}
            takesFocus={tools === 'focused'}
            toggle={
              isDiagram
                ? {
                    icon: hidesSource ? Code : Eye,
                    label: t(hidesSource ? 'code.source' : 'code.preview'),
                    title: t(hidesSource ? 'code.toSource' : 'code.toPreview'),
                    // Changes state kept outside this component; the result comes back through
                    // `hidesSource`.
                    run: () => toggleSource(view),
                  }
                : {
                    icon: isFolded ? ChevronsUpDown : ChevronsDownUp,
                    label: t(isFolded ? 'code.unfold' : 'code.fold'),
                    title: t(isFolded ? 'code.unfoldTitle' : 'code.foldTitle'),
                    run: () => setFolded(!isFolded),
                  }
            }
          />
        )}
      </div>
      {hidesSource && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the toolbar's button does the same
        <div
          contentEditable={false}
          title={t('diagram.editHint')}
          onDoubleClick={() => toggleSource(view)}
          className="mermaid-preview-host"
        >
          <DeferredMermaidView source={code} />
        </div>
      )}
      <pre
        ref={(element) => {
          // The element is needed here for the class of the code, and by the node view as the
          // place for the editable content. React also calls this function with null when it
          // detaches the element, and passes that on. The `pre` stays mounted behind a diagram, so
          // that the content keeps its place.
          pre.current = element
          view.contentRef(element)
        }}
        aria-hidden={hidesSource || undefined}
        className={clsx('code-block-pre', isFolded && !isDiagram && 'is-folded', hidesSource && 'is-hidden-source')}
      />
    </div>
  )
}

/** A click between the buttons would focus the text without a caret. Ignores clicks in menus, which are portals. */
function putCaretIntoCode(event: MouseEvent, { editor, getPos }: NodeViewProps): void {
  const { target, currentTarget } = event
  // React passes events from portals up to this handler although their targets lie elsewhere in
  // the DOM, which `contains` detects.
  const isBetweenButtons = target instanceof Element && currentTarget.contains(target) && !target.closest('button')
  const position = getPos()
  // The default action is kept for other mouse buttons, for a block that has no position and for
  // an editor that can't be written to.
  if (!isBetweenButtons || event.button !== 0 || position === undefined || !isEditorWritable(editor)) return
  event.preventDefault()
  // `getPos` gives the position before the block, so one more is the start of its code: 8 for a
  // block at 7.
  editor.commands.focus(position + 1, { scrollIntoView: false })
}

/**
 * Describes the one button that folds ordinary code but switches a diagram between preview and
 * source, so the toolbar needn't know which of the two it shows.
 */
interface Toggle {
  icon: LucideIcon
  label: string
  title: string
  run(): void
}

interface CodeBlockToolsProps {
  view: NodeViewProps
  language: string
  /**
   * True if the tools replace a focused language label; passed down to the language button.
   */
  takesFocus: boolean
  toggle: Toggle
}

function CodeBlockTools({ view, language, takesFocus, toggle }: CodeBlockToolsProps) {
  const { t } = useTranslation()
  const { editor, node, getPos } = view
  const { isCopied, copy } = useCopy()
  // Changing the language and dissolving the block depend on this; folding, copying and choosing a
  // theme also work in a read-only note.
  const isEditable = useObservableValue(editableState(editor))
  return (
    <>
      <LanguagePicker view={view} language={language} disabled={!isEditable} takesFocus={takesFocus} />
      <span className="flex-1" />
      <Tool icon={toggle.icon} title={toggle.title} onClick={toggle.run}>
        {toggle.label}
      </Tool>
      <ThemePicker />
      <Tool
        icon={isCopied ? Check : Copy}
        title={t('code.copyTitle')}
        onClick={async () => {
          // A refused copy is reported by the result rather than by an exception, and is logged
          // here.
          if (await copy(node.textContent)) return
          console.error('Copy code block failed:', 'the clipboard refused the text')
        }}
        className={clsx('keeps-label', isCopied && 'is-copied')}
      >
        {t(isCopied ? 'common.copied' : 'common.copy')}
      </Tool>
      <Tool
        icon={Pilcrow}
        title={t(isEditable ? 'code.dissolveTitle' : 'code.dissolveLocked')}
        disabled={!isEditable}
        onClick={() => {
          // Asked for at the time of the click, since edits above the block move it. Without a
          // position nothing is dissolved.
          const position = getPos()
          if (position !== undefined) dissolveCodeBlock(editor, position, node)
        }}
      >
        {t('code.dissolve')}
      </Tool>
    </>
  )
}

interface ToolProps extends ComponentProps<'button'> {
  icon: LucideIcon
  /**
   * Required here, unlike on a plain button, because it also serves as the accessible name.
   */
  title: string
  children: ReactNode
}

/**
 * The caller's properties are spread first, so they can't replace the type, the label or the mouse
 * handler. Only `className` is merged.
 */
function Tool({ icon: Icon, className, children, ...rest }: ToolProps) {
  return (
    <button
      {...rest}
      type="button"
      aria-label={rest.title}
      // Keeps the caret in the text.
      onMouseDown={(event) => event.preventDefault()}
      className={clsx('code-block-tool-btn', className)}
    >
      <Icon aria-hidden />
      <span>{children}</span>
    </button>
  )
}

interface ToolPopupProps {
  /**
   * Goes to the plain button as well as to the trigger that later replaces it, so both look the
   * same and are disabled together.
   */
  button: ComponentProps<'button'>
  label: string
  align?: 'start' | 'end'
  className: string
  /**
   * Gets a function that closes the popup, to be called by the content once a choice is made.
   */
  children(close: () => void): ReactNode
}

/** A button with a popup. The popup is mounted on first use: a note may have dozens of code blocks. */
function ToolPopup({ button, label, align, className, children }: ToolPopupProps) {
  // `unused` is left with the first click and never entered again; from then on the popover stays
  // mounted and changes between `open` and `closed`.
  const [state, setState] = useState<'unused' | 'open' | 'closed'>('unused')
  if (state === 'unused') {
    // Goes straight to `open`, so the click that mounts the popover also shows it and no second
    // one is needed.
    return <button {...button} type="button" aria-haspopup="dialog" onClick={() => setState('open')} />
  }
  return (
    <Popover
      label={label}
      open={state === 'open' && !button.disabled}
      onOpenChange={(isOpen) => setState(isOpen ? 'open' : 'closed')}
      align={align}
      trigger={<button {...button} type="button" />}
      className={clsx('code-block-popup p-1.5!', className)}
    >
      {children(() => setState('closed'))}
    </Popover>
  )
}

interface LanguagePickerProps {
  view: NodeViewProps
  language: string
  disabled: boolean
  takesFocus: boolean
}

/**
 * Shows the current language as the button's label, and offers the list in a popup.
 */
function LanguagePicker({ view, language, disabled, takesFocus }: LanguagePickerProps) {
  const { t } = useTranslation()
  return (
    <span data-codeblock-langpicker>
      <ToolPopup
        label={t('code.switchLanguage')}
        button={{
          // This button replaces the focused language label.
          autoFocus: takesFocus,
          disabled,
          title: t(disabled ? 'code.languageLocked' : 'code.switchLanguage'),
          className: 'code-block-tool-btn keeps-label',
          children: (
            <>
              <span>{normalizeCodeLanguage(language)}</span>
              <ChevronDown />
            </>
          ),
        }}
        className="w-48"
      >
        {(close) => (
          <LanguageList
            current={language}
            onChoose={(id) => {
              // `auto` is stored as null, which is read back as `auto` when the block is rendered.
              view.updateAttributes({ language: id === 'auto' ? null : id })
              close()
            }}
          />
        )}
      </ToolPopup>
    </span>
  )
}

/**
 * Rendered only once the popup has been opened, so a block whose picker is never used doesn't
 * request the highlighter from here.
 */
function LanguageList({ current, onChoose }: { current: string; onChoose(id: string): void }) {
  const { t } = useTranslation()
  // Empty until the highlighter has loaded; the list can be used in the meantime and is extended
  // when the names arrive.
  const [registered, setRegistered] = useState<readonly string[]>([])
  const choices = useMemo(
    () => listCodeLanguages(registered).map((id) => ({ id, label: normalizeCodeLanguage(id === 'auto' ? '' : id) })),
    [registered],
  )

  useEffect(() => {
    // Cleared on unmount, so that a highlighter that finishes loading after that no longer sets
    // state.
    let isCurrent = true
    // If the grammars can't be loaded, the fixed list is used.
    loadCodeHighlighter().then(
      (highlighter) => isCurrent && setRegistered(highlighter.listLanguages()),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [])
  return (
    <div data-codeblock-langpicker>
      <ChoiceList
        label={t('code.switchLanguage')}
        choices={choices}
        current={current}
        onChoose={onChoose}
        filter={{ placeholder: t('code.searchLanguage'), nothingFound: t('code.noMatch') }}
      />
    </div>
  )
}

/**
 * Takes neither the view nor an editable flag: the theme isn't an attribute of the block, so
 * choosing one doesn't change the note.
 */
function ThemePicker() {
  const { t } = useTranslation()
  return (
    <span data-codeblock-themepicker>
      <ToolPopup
        label={t('code.themeHeading')}
        align="end"
        button={{
          title: t('code.themeTitle'),
          className: 'code-block-tool-btn',
          children: (
            <>
              <Palette />
              <span>{t('code.theme')}</span>
            </>
          ),
        }}
        className="w-52"
      >
        {(close) => <ThemeList onChosen={close} />}
      </ToolPopup>
    </span>
  )
}

/**
 * Passes no filter to `ChoiceList`, so the list itself receives the keys, including Home, End and
 * Space.
 */
function ThemeList({ onChosen }: { onChosen(): void }) {
  const { t } = useTranslation()
  // Read through a hook rather than passed in, so the check mark and the list's active item come
  // from the same value.
  const current = useCodeBlockTheme()
  return (
    <div data-codeblock-themepicker>
      <p className="ui-caption code-block-popup-title">{t('code.themeHeading')}</p>
      <ChoiceList
        label={t('code.themeHeading')}
        choices={CODE_BLOCK_THEMES.map(({ id, label, background, accent }) => ({
          id,
          label: (
            <>
              <span style={{ background }} className="code-theme-swatch">
                <i style={{ background: accent }} />
              </span>
              <span className="flex-1">{label}</span>
              {id === current && <Check className="size-3.5" />}
            </>
          ),
        }))}
        current={current}
        onChoose={(id) => {
          // Only the id is passed, without a block or an editor, so the choice isn't tied to the
          // block whose popup was used.
          setCodeBlockTheme(id)
          onChosen()
        }}
      />
    </div>
  )
}
