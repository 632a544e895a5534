import clsx from 'clsx'
import type { ReactNode } from 'react'
import { foldAccents } from '@/lib/foldAccents'
import { readMarkedText } from './markedText'

const markClasses = 'search-result-html [&_mark]:rounded-[3px] [&_mark]:bg-star/30 [&_mark]:text-inherit'

/** The words of a query, longest first. Chinese text is separated from other words without spaces. */
export function searchTerms(query: string): string[] {
  const words = new Set(query.match(/\p{Script=Han}+|[^\s\p{Script=Han}]+/gu))
  return [...words].sort((a, b) => b.length - a.length)
}

/** Marks every occurrence of the query's words, ignoring accents. */
export function highlightSearchTerms(original: string, query: string): ReactNode {
  const { text, plain } = foldAccents(original)
  const terms = searchTerms(foldAccents(query).plain)
  if (!text || terms.length === 0) return text
  const pattern = new RegExp(terms.map((term) => term.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|'), 'gi')
  const pieces: ReactNode[] = []
  let end = 0
  for (const { index, 0: found } of plain.matchAll(pattern)) {
    const next = index + found.length
    pieces.push(
      text.slice(end, index),
      <mark key={index} className="search-result-highlight">
        {text.slice(index, next)}
      </mark>,
    )
    end = next
  }
  return [...pieces, text.slice(end)]
}

interface HighlightedProps {
  /** Text from the server with `mark` elements. Other elements are removed. */
  html?: string
  /** Plain text, shown when there is no `html`. The query's words are marked in it. */
  text?: string
  query?: string
  className?: string
}

export function Highlighted({ html, text = '', query = '', className }: HighlightedProps) {
  if (!html) return <span className={clsx(markClasses, className)}>{highlightSearchTerms(text, query)}</span>
  return (
    <span className={clsx(markClasses, className)}>
      {readMarkedText(html).map(({ text, isMarked }, index) =>
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no ids and never move
        isMarked ? <mark key={index}>{text}</mark> : text,
      )}
    </span>
  )
}
