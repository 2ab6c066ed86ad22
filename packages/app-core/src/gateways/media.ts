import { asRecord, asText, coreConfig, utf8 } from '../lib/index.ts'
import { type JsonClient, ServiceError } from './http/index.ts'
import { plainProof, type SigningSession } from './store/index.ts'

interface MediaPorts extends Pick<JsonClient, 'httpPostJson'> {
  loadDeviceSession(): Promise<SigningSession | null>
}

/** The name under which a sealed object is stored. */
export const mediaKey = (sha256Hex: string): string => `media/${sha256Hex}`

/** Peers name the objects that a device asks for, and it asks for some of them by itself. */
const isSound = (key: string): boolean =>
  !key.startsWith(mediaKey('')) || /^media\/[0-9a-f]{64}$/i.test(key)

/**
 * The device goes wherever the service says, without a click. Behind a service with a certificate it
 * goes only to hosts that have one too: none of the home network could be meant.
 */
const isAsSafe = (url: string, serviceUrl: string): boolean =>
  URL.canParse(url) &&
  (new URL(url).protocol === 'https:' || new URL(serviceUrl).protocol !== 'https:')

export function createMediaGateway({ loadDeviceSession, httpPostJson }: MediaPorts) {
  return {
    /** The address at which this one object may be stored or fetched. It is never logged. */
    async presignMedia(key: string, method: 'put' | 'get'): Promise<string> {
      if (!isSound(key)) throw new ServiceError('ERR_PRESIGN', 'presign: 对象名无效')
      const session = await loadDeviceSession()
      if (!session) throw new ServiceError('ERR_NO_SESSION', 'presign: 未登录(无设备会话)')
      const { nameBaseUrl } = coreConfig()
      const reply = await httpPostJson(nameBaseUrl, '/v1/media/presign', {
        key,
        method,
        ...plainProof(session, utf8(`presign:v1:${method}:${key}`)),
      })
      const url = asText(asRecord(reply).url)
      if (!url) throw new ServiceError('ERR_PRESIGN', 'presign: 响应无 url')
      if (!isAsSafe(url, nameBaseUrl)) throw new ServiceError('ERR_PRESIGN', 'presign: 地址不安全')
      return url
    },
  }
}
