/*
 * Times how long a chat answer takes to draw in a real page. Sixty earlier messages keep their
 * keys while one answer is drawn below them, either whole under a new id or growing under a single
 * id. Each draw goes through the same React root and replaces the one before. The bench starts it
 * all through window.measure.
 */
import '@/allTexts'
import '@/ai/chat/chat.css'
import '@/ui/styles.css'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { ChatMessageItem } from '@/ai/chat/ChatMessageItem'
import type { AiChatMessage } from '@/ai/chat/messages'
import { startI18n } from '@/i18n'
import { TooltipProvider } from '@/ui/Tooltip'

/* The page of `answer.bench.ts`: a talk of sixty messages, and an answer that is arriving below it. */

startI18n()
const part = (number: number) =>
  `## Part ${number}\n\nSome **words** about \`part ${number}\`, with [a link](https://example.com).\n\n- one\n- two\n\n`

const whole = Array.from({ length: 150 }, (_, number) => part(number)).join('')
const earlier = Array.from({ length: 60 }, (_, number): AiChatMessage => {
  return { id: `a-${number}`, role: number % 2 ? 'assistant' : 'user', content: part(number).repeat(5) }
})

const root = createRoot(document.getElementById('root') as HTMLElement)
const nothing = () => {}

/** Milliseconds until the answer stands in the page. */
function draw(content: string, id = 'a-new'): number {
  const start = performance.now()
  const answer: AiChatMessage = { id, role: 'assistant', content, isStreaming: true }
  // Without flushSync React may only schedule the work, and the clock would stop before the answer
  // is in the page.
  flushSync(() =>
    root.render(
      <TooltipProvider>
        {[...earlier, answer].map((message) => (
          <ChatMessageItem
            key={message.id}
            message={message}
            isAnswering
            onOpenReference={nothing}
            onEdit={async () => true}
            onRegenerate={nothing}
            onDelete={nothing}
          />
        ))}
      </TooltipProvider>,
    ),
  )
  // Asking for a box forces layout, so that cost falls inside the measured time.
  document.body.getBoundingClientRect()
  return performance.now() - start
}

async function measure() {
  draw('warm')
  for (let round = 0; round < 3; round += 1) draw(whole, `a-warm-${round}`)
  // A new id is a new key, so React mounts the whole answer afresh each time. Of five sorted
  // times, index 2 is the middle one.
  const once = [0, 1, 2, 3, 4].map((round) => draw(whole, `a-once-${round}`)).sort((a, b) => a - b)[2]
  const steps: number[] = []
  // Here the id stays the same, so after the first step React updates one mounted answer at 400,
  // 600, 800 characters and so on.
  for (let length = 200; length <= whole.length; length += 200) {
    steps.push(draw(whole.slice(0, length)))
    await new Promise(requestAnimationFrame)
  }
  // One pause of the machine itself says nothing.
  return { once, longest: steps.sort((a, b) => b - a)[2] }
}

Object.assign(window, { measure })
