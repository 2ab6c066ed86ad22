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

export function createMediaGateway({ loadDeviceSession, httpPostJson }: MediaPorts) {
  return {
    /** The address at which this one object may be stored or fetched. It is never logged. */
    async presignMedia(key: string, method: 'put' | 'get'): Promise<string> {
      if (!isSound(key)) throw new ServiceError('ERR_PRESIGN', 'presign: 对象名无效')
      const session = await loadDeviceSession()
      if (!session) throw new ServiceError('ERR_NO_SESSION', 'presign: 未登录(无设备会话)')
      const reply = await httpPostJson(coreConfig().nameBaseUrl, '/v1/media/presign', {
        key,
        method,
        ...plainProof(session, utf8(`presign:v1:${method}:${key}`)),
      })
      const url = asText(asRecord(reply).url)
      if (!url) throw new ServiceError('ERR_PRESIGN', 'presign: 响应无 url')
      return url
    },
  }
}
