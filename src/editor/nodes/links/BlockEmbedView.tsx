/*
 * Shows an embedded block in the editor, or a placeholder button in its place while the
 * heavy-rendering hook holds the content back. The hook observes the wrapper through its ref and
 * decides between the two, and a click on the button asks it to render.
 */
import { useTranslation } from 'react-i18next'
import { useHeavyNodeRendering } from '@/content/runtime/useHeavyNodeRendering'
import type { NodeViewProps } from '../componentNodeView'
import { BlockEmbedCard } from './BlockEmbedCard'
import '@/editor/texts'

export function BlockEmbedView({ node, selected }: NodeViewProps) {
  const { t } = useTranslation()
  // A node without the attribute gives an empty string, so the card still gets a string and not
  // `undefined`.
  const href = String(node.attrs.href ?? '')
  // Selecting the node passes `forceMount`, so the placeholder isn't meant to stay on an embed the
  // user is working with.
  const rendering = useHeavyNodeRendering({
    forceMount: selected,
    rootMargin: '1000px 0px',
    manualInLightweight: true,
  })
  const isMounted = rendering.shouldRenderHeavyContent
  return (
    <div
      ref={rendering.observeRef}
      data-sorna-block-embed={href}
      data-block-embed-runtime-state={isMounted ? 'mounted' : 'deferred'}
      data-selected={selected}
      style={{
        ...(!isMounted && { minHeight: 96 }),
        ...(rendering.lazyEnabled && { contentVisibility: 'auto', containIntrinsicSize: 'auto 120px' }),
      }}
    >
      {isMounted ? (
        <BlockEmbedCard href={href} />
      ) : (
        <button
          type="button"
          onMouseDown={(event) => event.preventDefault()}
          onClick={rendering.requestRender}
          className="block-embed-card"
        >
          <strong>{t('embed.notLoaded')}</strong>
          <span>{t(rendering.requiresInteraction ? 'embed.loadOnClick' : 'embed.loadNear')}</span>
        </button>
      )}
    </div>
  )
}
