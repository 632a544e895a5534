export interface NativeHttpRequest {
  url: string
  method: string
  headers: Record<string, string>
  data?: unknown
  /** Even with "text", the phone may return parsed JSON. */
  responseType: 'json' | 'text'
}

interface NativeHttpAnswer {
  status: number
  headers: Record<string, string>
  data: unknown
}

/** Sends a request through the phone's network stack instead of the web view's. */
export async function sendNativeHttp(request: NativeHttpRequest): Promise<NativeHttpAnswer> {
  const { CapacitorHttp } = await import('@capacitor/core')
  return CapacitorHttp.request(request)
}
