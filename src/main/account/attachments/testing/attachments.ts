import { randomUUID } from 'node:crypto'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type MediaItem, mediaFrameItems, parseMedia } from '@quorl/app-core/domains/message'
import { createMediaGateway } from '@quorl/app-core/gateways'
import { didKey } from '@quorl/app-core/lib'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { onTestFinished } from 'vitest'
import { signIn } from '../../../../../packages/app-core/src/gateways/testing/signed-in.ts'
import { temporaryDirectory } from '../../../../../packages/persistence/src/testing/database.ts'
import { createAttachmentMedia } from '../attachment-media.ts'
import { createAccountTransferWork } from '../index.ts'

/** The first item that a message's text brings. */
export function itemOf(text: string): MediaItem {
  const frame = parseMedia(text)
  if (!frame) throw new Error('no media')
  return mediaFrameItems(frame)[0]
}

/** An account's attachments on the local network, without the rest of the program. */
export function attachmentsOn(
  net: ServiceNetwork,
  parent = temporaryDirectory(),
  account = net.phone.createAccount(),
) {
  const { json, loadDeviceSession } = signIn(net, account)
  const { presignMedia } = createMediaGateway({ ...json, loadDeviceSession })
  const work = createAccountTransferWork()
  const media = createAttachmentMedia({ parent, account: account.did, work, fetch, presignMedia })
  const directory = join(parent, didKey(account.did))

  async function stageBytes(bytes: Uint8Array): Promise<string> {
    const id = randomUUID()
    const path = join(parent, id)
    writeFileSync(path, bytes)
    return media.stage({ id, bytes: bytes.length, sendAs: 'file' }, { path })
  }

  return {
    ...media,
    account,
    directory,
    files: () => readdirSync(directory),
    stageBytes,

    /** Stores the bytes, and gives the item that a message would carry. */
    async send(bytes: Uint8Array, onProgress?: (ratio: number) => void): Promise<MediaItem> {
      const uri = await stageBytes(bytes)
      return itemOf(await media.mediaUpload.prepareFileFrame(uri, { onProgress }))
    },
  }
}

export async function twoAccounts() {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  return { net, alice: attachmentsOn(net), bob: attachmentsOn(net) }
}
