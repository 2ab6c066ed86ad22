// Runs in a world of its own, before any script of the page, which sees of it what is exposed here.
import {
  type BridgeHost,
  createChatClient,
  createConversationsClient,
  createDesktopClient,
  createMessagesClient,
  createPairLoginClient,
  createWindowClient,
  openTransport,
} from './clients/index.ts'
import type { ExposedGlobals } from './globals.ts'
import type { Capability } from './records.ts'

function createGlobals(host: BridgeHost): ExposedGlobals {
  const { platform, shellVersion, sandboxed, switches } = host

  const given = (name: string): Capability =>
    switches.includes(`--quorl-${name}`)
      ? { available: true }
      : { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' }

  return {
    desktopRuntime: {
      platform,
      shellVersion,
      sandboxed,
      ...(given('diagnostics').available && { diagnostics: true }),
    },
    desktopApp: createDesktopClient(openTransport(host, 'application')),
    desktopChat: createChatClient(openTransport(host, 'chat'), given('messages')),
    // Its page switch is the direct chat's, so that it is missing has to be said here.
    desktopGroups: { capability: { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' } },
    desktopMessages: createMessagesClient(openTransport(host, 'messages'), given('messages')),
    desktopConversations: createConversationsClient(
      openTransport(host, 'conversations'),
      given('conversations'),
    ),
    desktopPairLogin: createPairLoginClient(openTransport(host, 'pair-login'), given('pair-login')),
    desktopWindow: createWindowClient(openTransport(host, 'window')),
  }
}

for (const [name, value] of Object.entries(createGlobals(host))) host.expose(name, value)
