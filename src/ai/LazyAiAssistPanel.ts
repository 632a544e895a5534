import { lazyDialog } from '@/ui/lazyComponent'

/** Loads the panel on demand, for both editors. */
export const LazyAiAssistPanel = lazyDialog(async () => (await import('./AiAssistPanel')).AiAssistPanel)
