import { useCallback, useSyncExternalStore } from 'react'
import { announce, on } from '@/lib/events'
import { readLocalStorage, removeFromLocalStorage, writeLocalStorage } from '@/lib/localStorage'

const storageKey = 'sorna.markdown.live-preview.v1'
/** Used if the choice can't be stored; it is then valid until the page is reloaded. */
let isOnWithoutStorage = false

/** Whether live preview is enabled, for all Markdown editors on this device. */
export function useLivePreviewChoice(): [isOn: boolean, choose: (isOn: boolean) => void] {
  const setOn = useCallback((next: boolean) => {
    isOnWithoutStorage = next && !writeLocalStorage(storageKey, '1')
    if (!next) removeFromLocalStorage(storageKey)
    announce('sorna:live-preview-changed')
  }, [])

  return [useSyncExternalStore(subscribe, isOn), setOn]
}

const isOn = () => isOnWithoutStorage || readLocalStorage(storageKey) === '1'

function subscribe(listener: () => void): () => void {
  function onStorage({ key }: StorageEvent): void {
    if (key === storageKey || key === null) listener()
  }
  const stop = on('sorna:live-preview-changed', listener)
  window.addEventListener('storage', onStorage)
  return () => {
    stop()
    window.removeEventListener('storage', onStorage)
  }
}
