/*
 * Lists the available skins, stores the chosen one in localStorage and applies it as `data-skin`
 * on the root element. applyStoredSkin sets the attribute at the start and follows other tabs,
 * while useSkin keeps the state of the components that show or change the choice.
 */
import { useCallback, useEffect, useState } from 'react'
import type { TextKey } from '@/i18n'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'

type Skin = 'default' | 'macos'

export interface SkinCard {
  key: Skin
  titleKey: TextKey
  descriptionKey: TextKey
  preview: { background: string; sidebar: string; accent: string; text: string }
}

export const skinCatalogue: readonly SkinCard[] = [
  {
    key: 'default',
    titleKey: 'appearance.skinDefault',
    descriptionKey: 'appearance.skinDefaultDesc',
    preview: { background: '#ffffff', sidebar: '#f3f4f6', accent: '#3b82f6', text: '#111827' },
  },
  {
    key: 'macos',
    titleKey: 'appearance.skinMacos',
    descriptionKey: 'appearance.skinMacosDesc',
    preview: { background: '#ECECEC', sidebar: 'rgba(246,246,246,0.85)', accent: '#007AFF', text: '#000000' },
  },
]

const skins = skinCatalogue.map(({ key }) => key)
const storageKey = 'sorna-note-skin'

export function useSkin(): { skin: Skin; setSkin(skin: Skin): void; skins: readonly Skin[] } {
  const [skin, setSkinState] = useState(readSkin)

  // Updates only the React state. The attribute follows through the listener of applyStoredSkin,
  // which must be active for that.
  useEffect(() => onSkinChangedInOtherTab(setSkinState), [])

  const setSkin = useCallback((next: Skin) => {
    writeLocalStorage(storageKey, next)
    // The browser sends `storage` events to other tabs only, so this tab has to apply the skin and
    // set the state itself.
    applySkin(next)
    setSkinState(next)
  }, [])

  return { skin, setSkin, skins }
}

/**
 * Returns the function that removes the listener, so it can be passed to useEffect directly.
 */
export function applyStoredSkin(): () => void {
  applySkin(readSkin())
  return onSkinChangedInOtherTab(applySkin)
}

function onSkinChangedInOtherTab(listener: (skin: Skin) => void): () => void {
  function onStorage(event: StorageEvent): void {
    if (event.key === storageKey) listener(readSkin())
  }
  window.addEventListener('storage', onStorage)
  return () => window.removeEventListener('storage', onStorage)
}

function readSkin(): Skin {
  const stored = readLocalStorage(storageKey)
  // Unknown text, such as a skin that no longer exists, gives 'default'.
  return skins.find((skin) => skin === stored) ?? 'default'
}

function applySkin(skin: Skin): void {
  if (skin === 'default') delete document.documentElement.dataset.skin
  else document.documentElement.dataset.skin = skin
}
