import { lazyComponent } from '@/ui/lazyComponent'

const Nothing = () => null

/** The source is shown until this is loaded. */
export const LazyLivePreview = lazyComponent(async () => (await import('./LivePreview')).LivePreview, {
  Waiting: Nothing,
})
