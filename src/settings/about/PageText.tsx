/*
 * Renders Markdown with links that open in a new tab and pictures that open in a viewer. The outer
 * component holds the enlarged picture, while a memoized inner one holds the Markdown, so opening
 * or closing the viewer leaves the text untouched.
 */
import { memo, useState } from 'react'
import Markdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { noteZoom, type Picture, PictureViewer } from '@/ui/PictureViewer'

const plugins = [remarkGfm]

/** Renders Markdown that is part of the application. Pictures can be enlarged. */
export const PageText = memo(function PageText({ children }: { children: string }) {
  const [enlarged, setEnlarged] = useState<Picture | null>(null)
  return (
    <div className="page-text break-words text-md text-pm-text leading-relaxed [&_a]:text-accent-strong [&_a]:underline [&_code]:rounded-[4px] [&_code]:bg-pm-code-bg [&_code]:px-1 [&_code]:text-sm [&_h1]:mb-3 [&_h1]:text-2xl [&_h2]:mt-7 [&_h2]:mb-2 [&_h2]:text-lg [&_h3]:mt-4 [&_h3]:mb-1 [&_h3]:text-base [&_h3]:text-secondary [&_li]:my-1 [&_ol]:list-decimal [&_ol]:pl-5 [&_p]:my-2.5 [&_td]:border [&_td]:border-line [&_td]:px-2 [&_th]:border [&_th]:border-line [&_th]:px-2 [&_ul]:list-disc [&_ul]:pl-5 [&_:is(h1,h2,h3)]:font-semibold">
      <PageMarkdown text={children} onEnlarge={setEnlarged} />
      {enlarged && <PictureViewer pictures={[enlarged]} zoom={noteZoom} onClose={() => setEnlarged(null)} />}
    </div>
  )
})

/** Must not render again when a picture opens: the viewer returns the focus to the clicked element. */
const PageMarkdown = memo(function PageMarkdown({
  text,
  onEnlarge,
}: {
  text: string
  onEnlarge(picture: Picture): void
}) {
  // These functions are new on each render, and React would treat them as new component types and
  // replace the links and picture buttons. `memo` prevents that as long as both props stay equal:
  // `text` is a string and `onEnlarge` is a state setter, which keeps its identity. An inline
  // callback there would break this.
  const components: Components = {
    a: ({ href, children }) => (
      <a href={href} target="_blank" rel="noopener noreferrer">
        {children}
      </a>
    ),
    img: ({ src = '', alt }) => (
      <button
        type="button"
        onClick={() => onEnlarge({ src: String(src), alt })}
        className="my-2 block w-full cursor-zoom-in overflow-hidden rounded-card border border-line bg-white"
      >
        <img src={String(src)} alt={alt} className="mx-auto block max-w-full" />
      </button>
    ),
  }
  return (
    <Markdown remarkPlugins={plugins} components={components}>
      {text}
    </Markdown>
  )
})
