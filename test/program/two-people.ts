import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type PhoneAccount, type ServiceNetwork, startServiceNetwork } from '@quorl/dev-network'
import { openWindowless } from '../../src/main/testing/windowless.ts'
import { type DeskOptions, type OnEnd, openDesk, signIn } from './desk.ts'

/** The window begins no conversation by itself, so the first text comes from another device. */
export async function writeFirst(
  net: ServiceNetwork,
  from: PhoneAccount,
  to: string,
  text: string,
) {
  const profile = mkdtempSync(join(tmpdir(), 'quorl-other-device-'))
  const device = await openWindowless({ services: net.services, profile })
  try {
    await device.signIn((code) => net.phone.endorse(from, code))
    const { messages } = device.core()
    const id = messages.addConversation(to)
    const { promise: sent, resolve } = Promise.withResolvers<void>()
    messages.subscribe(() => {
      const status = messages.getConversation(id)?.messages.at(-1)?.status
      if (status && status !== 'sending') resolve()
    })
    messages.sendMessage(id, text)
    await sent
  } finally {
    await device.close()
    rmSync(profile, { recursive: true })
  }
}

/** Somebody with a new account, signed in at a desk of their own. */
export async function seat(net: ServiceNetwork, onEnd: OnEnd, options?: DeskOptions) {
  const account = net.phone.createAccount()
  const desk = await openDesk(net, onEnd, options)
  const running = await desk.start()
  await signIn(net, account, running.page)
  return { account, desk, ...running }
}

/** Two real programs side by side. Alice has said "hello", and neither has opened the chat. */
export async function aliceAndBob(onEnd: OnEnd, desks: readonly DeskOptions[] = []) {
  const net = await startServiceNetwork()
  onEnd(net.close)
  const [alice, bob] = await Promise.all([seat(net, onEnd, desks[0]), seat(net, onEnd, desks[1])])
  await writeFirst(net, alice.account, bob.account.did, 'hello')
  return { net, alice, bob }
}
