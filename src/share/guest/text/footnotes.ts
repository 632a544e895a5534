/*
 * Builds Markdown syntax tree nodes for footnote references and definitions, in the form that the
 * footnote plugin expects from its `look`. The nodes use ordinary Markdown types, while `hName`
 * and `hProperties` in their `data` set the HTML element and attributes that come out.
 */
import type { Link, PhrasingContent, RootContent } from 'mdast'
import { t } from '@/i18n'
import type { FootnoteRenderer } from '@/markdown/preview/standaloneFootnotes'
import '../texts'

type Properties = Record<string, string | string[]>

/** Renders footnotes of Markdown notes like those of rich text. `contentClicks.ts` handles clicks on their links. */
export const sharedFootnotes: FootnoteRenderer = {
  // Reference and definition point at each other: for the identifier `a` with number 2, `[2]` has
  // the id `fnref-a` and links to `#fn-a`, and the arrow leads back.
  reference(identifier, number) {
    const jump = createLink(`#fn-${identifier}`, `[${number}]`, { dataFootnoteJump: identifier })
    return element('sup', { className: ['shared-footnote-ref'], id: `fnref-${identifier}` }, [jump])
  },
  definition({ identifier, children, position }, number) {
    const back = createLink(`#fnref-${identifier}`, '↩', {
      className: ['shared-footnote-back'],
      dataFootnoteBack: identifier,
      title: t('guestText.jumpBack'),
    })
    const index = element('span', { className: ['shared-footnote-def-index'] }, [{ type: 'text', value: `${number}.` }])
    // `blockquote` is used because it may contain blocks such as paragraphs and lists. It becomes
    // a `div`.
    return {
      type: 'blockquote',
      children: [
        {
          type: 'paragraph',
          children: [back, index],
          data: { hName: 'span', hProperties: { className: ['shared-footnote-def-marker'] } },
        },
        {
          type: 'blockquote',
          children,
          data: { hName: 'div', hProperties: { className: ['shared-footnote-def-content'] } },
        },
      ],
      data: { hName: 'div', hProperties: { className: ['shared-footnote-def'], id: `fn-${identifier}` } },
      position,
    } satisfies RootContent
  },
}

function createLink(url: string, value: string, hProperties: Properties): Link {
  return {
    type: 'link',
    url,
    children: [{ type: 'text', value }],
    data: { hProperties },
  }
}

/**
 * `emphasis` merely carries inline children here, and `hName` replaces its usual `em`.
 */
function element(hName: string, hProperties: Properties, children: PhrasingContent[]): PhrasingContent {
  return {
    type: 'emphasis',
    children,
    data: { hName, hProperties },
  }
}
