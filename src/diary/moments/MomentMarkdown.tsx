import { memo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { isAllowedLinkHref } from '@/content/linkUrls'

const plugins = [remarkGfm]

const components: Components = {
  // Hides the checkboxes of task lists. There are no other inputs, because HTML in the text isn't rendered.
  input: () => null,
  a: ({ href = '', children }) =>
    isAllowedLinkHref(href) ? (
      <a href={href} target="_blank" rel="noopener noreferrer nofollow">
        {children}
      </a>
    ) : (
      children
    ),
  // External images aren't loaded, because they would reveal the reader to other servers.
  img: ({ alt = '', src = '' }) => <>{`![${alt}](${src})`}</>,
}

const keepUrl = (url: string) => url

/** The text of a moment with its line breaks. Memoized, because typing in the composer would render all cards again. */
export const MomentMarkdown = memo(function MomentMarkdown({ content }: { content: string }) {
  return (
    <div className="break-words leading-relaxed [&_a]:text-accent-strong [&_a:hover]:underline [&_br]:hidden [&_blockquote]:border-line-strong [&_blockquote]:border-l-2 [&_blockquote]:pl-3 [&_blockquote]:text-secondary [&_code]:rounded-[4px] [&_code]:bg-hover [&_code]:px-1 [&_code]:text-sm [&_h1]:font-semibold [&_h2]:font-semibold [&_h3]:font-semibold [&_li]:ml-5 [&_ol]:list-decimal [&_p+p]:mt-1.5 [&_:is(p,li:not(:has(ul,ol,p,pre)))]:whitespace-pre-line [&_pre]:overflow-x-auto [&_pre]:rounded-card [&_pre]:bg-hover [&_pre]:p-2 [&_table]:block [&_table]:overflow-x-auto [&_td]:border [&_td]:border-line [&_td]:px-2 [&_th]:border [&_th]:border-line [&_th]:px-2 [&_ul]:list-disc">
      <Markdown components={components} remarkPlugins={plugins} urlTransform={keepUrl}>
        {content}
      </Markdown>
    </div>
  )
})
