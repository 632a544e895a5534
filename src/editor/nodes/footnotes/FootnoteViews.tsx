/*
 * Footnote references and definitions are drawn here, and both can be edited in place. A single
 * click selects the node and a double click opens the draft from useEditInPlace, which replaces
 * the normal display while it isn't null. References and definitions find each other in the DOM by
 * data attributes that hold the identifier. The numbers come from the editor state, not from the
 * nodes, so they may change without an edit of the node itself. The text of a definition passes
 * from Markdown to HTML, gets link titles, is sanitised and finally has its formulas rendered.
 */
import type { Editor } from '@tiptap/core'
import clsx from 'clsx'
import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { withLinkTitlesInHtml } from '@/content/linkTitles'
import { footnoteToHtml } from '@/content/markdownToHtml'
import { sanitizeDisplayHtml } from '@/content/sanitize'
import { renderLatex } from '@/content/typesetter'
import { type NodeViewProps, selectNode } from '../componentNodeView'
import { useEditInPlace } from '../useEditInPlace'
import { useFootnoteNumber, useFootnoteNumbers } from './footnoteNumbers'
import '@/editor/texts'

const flashDuration = 1200

/**
 * Shows the number of the reference, or a question mark if its identifier is empty and so has no
 * number.
 */
export function FootnoteReferenceView(view: NodeViewProps) {
  const identifier = String(view.node.attrs.identifier ?? '')
  const number = useFootnoteNumber(view.editor, identifier)
  // The draft is the bare identifier. It is trimmed when converted to attributes, so " a " becomes
  // "a", and a blank draft gives null instead of an empty identifier.
  const { draft, setDraft, startEditing, boxProps } = useEditInPlace(
    view,
    () => identifier,
    (text) => (text.trim() ? { identifier: text.trim() } : null),
  )
  // The hooks must stay above this return, because React needs them in the same order whether the
  // view is being edited or not.
  if (draft !== null) {
    return (
      <span className="footnote-editing" {...boxProps('enter')}>
        [^
        <input
          data-first-field
          value={draft}
          placeholder="id"
          aria-label="id"
          spellCheck={false}
          onChange={(event) => setDraft(event.target.value)}
        />
        ]
      </span>
    )
  }
  const onClick = (event: MouseEvent) => {
    // The first click of a double click has already selected the node and started to scroll; the
    // second one only opens the draft.
    if (startEditingOnDoubleClick(event, startEditing)) return
    selectNode(view)
    scrollToCounterpart(view, 'data-footnote-def', identifier)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: part of the text; the keyboard selects the node
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <span
      data-footnote-ref={identifier}
      onClick={onClick}
      className={clsx('footnote-ref', view.selected && 'footnote-ref-selected')}
    >
      <sup className="footnote-ref-sup">[{number || '?'}]</sup>
    </span>
  )
}

/**
 * Shows the definition with its number and a button that leads back to the text. Its draft holds
 * the identifier and the content together, so both are written as one change.
 */
export function FootnoteDefinitionView(view: NodeViewProps) {
  const { t } = useTranslation()
  const identifier = String(view.node.attrs.identifier ?? '')
  const content = String(view.node.attrs.content ?? '')
  const number = useFootnoteNumber(view.editor, identifier)
  const { draft, setDraft, startEditing, boxProps } = useEditInPlace(
    view,
    () => ({ identifier, content }),
    (texts) => {
      const next = { identifier: texts.identifier.trim(), content: texts.content.trim() }
      // A cleared identifier falls back to the present one: with identifier "1", a draft of "" and
      // "note" gives "1" and "note". The result is null only if both fields are blank.
      return next.identifier || next.content ? { ...next, identifier: next.identifier || identifier } : null
    },
  )
  if (draft !== null) {
    return (
      <div className="footnote-def-editing" {...boxProps('modifier')}>
        <header>
          [^
          <input
            value={draft.identifier}
            placeholder="id"
            aria-label={t('footnote.identifier')}
            spellCheck={false}
            onChange={(event) => setDraft({ ...draft, identifier: event.target.value })}
          />
          ]:<span>{t('footnote.keys')}</span>
        </header>
        <textarea
          data-first-field="end"
          value={draft.content}
          rows={Math.max(2, draft.content.split('\n').length)}
          placeholder={t('footnote.placeholder')}
          aria-label={t('footnote.placeholder')}
          spellCheck={false}
          onChange={(event) => setDraft({ ...draft, content: event.target.value })}
        />
      </div>
    )
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: part of the text; the keyboard selects the node
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      data-footnote-def={identifier}
      onClick={(event) => startEditingOnDoubleClick(event, startEditing) || selectNode(view)}
      className={clsx('footnote-def', view.selected && 'footnote-def-selected')}
    >
      <span className="footnote-def-marker">
        <button
          type="button"
          tabIndex={-1}
          title={t('footnote.back')}
          aria-label={t('footnote.back')}
          onClick={(event) => {
            // Without this, the click would also reach the surrounding element and select the
            // definition, or start editing at a second click.
            event.stopPropagation()
            scrollToCounterpart(view, 'data-footnote-ref', identifier)
          }}
          className="footnote-def-back"
        >
          ↩
        </button>
        <span className="footnote-def-index">{number || '?'}.</span>
      </span>
      {content ? (
        <FootnoteText editor={view.editor} content={content} />
      ) : (
        <span className="footnote-def-empty">{t('footnote.empty')}</span>
      )}
      <span title={t('footnote.identifier')} className="footnote-def-id">
        [^{identifier}]
      </span>
    </div>
  )
}

/** Renders the Markdown of a footnote; its source is shown only while editing. */
function FootnoteText({ editor, content }: { editor: Editor; content: string }) {
  const container = useRef<HTMLSpanElement>(null)
  const numbers = useFootnoteNumbers(editor)
  // The numbers are a dependency because the text may itself contain references. The map keeps its
  // identity until references change, so ordinary typing elsewhere doesn't convert the Markdown
  // again.
  const baseHtml = useMemo(() => footnoteToHtml(content, (identifier) => numbers?.get(identifier)), [content, numbers])
  // The titled HTML is stored with the HTML it was made from, which shows later whether it still
  // belongs to the current text.
  const [titled, setTitled] = useState({ baseHtml, html: baseHtml })
  useEffect(() => {
    // Titles arrive later. A result for an earlier text, or after the component is gone, must be
    // dropped.
    let isCurrent = true
    void withLinkTitlesInHtml(baseHtml).then((html) => {
      if (isCurrent && html !== baseHtml) setTitled({ baseHtml, html })
    })
    return () => {
      isCurrent = false
    }
  }, [baseHtml])
  // After a change of the text, the stored titles are outdated in this same render, so the plain
  // HTML is used until new ones arrive.
  const currentHtml = titled.baseHtml === baseHtml ? titled.html : baseHtml
  // Sanitising comes last, so that it also covers what was inserted with the link titles.
  const html = useMemo(() => sanitizeDisplayHtml(currentHtml), [currentHtml])
  // biome-ignore lint/correctness/useExhaustiveDependencies: formulas must be rendered again when the text changes
  useEffect(() => {
    // React doesn't know of these changes and replaces the whole content when the HTML differs,
    // which discards the rendered formulas. A late result for an earlier text then lands in an
    // element that is no longer displayed.
    for (const formula of container.current?.querySelectorAll<HTMLElement>('[data-latex]') ?? []) {
      void renderLatex(formula.dataset.latex ?? '', { displayMode: false }).then((rendered) => {
        // If there is no HTML, the formula keeps the content it already has.
        if (rendered.html) formula.innerHTML = rendered.html
      })
    }
  }, [html])
  return (
    <span
      ref={container}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: just sanitised
      dangerouslySetInnerHTML={{ __html: html }}
      className="footnote-def-content"
    />
  )
}

/**
 * Returns true if the click was used to start editing, so that callers skip the selection. The
 * detail is the click count; a third quick click counts as well.
 */
function startEditingOnDoubleClick(event: MouseEvent, start: () => void): boolean {
  if (event.detail < 2) return false
  event.preventDefault()
  event.stopPropagation()
  start()
  return true
}

/**
 * Scrolls to the first element whose attribute has this identifier and highlights it for a moment.
 * For a footnote with several references, this is the first one in the document.
 */
function scrollToCounterpart({ editor }: NodeViewProps, attribute: string, identifier: string): void {
  if (!identifier) return
  // An identifier is free text: a quote or backslash in it would otherwise break the selector and
  // throw an error.
  const counterpart = editor.view.dom.querySelector(`[${attribute}="${CSS.escape(identifier)}"]`)
  if (!counterpart) return
  counterpart.scrollIntoView({ behavior: 'smooth', block: 'center' })
  counterpart.classList.add('footnote-flash')
  setTimeout(() => counterpart.classList.remove('footnote-flash'), flashDuration)
}
