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
  /** false: draw a cheap placeholder. */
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
  const isLazy = !decision.capabilities.eagerHeavyNodes
  const [element, setElement] = useState<Element | null>(null)
  const isAttached = useRef(false)
  const [isNear, setNear] = useState(!isLazy)
  const [isRequested, setRequested] = useState(false)

  const isEager = !isLazy || forceMount || isRequested
  const requiresInteraction = !isEager && manualInLightweight && decision.mode === 'lightweight-edit'

  useEffect(() => {
    // The first time round the element is there already, though not in this drawing: nothing must be drawn for it yet.
    const cannotObserve = !isAttached.current || typeof IntersectionObserver === 'undefined'
    const isNearAnyway = isEager || (!requiresInteraction && cannotObserve)
    setNear(isNearAnyway)
    if (isNearAnyway || requiresInteraction || !element) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true)
      },
      // The margin counts for the window, and for the scrolled sheet inside it.
      { rootMargin, scrollMargin: rootMargin },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [element, isEager, requiresInteraction, rootMargin])

  return {
    decision,
    lazyEnabled: isLazy,
    requiresInteraction,
    shouldRenderHeavyContent: isEager || (!requiresInteraction && isNear),
    observeRef: useCallback((next) => {
      isAttached.current = next !== null
      setElement(next)
    }, []),
    requestRender: useCallback(() => setRequested(true), []),
  }
}
