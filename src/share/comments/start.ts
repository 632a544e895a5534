import { openUnsentStore, registerUnsentContent } from '@/offline'

/** Comments are sent by the user alone. Until then they wait beside their note. */
export function startComments(): void {
  const listPlaces = () =>
    openUnsentStore('comments')
      .list()
      .map(({ id }) => id)
  registerUnsentContent({ listPlaces, load: () => import('./commentsAsNotes') })
}
