export type CryptoErrorCode =
  | 'INVALID_INPUT'
  | 'DECRYPT_FAILED'
  | 'HINT_DECRYPT_FAILED'
  | 'REMARK_DECRYPT_FAILED'
  | 'GROUP_MSG_DECRYPT_FAILED'
  | 'GROUP_KEY_DIST_INVALID'
  | 'SEALED_BOX_OPEN_FAILED'
  | 'MEDIA_DECRYPT_FAILED'
  | 'UNSUPPORTED_POSEIDON_ARITY'

/** Callers decide by `code`. The message is for logs, so it holds no key and no plaintext. */
export class CryptoError extends Error {
  override readonly name = 'CryptoError'
  readonly code: CryptoErrorCode

  constructor(code: CryptoErrorCode, message: string) {
    super(message)
    this.code = code
  }
}
