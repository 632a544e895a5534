import { lazyComponent } from '@/ui/lazyComponent'

const Nothing = () => null

/** Until it is there, the source is. */
export const LazyLivePreview = lazyComponent(async () => (await import('./LivePreview')).LivePreview, {
  Waiting: Nothing,
})
