/** A sound request for every operation of the services, with its signed bytes written by hand. */
import { onTestFinished } from 'vitest'
import type { Json } from '../../lib/json.ts'
import { startServiceNetwork } from '../../network.ts'
import { createAccountState } from '../../state.ts'
import { post, type Reply } from '../store-client.ts'
import { deviceSteps, removalSteps } from './devices.ts'
import { groupSteps } from './groups.ts'
import { messageSteps } from './messages.ts'
import { backupSteps, nameSteps, relaySteps } from './other-services.ts'
import { privacyGroupSteps } from './privacy-groups.ts'
import { recordSteps } from './records.ts'
import { alice, bob, NOW, type Step } from './steps.ts'

/** Starts a network of two stores for the current test. The steps build on each other. */
export async function startTour() {
  const net = await startServiceNetwork({ stores: 2, now: () => NOW })
  onTestFinished(net.close)
  for (const { did, ik } of [alice, bob]) {
    net.state.accounts.set(`did:vq:${did}`, createAccountState(ik.publicKey))
  }
  const steps = [
    ...relaySteps(net),
    ...deviceSteps,
    ...(await messageSteps(net)),
    ...recordSteps,
    ...groupSteps,
    ...privacyGroupSteps,
    ...nameSteps,
    ...backupSteps(net),
    ...removalSteps,
  ]
  const [relay] = net.services.relayRestUrls

  async function storeOf(address: string): Promise<string> {
    const { body } = await post(relay, '/v1/swarm-lookup', {
      type: 'session',
      addr: `0x${address}`,
    })
    const [{ host, http_port }] = body.endpoints as { host: string; http_port: number }[]
    return `http://${host}:${http_port}`
  }

  /** Finds the node that the step is for, and gives the means to send it any body. */
  async function senderFor({ path, method, at }: Step): Promise<(body: Json) => Promise<Reply>> {
    const base = at ? await storeOf(at) : relay
    if (method !== 'GET') return (body) => post(base, path, body)
    return async (body) => {
      const query = Object.entries(body).map(([name, value]) => [name, String(value)])
      const response = await fetch(`${base}${path}?${new URLSearchParams(query)}`)
      return { status: response.status, body: (await response.json()) as Json }
    }
  }

  return { net, steps, senderFor }
}
