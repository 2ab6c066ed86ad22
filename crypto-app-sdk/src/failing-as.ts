import { CryptoError, type CryptoErrorCode } from './errors.ts'

/** Whatever makes `work` fail reaches the caller under this code, the cause behind the message. */
export function failingAs<T>(code: CryptoErrorCode, message: string, work: () => T): T {
  try {
    return work()
  } catch (cause) {
    throw new CryptoError(code, `${message}：${cause}`)
  }
}
