import type { ComponentType } from 'react'

interface VersionCardPlaces {
  /** What a user may choose about updates of the desktop program. Below its check for updates; portable builds have none. */
  DesktopUpdates: ComponentType
  /** At the end of the card. */
  ServerUpgrade: ComponentType
}

export const versionCardPlaces: Partial<VersionCardPlaces> = {}
