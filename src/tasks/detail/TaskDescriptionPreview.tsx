/*
 * Renders a task description as Markdown for reading. The text passes through two replacements
 * that limit nesting and indentation, then the remark plugins, then the sanitizer; the
 * `components` come last, so the sanitizer can't remove the link attributes they set.
 */
import Markdown from 'react-markdown'
import rehypeSanitize from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import { excessiveIndentPattern, excessiveNestingPattern } from '@/content/readingLimits'
import { remarkAddresses } from '@/content/remarkAddresses'
import { remarkInlineMarkLimit } from '@/markdown/preview/inlineMarkLimit'
import { remarkWideTables } from '@/markdown/preview/wideTables'

export function TaskDescriptionPreview({ description, placeholder }: { description: string; placeholder: string }) {
  // Text of nothing but white space counts as empty.
  if (!description.trim()) return <p className="text-quaternary">{placeholder}</p>
  // The replacements put a backslash behind each match of the two patterns. They affect only what
  // is rendered, not the stored description.
  return (
    <div className="space-y-2 break-words text-pm-text [&_a]:text-accent-strong [&_a]:underline [&_blockquote]:border-line-strong [&_blockquote]:border-l-2 [&_blockquote]:pl-3 [&_blockquote]:text-secondary [&_code]:rounded-[4px] [&_code]:bg-pm-code-bg [&_code]:px-1 [&_code]:font-mono [&_code]:text-sm [&_h1]:font-semibold [&_h1]:text-lg [&_h2]:font-semibold [&_h2]:text-md [&_h3]:font-semibold [&_ol]:list-decimal [&_ol]:pl-5 [&_pre]:overflow-x-auto [&_pre]:rounded-card [&_pre]:bg-pm-code-bg [&_pre]:p-2 [&_td]:border [&_td]:border-line [&_td]:px-2 [&_th]:border [&_th]:border-line [&_th]:px-2 [&_ul]:list-disc [&_ul]:pl-5">
      <Markdown
        remarkPlugins={[remarkGfm, remarkInlineMarkLimit, remarkWideTables, remarkAddresses]}
        rehypePlugins={[rehypeSanitize]}
        components={{
          // `node` is taken out because it is no DOM attribute. `target` and `rel` follow the
          // spread so that they win over attributes from the text.
          a: ({ node: _, ...props }) => <a {...props} target="_blank" rel="noreferrer noopener" />,
          // Loading an external image would reveal the reader to its server.
          img: ({ src, alt }) => (
            <a href={typeof src === 'string' ? src : undefined} target="_blank" rel="noreferrer noopener">
              {alt || src}
            </a>
          ),
        }}
      >
        {description.replace(excessiveNestingPattern, '$&\\').replace(excessiveIndentPattern, '$&\\')}
      </Markdown>
    </div>
  )
}
