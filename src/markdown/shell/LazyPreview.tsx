import { lazyComponent } from '@/ui/lazyComponent'

/** Without the server, the source can still be edited. */
export const LazyPreview = lazyComponent(async () => (await import('../preview/MarkdownPreview')).MarkdownPreview)
