import { lazyComponent } from '@/ui/lazyComponent'

/** Loaded on demand. If that fails offline, the source can still be edited. */
export const LazyPreview = lazyComponent(async () => (await import('../preview/MarkdownPreview')).MarkdownPreview)
