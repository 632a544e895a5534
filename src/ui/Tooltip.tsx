import { Tooltip as Radix } from 'radix-ui'
import { createContext, type ReactElement, type ReactNode, useContext } from 'react'

/** What a tooltip says for a text. Nothing: no provider stands around. */
const Wording = createContext<((text: string) => string) | null>(null)

interface TooltipProviderProps {
  /** Adds what belongs to a text at the moment it shows, as the keys that do the same. */
  wording?(text: string): string
  children: ReactNode
}

/** Mounted once around the page: after one tooltip has shown, its neighbours follow without delay. */
export function TooltipProvider({ wording = asItIs, children }: TooltipProviderProps) {
  return (
    <Radix.Provider delayDuration={450} skipDelayDuration={250} disableHoverableContent>
      <Wording value={wording}>{children}</Wording>
    </Radix.Provider>
  )
}

const asItIs = (text: string) => text

export interface TooltipProps {
  content: ReactNode
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** One element that takes a ref and the usual pointer and focus handlers. */
  children: ReactElement
}

export function Tooltip({ content, side = 'bottom', children }: TooltipProps) {
  const wording = useContext(Wording)
  if (!content) return children
  const tooltip = (
    <Radix.Root>
      <Radix.Trigger
        asChild
        // A closing menu gives the focus back to the button that was clicked; that asks for no explanation.
        onFocus={(event) => {
          if (!event.currentTarget.matches(':focus-visible')) event.preventDefault()
        }}
      >
        {children}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="pointer-events-none z-tooltip max-w-72 animate-fade-in select-none rounded-button bg-tooltip px-2 py-1 text-sm text-on-tooltip"
        >
          {typeof content === 'string' ? <Worded text={content} /> : content}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
  return wording ? tooltip : <TooltipProvider>{tooltip}</TooltipProvider>
}

/** Drawn, and so worded, each time the tooltip shows. */
function Worded({ text }: { text: string }) {
  return useContext(Wording)?.(text) ?? text
}
