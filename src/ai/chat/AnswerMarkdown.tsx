/*
 * Renders an answer from Markdown, split into parts that are memoized one by one. While text is
 * being appended, parts whose text stays the same aren't parsed again. Links to notes become
 * buttons, and other links open in a new tab if their address is allowed.
 */
import { memo, type ReactNode, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { withFormulasAsText } from '@/content/bracketFormulas'
import { isAllowedLinkHref } from '@/content/linkUrls'
import { remarkAddresses } from '@/content/remarkAddresses'
import { splitAnswer } from './splitAnswer'

interface AnswerMarkdownProps {
  content: string
  onOpenNote?(noteId: string): void
}

const plugins = [remarkGfm, remarkAddresses]

/**
 * Replaces react-markdown's own filter, which would empty `note:` addresses. Addresses are checked
 * in `AnswerLink` instead.
 */
const keepUrl = (url: string) => url

/**
 * Renders an answer without loading images: a malicious note could make the model return an image address that contains
 * private text. Image addresses are shown as text instead.
 */
export const AnswerMarkdown = memo(function AnswerMarkdown({ content, onOpenNote }: AnswerMarkdownProps) {
  // A new object would make every `AnswerPart` render again, so `onOpenNote` should stay the same
  // function between renders.
  const components = useMemo(() => createComponents(onOpenNote), [onOpenNote])
  return (
    <div className="ai-answer">
      {splitAnswer(withFormulasAsText(content)).map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: parts are only appended
        <AnswerPart key={index} text={part} components={components} />
      ))}
    </div>
  )
})

const AnswerPart = memo(function AnswerPart({ text, components }: { text: string; components: Components }) {
  return (
    <Markdown components={components} remarkPlugins={plugins} urlTransform={keepUrl}>
      {text}
    </Markdown>
  )
})

function createComponents(onOpenNote: AnswerMarkdownProps['onOpenNote']): Components {
  return {
    a: ({ href = '', children }) => {
      // `note:ab-12?x` gives `ab-12`. Without an id or a handler the link goes to `AnswerLink`,
      // which shows just the text for `note:` addresses.
      const noteId = /^note:([\w-]+)/i.exec(href)?.[1]
      if (!noteId || !onOpenNote) return <AnswerLink href={href}>{children}</AnswerLink>
      return (
        <button type="button" onClick={() => onOpenNote(noteId)} className="link">
          {children}
        </button>
      )
    },
    img: ({ alt, src }) => {
      const imageUrl = typeof src === 'string' ? src : ''
      return <AnswerLink href={imageUrl}>{alt ? `${alt} (${imageUrl})` : imageUrl}</AnswerLink>
    },
  }
}

function AnswerLink({ href, children }: { href: string; children: ReactNode }) {
  if (!isAllowedLinkHref(href) || /^note:/i.test(href)) return <>{children}</>
  return (
    <a href={href} target="_blank" rel="noopener noreferrer nofollow">
      {children}
    </a>
  )
}
