import { saveFileBytes } from '@quorl/platform-desktop/files'

export interface SaveQrOptions {
  /** What is offered to the user. */
  readonly name: string
  readonly payload: string
  /** Throws once the account is another. */
  assertSession(): void
  /** Asks for a place. Null when cancelled. */
  chooseFile(name: string): Promise<string | null>
}

const LOOK = { type: 'png', width: 512, margin: 4, errorCorrectionLevel: 'M' } as const

/** Saves a code as a picture, where the user wants it. */
export async function saveQrPng(options: SaveQrOptions): Promise<{ kind: 'cancelled' | 'saved' }> {
  const { name, payload, assertSession, chooseFile } = options
  assertSession()
  const path = await chooseFile(name)
  assertSession()
  if (path === null) return { kind: 'cancelled' }
  const { default: qr } = await import('qrcode')
  const bytes = await qr.toBuffer(payload, LOOK)
  assertSession()
  await saveFileBytes(bytes, path, assertSession)
  return { kind: 'saved' }
}
