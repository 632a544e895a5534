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

const flashDelay = 1200

export function FootnoteReferenceView(view: NodeViewProps) {
  const identifier = String(view.node.attrs.identifier ?? '')
  const number = useFootnoteNumber(view.editor, identifier)
  const { draft, setDraft, start, boxProps } = useEditInPlace(
    view,
    () => identifier,
    (text) => (text.trim() ? { identifier: text.trim() } : null),
  )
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
    if (startsEditing(event, start)) return
    selectNode(view)
    showPartner(view, 'data-footnote-def', identifier)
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

export function FootnoteDefinitionView(view: NodeViewProps) {
  const { t } = useTranslation()
  const identifier = String(view.node.attrs.identifier ?? '')
  const content = String(view.node.attrs.content ?? '')
  const number = useFootnoteNumber(view.editor, identifier)
  const { draft, setDraft, start, boxProps } = useEditInPlace(
    view,
    () => ({ identifier, content }),
    (texts) => {
      const next = { identifier: texts.identifier.trim(), content: texts.content.trim() }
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
      onClick={(event) => startsEditing(event, start) || selectNode(view)}
      className={clsx('footnote-def', view.selected && 'footnote-def-selected')}
    >
      <span className="footnote-def-marker">
        <button
          type="button"
          tabIndex={-1}
          title={t('footnote.back')}
          aria-label={t('footnote.back')}
          onClick={(event) => {
            event.stopPropagation()
            showPartner(view, 'data-footnote-ref', identifier)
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
  const place = useRef<HTMLSpanElement>(null)
  const numbers = useFootnoteNumbers(editor)
  const written = useMemo(() => footnoteToHtml(content, (identifier) => numbers?.get(identifier)), [content, numbers])
  const [named, setNamed] = useState({ written, html: written })
  useEffect(() => {
    let isCurrent = true
    void withLinkTitlesInHtml(written).then((html) => {
      if (isCurrent && html !== written) setNamed({ written, html })
    })
    return () => {
      isCurrent = false
    }
  }, [written])
  const shown = named.written === written ? named.html : written
  const html = useMemo(() => sanitizeDisplayHtml(shown), [shown])
  // biome-ignore lint/correctness/useExhaustiveDependencies: formulas must be rendered again when the text changes
  useEffect(() => {
    for (const formula of place.current?.querySelectorAll<HTMLElement>('[data-latex]') ?? []) {
      void renderLatex(formula.dataset.latex ?? '', { displayMode: false }).then((drawn) => {
        if (drawn.html) formula.innerHTML = drawn.html
      })
    }
  }, [html])
  return (
    <span
      ref={place}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: just sanitised
      dangerouslySetInnerHTML={{ __html: html }}
      className="footnote-def-content"
    />
  )
}

function startsEditing(event: MouseEvent, start: () => void): boolean {
  if (event.detail < 2) return false
  event.preventDefault()
  event.stopPropagation()
  start()
  return true
}

function showPartner({ editor }: NodeViewProps, attribute: string, identifier: string): void {
  if (!identifier) return
  const partner = editor.view.dom.querySelector(`[${attribute}="${CSS.escape(identifier)}"]`)
  if (!partner) return
  partner.scrollIntoView({ behavior: 'smooth', block: 'center' })
  partner.classList.add('footnote-flash')
  setTimeout(() => partner.classList.remove('footnote-flash'), flashDelay)
}
