import { onFirstUse } from '@/ui/onFirstUse'

/** Without the server, the source can still be edited. */
export const PreviewOnFirstUse = onFirstUse(async () => (await import('../preview/MarkdownPreview')).MarkdownPreview)
