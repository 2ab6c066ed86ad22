// A wallet on somebody's phone. It is a process of its own: its library keeps one state for all who
// load it, and would share that of a program in the same process.
import { fromHex, hex } from '../lib/bytes.ts'
import { createWallet } from '../lib/wallet.ts'
import type { ToWallet, WalletAnswer } from './wallet.ts'

const [relayUrl = '', key = ''] = process.argv.slice(2)
process.on('disconnect', () => process.exit())

// It asks the makers' servers who a program is. None of them is on this network.
globalThis.fetch = async () => {
  throw new Error('offline')
}
const { SignClient } = await import('@walletconnect/sign-client')

const wallet = createWallet(fromHex(key))
const address = `0x${hex(wallet.address)}`
let answer: WalletAnswer = 'sign'

const client = await SignClient.init({
  relayUrl,
  projectId: '0'.repeat(32),
  metadata: { name: 'MetaMask', description: '', url: 'https://wallet.example', icons: [] },
  logger: 'silent',
  telemetryEnabled: false,
})

client.on('session_proposal', async ({ id, params }) => {
  const asked = [params.requiredNamespaces, params.optionalNamespaces]
  const chains = new Set(asked.flatMap(({ eip155 }) => eip155?.chains ?? []))
  const eip155 = {
    accounts: [...chains].map((chain) => `${chain}:${address}`),
    methods: ['personal_sign', 'eth_signTypedData_v4'],
    events: ['chainChanged', 'accountsChanged'],
  }
  await client.approve({ id, namespaces: { eip155 } })
})

client.on('session_request', async ({ id, topic, params: { request } }) => {
  if (answer === 'silent') return
  const [text = ''] = request.params as string[]
  const isWilling = answer === 'sign' && request.method === 'personal_sign'
  const result = `0x${hex(wallet.sign(fromHex(text.slice(2))))}`
  const outcome = isWilling ? { result } : { error: { code: 4001, message: 'User rejected' } }
  await client.respond({ topic, response: { id, jsonrpc: '2.0', ...outcome } })
})

process.on('message', async (message: ToWallet) => {
  answer = message.answer
  if (message.uri === undefined) return
  const failure = await client.pair({ uri: message.uri }).then(
    () => '',
    (error: unknown) => String(Object(error).message ?? error),
  )
  process.send?.({ failure })
})
process.send?.({ failure: '' }) // it is ready
