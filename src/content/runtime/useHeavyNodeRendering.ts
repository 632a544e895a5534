import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { EditorRuntimeDecision } from './decideEditorRuntime'
import { getEditorRuntimeDecision, subscribeEditorRuntime } from './runtimeState'

interface HeavyNodeOptions {
  /** Renders immediately, in every mode. */
  forceMount?: boolean
  /** Distance from the viewport at which a node is rendered. */
  rootMargin?: string
  /** In lightweight mode, render after a click instead of near the viewport. */
  manualInLightweight?: boolean
}

interface HeavyNodeRendering {
  decision: EditorRuntimeDecision
  lazyEnabled: boolean
  /** Whether to display a control that calls `requestRender`. */
  requiresInteraction: boolean
  /** If false, display a placeholder. */
  shouldRenderHeavyContent: boolean
  observeRef(element: Element | null): void
  requestRender(): void
}

/** Delays the expensive content of a node view until it is near the viewport, or requested. */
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
    // `element` isn't in the state during the first effect. Don't render before the observer has reported its position.
    const cannotObserve = !isAttached.current || typeof IntersectionObserver === 'undefined'
    const isNearAnyway = isEager || (!requiresInteraction && cannotObserve)
    setNear(isNearAnyway)
    if (isNearAnyway || requiresInteraction || !element) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true)
      },
      // `rootMargin` applies to the window, `scrollMargin` to the scroll container inside it.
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
