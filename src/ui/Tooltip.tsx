import { Tooltip as Radix } from 'radix-ui'
import { createContext, type ReactElement, type ReactNode, useContext } from 'react'

const HasProvider = createContext(false)

/** Mounted once around the page: after one tooltip has shown, its neighbours follow without delay. */
export function TooltipProvider({ children }: { children: ReactNode }) {
  return (
    <Radix.Provider delayDuration={450} skipDelayDuration={250} disableHoverableContent>
      <HasProvider value={true}>{children}</HasProvider>
    </Radix.Provider>
  )
}

export interface TooltipProps {
  content: ReactNode
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** One element that takes a ref and the usual pointer and focus handlers. */
  children: ReactElement
}

export function Tooltip({ content, side = 'bottom', children }: TooltipProps) {
  const hasProvider = useContext(HasProvider)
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
          {content}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
  return hasProvider ? tooltip : <TooltipProvider>{tooltip}</TooltipProvider>
}
