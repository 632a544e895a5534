import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { EditorRuntimeDecision } from './decideEditorRuntime'
import { getEditorRuntimeDecision, subscribeEditorRuntime } from './runtimeState'

interface HeavyNodeOptions {
  /** Render at once, whatever the mode. */
  forceMount?: boolean
  /** How far outside the viewport a node already counts as near. */
  rootMargin?: string
  /** In a lightweight note, wait for a click instead of the viewport. */
  manualInLightweight?: boolean
}

interface HeavyNodeRendering {
  decision: EditorRuntimeDecision
  lazyEnabled: boolean
  /** Offer a control that calls `requestRender`. */
  requiresInteraction: boolean
  /** False: draw a cheap placeholder. */
  shouldRenderHeavyContent: boolean
  observeRef(element: Element | null): void
  requestRender(): void
}

/** Lets a node view put off its expensive content until it comes near the viewport, or is asked for. */
export function useHeavyNodeRendering({
  forceMount = false,
  rootMargin = '900px 0px',
  manualInLightweight = false,
}: HeavyNodeOptions = {}): HeavyNodeRendering {
  const decision = useSyncExternalStore(subscribeEditorRuntime, getEditorRuntimeDecision)
  const lazyEnabled = !decision.capabilities.eagerHeavyNodes
  const [element, setElement] = useState<Element | null>(null)
  const isAttached = useRef(false)
  const [near, setNear] = useState(!lazyEnabled)
  const [requested, setRequested] = useState(false)

  const eager = !lazyEnabled || forceMount || requested
  const requiresInteraction = !eager && manualInLightweight && decision.mode === 'lightweight-edit'

  useEffect(() => {
    // The first time round the element is there already, though not in this drawing: nothing must be drawn for it yet.
    const cannotObserve = !isAttached.current || typeof IntersectionObserver === 'undefined'
    const isNearAnyway = eager || (!requiresInteraction && cannotObserve)
    setNear(isNearAnyway)
    if (isNearAnyway || requiresInteraction || !element) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) setNear(true)
      },
      // The margin counts for the window, and for the scrolled sheet inside it.
      { rootMargin, scrollMargin: rootMargin },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [element, eager, requiresInteraction, rootMargin])

  return {
    decision,
    lazyEnabled,
    requiresInteraction,
    shouldRenderHeavyContent: eager || (!requiresInteraction && near),
    observeRef: useCallback((next) => {
      isAttached.current = next !== null
      setElement(next)
    }, []),
    requestRender: useCallback(() => setRequested(true), []),
  }
}
