/*
 * Loads the assist panel through a dynamic import, wrapped by `lazyDialog`.
 */
import { lazyDialog } from '@/ui/lazyComponent'

export const LazyAiAssistPanel = lazyDialog(async () => (await import('./AiAssistPanel')).AiAssistPanel)
