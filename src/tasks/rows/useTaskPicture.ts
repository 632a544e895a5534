import { useEffect, useState } from 'react'
import { api } from '@/api'
import { fetchFileAsUser } from '@/api/fetchFile'

/** Cached object URLs. Images are loaded with `fetch`, because `<img>` can't send the session token. */
const pictureUrls = new Map<string, Promise<string>>()

/** The image's object URL; undefined while it is loading or if it isn't available. */
export function useTaskPicture(id: string): string | undefined {
  const [url, setUrl] = useState<string>()
  useEffect(() => {
    let isCurrent = true
    let loading = pictureUrls.get(id)
    if (!loading) {
      loading = fetchPicture(id)
      pictureUrls.set(id, loading)
    }
    loading.then(
      (loadedUrl) => isCurrent && setUrl(loadedUrl),
      (error) => {
        console.warn('[tasks] picture not loaded', error)
        pictureUrls.delete(id)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [id])

  return url
}

function fetchPicture(id: string): Promise<string> {
  return fetchFileAsUser(api.taskAttachments.urlFor(id), {}, async (answer) => {
    if (!answer.ok) throw new Error(`fetch image failed: ${answer.status}`)
    return URL.createObjectURL(await answer.blob())
  })
}
