export interface NativeHttpRequest {
  url: string
  method: string
  headers: Record<string, string>
  data?: unknown
  /** Also with "text", the phone may hand over JSON that it has read already. */
  responseType: 'json' | 'text'
}

interface NativeHttpAnswer {
  status: number
  headers: Record<string, string>
  data: unknown
}

/** Sends a request through the phone's own network layer, past the web view. */
export async function sendNativeHttp(request: NativeHttpRequest): Promise<NativeHttpAnswer> {
  const { CapacitorHttp } = await import('@capacitor/core')
  return CapacitorHttp.request(request)
}
