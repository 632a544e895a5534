import '@/allTexts'
import { createRoot } from 'react-dom/client'
import { startI18n } from '@/i18n'
import { SharedText } from '@/share/guest/SharedText'
import '@/ui/styles.css'

/* The page that `sharedNote.bench.ts` opens: a guest's text, or the same HTML once it is finished. */

const blocks = 5000

const line = (index: number) => `Line ${index} of a long, long note`

const texts = {
  rich: () =>
    JSON.stringify({
      type: 'doc',
      content: Array.from({ length: blocks }, (_, index) => ({
        type: index % 50 ? 'paragraph' : 'heading',
        attrs: index % 50 ? {} : { level: 2 },
        content: [{ type: 'text', text: line(index) }],
      })),
    }),
  markdown: () =>
    Array.from({ length: blocks }, (_, index) => (index % 50 ? line(index) : `## ${line(index)}`)).join('\n\n'),
}

declare global {
  interface Window {
    /** Milliseconds until the text was painted: a screenful at least, since the rest follows while one reads. */
    shown: Promise<number>
    /** For the bare page: the text as guests see it. */
    finished?: string
  }
}

const root = document.getElementById('root') as HTMLElement
const wishes = new URLSearchParams(location.search)
const isMarkdown = wishes.has('markdown')
const content = texts[isMarkdown ? 'markdown' : 'rich']()
startI18n()

const nextFrame = () => new Promise(requestAnimationFrame)
const begin = performance.now()
window.shown = new Promise((resolve) => {
  const drawn = async () => {
    await nextFrame()
    await nextFrame()
    resolve(performance.now() - begin)
  }
  if (window.finished) {
    root.innerHTML = window.finished
    void drawn()
  } else {
    const copy = { content, contentFormat: isMarkdown ? 'markdown' : 'tiptap-json' } as const
    createRoot(root).render(<SharedText note={copy} onRendered={drawn} />)
  }
})
