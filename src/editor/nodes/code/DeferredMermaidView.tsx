/*
 * A hook decides between the diagram and a placeholder whose button asks for the rendering at
 * once. The wrapper stays in place in both states, because it carries the ref that the hook
 * observes, and its minimum height keeps the placeholder from collapsing.
 */
import { useTranslation } from 'react-i18next'
import { useHeavyNodeRendering } from '@/content/runtime/useHeavyNodeRendering'
import { MermaidView } from './MermaidView'
import '@/editor/texts'

/** A diagram that is rendered when it comes near the viewport; in lightweight mode only on request. */
export function DeferredMermaidView({ source }: { source: string }) {
  const { t } = useTranslation()
  // Blank source is mounted at once: `MermaidView` returns null for it, so a placeholder would
  // announce a diagram that never appears. For other source the hook decides.
  const rendering = useHeavyNodeRendering({
    forceMount: !source.trim(),
    rootMargin: '1200px 0px',
    manualInLightweight: true,
  })
  const isMounted = rendering.shouldRenderHeavyContent
  return (
    <div
      ref={rendering.observeRef}
      data-mermaid-runtime-state={isMounted ? 'mounted' : 'deferred'}
      style={{
        ...(!isMounted && { minHeight: 150 }),
        ...(rendering.lazyEnabled && { contentVisibility: 'auto', containIntrinsicSize: 'auto 240px' }),
      }}
    >
      {isMounted ? (
        <MermaidView source={source} />
      ) : (
        <div contentEditable={false} className="mermaid-view-deferred">
          <strong>{t('diagram.deferred')}</strong>
          <span>{t(rendering.requiresInteraction ? 'diagram.deferredManual' : 'diagram.deferredNear')}</span>
          <button
            type="button"
            onMouseDown={(event) => event.preventDefault()}
            onClick={rendering.requestRender}
            className="mermaid-view-retry"
          >
            {t('diagram.renderNow')}
          </button>
        </div>
      )}
    </div>
  )
}
