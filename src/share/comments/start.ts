import { openUnsentStore, registerUnsentContent } from '@/offline'

/** Registers unsent comments, so that they become notes if their author loses access to the commented note. */
export function startComments(): void {
  const listContainers = () =>
    openUnsentStore('comments')
      .list()
      .map(({ id }) => id)
  registerUnsentContent({ listContainers, load: () => import('./commentsAsNotes') })
}
