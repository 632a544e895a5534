import type { ComponentType } from 'react'

interface VersionCardPlaces {
  /** At the end of the card. */
  ServerUpgrade: ComponentType
}

export const versionCardPlaces: Partial<VersionCardPlaces> = {}
