import { startServiceNetwork } from '@quorl/dev-network'
import { CallMediaType, CallResult } from '@quorl/protocol-ts'
import { expect, it, onTestFinished } from 'vitest'
import { ended } from '../headless/call-ends.ts'
import { PATIENCE } from './screen.ts'
import { otherDevice, seat } from './two-people.ts'

it('shows past calls as cards, and the last one in the list', async () => {
  const net = await startServiceNetwork()
  onTestFinished(net.close)
  const alice = await seat(net, onTestFinished)
  const bob = net.phone.createAccount()
  const caller = await otherDevice(net, bob, onTestFinished)

  const endedAtMs = BigInt(Date.now())
  const { did } = alice.account
  const talk = {
    result: CallResult.CALL_RESULT_ANSWERED,
    mediaType: CallMediaType.CALL_MEDIA_TYPE_VIDEO,
    endedAtMs,
    connectedAtMs: endedAtMs - 125_000n,
    durationMs: 125_000n,
  }
  const { terminal } = caller.signaling()
  await terminal(did, ended(did, talk))
  await terminal(did, ended(bob.did, { result: CallResult.CALL_RESULT_REJECTED }))
  await terminal(did, ended(bob.did))

  await alice.page.getByText('语音通话 · 未接来电').waitFor()
  await alice.openChat()
  const titles = alice.page.locator('.call-record-title')
  await expect
    .poll(() => titles.allTextContents(), PATIENCE)
    .toEqual(['通话时长 02:05', '已拒接', '未接来电'])
}, 300_000)
