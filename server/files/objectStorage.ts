import { open } from 'node:fs/promises'
import { Agent as HttpAgent } from 'node:http'
import { Agent as HttpsAgent } from 'node:https'
import { Readable } from 'node:stream'
import { HttpError, invalid } from '../httpError'
import { isPrivateHost, publicLookup } from '../network/privateNetwork'

interface StorageSettings {
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  secretAccessKey: string
  /** The bucket's name is part of the path, not of the host name. */
  usePathStyle: boolean
  allowPrivateNetwork: boolean
}

export type ObjectStorage = Awaited<ReturnType<typeof openObjectStorage>>

/** Milliseconds, shorter than the client's timeout. */
const requestTimeout = 18_000
/** Milliseconds without data. Large files may take longer in all. */
const socketTimeout = 120_000

/** Client for a bucket of an S3-compatible storage. Its functions throw an `HttpError` that explains the failure. */
export async function openObjectStorage(settings: StorageSettings) {
  const { hostname, protocol } = new URL(settings.endpoint)
  if (!/^https?:$/.test(protocol)) {
    throw invalid('The endpoint must begin with http or https.', '端点必须以 http 或 https 开头')
  }
  if (!settings.allowPrivateNetwork && isPrivateHost(hostname)) {
    throw invalid('This address is in a private network.', '该地址位于内网')
  }
  // Otherwise it warns that its later versions will need a newer Node.js.
  process.env.AWS_SDK_JS_NODE_VERSION_SUPPORT_WARNING_DISABLED = 'true'
  const { S3Client, PutObjectCommand, GetObjectCommand, HeadObjectCommand, DeleteObjectCommand } = await import(
    '@aws-sdk/client-s3'
  )
  const agentOptions = settings.allowPrivateNetwork ? {} : { lookup: publicLookup }
  const client = new S3Client({
    endpoint: settings.endpoint,
    region: settings.region || 'auto',
    forcePathStyle: settings.usePathStyle,
    credentials: { accessKeyId: settings.accessKeyId, secretAccessKey: settings.secretAccessKey },
    maxAttempts: 2,
    // Some S3-compatible storages refuse the checksums that the library adds by default.
    requestChecksumCalculation: 'WHEN_REQUIRED',
    responseChecksumValidation: 'WHEN_REQUIRED',
    requestHandler: {
      httpAgent: new HttpAgent(agentOptions),
      httpsAgent: new HttpsAgent(agentOptions),
      connectionTimeout: requestTimeout,
      socketTimeout,
    },
  })
  const { bucket: Bucket } = settings
  const withTimeout = () => ({ abortSignal: AbortSignal.timeout(requestTimeout) })

  async function put(Key: string, Body: string | Uint8Array, type: string, cache = 'no-cache'): Promise<void> {
    const command = new PutObjectCommand({ Bucket, Key, Body, ContentType: type, CacheControl: cache })
    await client.send(command, withTimeout()).catch(throwStorageError)
  }

  async function remove(Key: string): Promise<void> {
    await client.send(new DeleteObjectCommand({ Bucket, Key }), withTimeout()).catch(throwStorageError)
  }

  /** For files of any size. The storage verifies the checksum. */
  async function upload(Key: string, path: string, size: number, md5: string): Promise<void> {
    const Body = (await open(path)).createReadStream()
    const command = new PutObjectCommand({ Bucket, Key, Body, ContentLength: size, ContentMD5: md5 })
    await client.send(command).catch(throwStorageError)
  }

  function download(Key: string): Promise<Readable | undefined> {
    return ignoreNotFound(async () =>
      Readable.from(translateErrors((await client.send(new GetObjectCommand({ Bucket, Key }))).Body as Readable)),
    )
  }

  function sizeOf(Key: string): Promise<number | undefined> {
    return ignoreNotFound(
      async () => (await client.send(new HeadObjectCommand({ Bucket, Key }), withTimeout())).ContentLength ?? 0,
    )
  }

  return {
    put,
    remove,
    upload,
    download,
    sizeOf,
    /** Writes and deletes a small object. Uses nothing else, since access keys may have no other rights. */
    async test(folder: string) {
      const key = `${folder}sorna-connection-test.txt`
      await put(key, 'ok', 'text/plain')
      await remove(key)
    },
  }
}

async function ignoreNotFound<T>(request: () => Promise<T>): Promise<T | undefined> {
  try {
    return await request()
  } catch (error) {
    const { $metadata } = error as { $metadata?: { httpStatusCode?: number } }
    if ($metadata?.httpStatusCode === 404) return undefined
    return throwStorageError(error)
  }
}

async function* translateErrors(content: Readable) {
  try {
    yield* content
  } catch (error) {
    throwStorageError(error)
  }
}

/** Throws the storage's error as a text for administrators. Its status codes would look like this server's own. */
function throwStorageError(error: unknown): never {
  const { name, message, $metadata } = error as Error & { $metadata?: { httpStatusCode?: number } }
  const status = $metadata?.httpStatusCode
  console.warn('The storage of files:', message)
  if (status === 401 || status === 403) {
    throw new HttpError(502, 'STORAGE_REFUSED', {
      en: 'The file storage rejected this access key.',
      zh: '文件存储拒绝了该访问密钥',
    })
  }
  if (status === 404 || name === 'NoSuchBucket') {
    throw new HttpError(502, 'STORAGE_NO_BUCKET', {
      en: 'The file storage has no bucket with this name.',
      zh: '文件存储中没有该存储桶',
    })
  }
  throw new HttpError(502, 'STORAGE_AWAY', {
    en: 'The file storage is not responding. Please try again later.',
    zh: '文件存储没有响应，请稍后重试',
  })
}
