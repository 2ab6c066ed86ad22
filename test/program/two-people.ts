import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { openWindowless } from '../headless/windowless.ts'
import { type OnEnd, openDesk, signIn } from './desk.ts'

/** Somebody's other device, whose program has no window. */
export async function otherDevice(net: ServiceNetwork, account: PhoneAccount, onEnd: OnEnd) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-other-device-'))
  const device = await openWindowless({ services: net.services, profile })
  onEnd(async () => {
    await device.close()
    rmSync(profile, { recursive: true })
  })
  await device.signIn((code) => net.phone.endorse(account, code))
  await device.until((messages) => messages.hasSynced())
  return device
}

/** The window begins no conversation by itself, so the first text comes from another device. */
export async function writeFirst(
  net: ServiceNetwork,
  from: PhoneAccount,
  to: string,
  text: string,
  awaited?: 'delivered',
) {
  const ends: Parameters<OnEnd>[0][] = []
  try {
    const device = await otherDevice(net, from, (end) => ends.push(end))
    const id = device.core().messages.addConversation(to)
    device.core().messages.sendMessage(id, text)
    await device.until((messages) => {
      const status = messages.getConversation(id)?.messages[0].status
      return awaited ? status === awaited : status !== 'sending'
    })
  } finally {
    for (const end of ends) await end()
  }
}

/** Somebody with a new account, signed in at a desk of their own. */
export async function seat(net: ServiceNetwork, onEnd: OnEnd) {
  const account = net.phone.createAccount()
  const desk = await openDesk(net, onEnd)
  const running = await desk.start()
  await signIn(net, account, running.page)
  return { account, desk, ...running }
}

type Profile = Parameters<ServiceNetwork['phone']['present']>[1]

/**
 * Two real programs side by side. Alice has said "hello", and neither has opened the chat. Bob looks at
 * her profile as soon as he hears of her, and not again for a while.
 */
export async function aliceAndBob(onEnd: OnEnd, alicesProfile?: Profile) {
  const net = await startServiceNetwork()
  onEnd(net.close)
  const [alice, bob] = await Promise.all([seat(net, onEnd), seat(net, onEnd)])
  if (alicesProfile) net.phone.present(alice.account, alicesProfile)
  await writeFirst(net, alice.account, bob.account.did, 'hello')
  return { net, alice, bob }
}
