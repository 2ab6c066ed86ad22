/*
 * Measures how long a chat of own photos takes to open when the files are large, against the same
 * chat with small ones. Each of two programs on a shared network first sends its photos, which is
 * not part of the measured work, and then offers an open() that the comparison calls. As the chats
 * differ only in the size of the photos, work that is repeated on the full files at each opening
 * shows up as a gap between the two.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import sharp from 'sharp'
import { createChatClient } from '../../src/bridge/chat/chat-client.ts'
import { type ThreadSnapshot, unpackThread } from '../../src/bridge/chat/index.ts'
import { openTransport } from '../../src/bridge/clients/transport.ts'
import { requireData } from '../../src/main/account/data/index.ts'
import { type BenchRow, compare } from '../../tools/bench/compare.ts'
import { openMeasured } from './measured.ts'

const PHOTOS = 30

/** As grainy as from a camera: 12 million pixels take 6 MB, and 400 by 300 take 60 KB. */
const photo = (width: number, height: number): Promise<Buffer> => {
  // Random noise at half the size is enlarged, so one random pixel spreads over about 2 by 2 in
  // the photo. For 4000 by 3000 that takes 2000 × 1500 × 3 = 9,000,000 random bytes. Width and
  // height must be even, as sharp needs whole numbers.
  const grain = { width: width / 2, height: height / 2, channels: 3 } as const
  return sharp(randomBytes(grain.width * grain.height * 3), { raw: grain })
    .resize(width, height)
    .jpeg()
    .toBuffer()
}

/** Somebody who has sent that many photos, and opens their chat again and again. */
async function photographer(net: ServiceNetwork, bytes: Buffer) {
  const program = await openMeasured(net)
  const { owner, core, chatFiles, profile, host } = program
  const { attachmentMedia } = requireData(program.findData, core(), owner.session())
  if (!attachmentMedia) throw new Error('the account keeps no files')

  const { messages } = core()
  const conversationId = messages.addConversation(net.phone.createAccount().did)
  const path = join(profile, 'photo')
  writeFileSync(path, bytes)
  for (let count = 0; count < PHOTOS; count++) {
    const asset = { id: randomUUID(), bytes: bytes.length, sendAs: 'image' } as const
    const uri = await attachmentMedia.stage(asset, { path })
    await messages.sendMediaMessage(conversationId, uri, 'image/jpeg', 0, 0)
    // The photos are sent one after another: the next is staged only when no row is 'sending' any
    // more.
    await program.until((messages) => {
      const rows = messages.getConversation(conversationId)?.messages ?? []
      return rows.every(({ status }) => status !== 'sending')
    })
  }

  const { account, generation } = owner.session()
  const session = { account: account ?? '', generation }
  const client = createChatClient(openTransport(host, 'chat'), { available: true })

  return {
    /** Until the page has whatever it draws. */
    async open(): Promise<void> {
      const opened = await client.open({ session, conversationId })
      if (!opened.ok) throw new Error(opened.error.code)
      const answer = await unpackThread<ThreadSnapshot>(opened.value).getSnapshot()
      const shown = answer.ok ? answer.value.data.messages : undefined
      const rows = shown?.status === 'ready' ? shown.value : []
      // An image that has no address yet is left out of the list, so the count below falls short.
      // The same happens if the messages are not ready. Either way the run stops with an error and
      // does not time an incomplete page.
      const urls = rows.flatMap(({ body }) =>
        body.kind === 'image' ? (body.asset.displayUrl ?? []) : [],
      )
      if (urls.length !== PHOTOS) throw new Error(`${urls.length} photos are shown`)
      await Promise.all(urls.map((url) => chatFiles.resource(url)))
      await opened.value.close()
    },
    close: program.close,
  }
}

/** What a camera makes is scaled down once, and not whenever somebody looks. */
export default async function ownPhotos(): Promise<BenchRow[]> {
  const net = await startServiceNetwork()
  const large = await photographer(net, await photo(4000, 3000))
  const small = await photographer(net, await photo(400, 300))
  const row = await compare({
    measured: `a chat of ${PHOTOS} own photos of 6 MB until all are there, beside photos of 60 KB`,
    noticed: 'pictures and files',
    target: 2,
    run: large.open,
    floor: small.open,
  })
  // The network goes last, since both programs run on it.
  for (const { close } of [large, small, net]) await close()
  return [row]
}
