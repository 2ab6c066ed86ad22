// Runs in a world of its own, before any script of the page, which sees of it what is exposed here.
import type { Feature } from './channels.ts'
import {
  createAccountsBinder,
  createChatClient,
  createContactsClients,
  createConversationsClient,
  createDesktopClient,
  createExternalLoginClient,
  createMessagesClient,
  createMyProfileClient,
  createPairLoginClient,
  createWindowClient,
  openTransport,
} from './clients/index.ts'
import type { ExposedGlobals } from './globals.ts'
import type { Capability } from './records.ts'

const { platform, shellVersion, sandboxed, switches } = host
const has = (name: string) => switches.includes(`--quorl-${name}`)
const given = (name: string): Capability =>
  has(name) ? { available: true } : { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' }
const open = (feature: Feature) => openTransport(host, feature)
const channels = {
  google: { available: true },
  wallet: { available: true },
  apple: given('apple-login'),
} as const

const globals: ExposedGlobals = {
  desktopRuntime: {
    platform,
    shellVersion,
    sandboxed,
    ...(has('diagnostics') && { diagnostics: true }),
  },
  ...(has('external-login') && {
    desktopExternalLogin: createExternalLoginClient(open('external-login'), channels),
  }),
  ...(has('accounts') && { desktopAccounts: createAccountsBinder(open('accounts'), channels) }),
  desktopApp: createDesktopClient(open('application')),
  desktopProfiles: createMyProfileClient(open('my-profile'), given('profiles')),
  desktopContacts: createContactsClients((view) => open(`contact-${view}`)),
  desktopChat: createChatClient(open('chat'), given('messages')),
  // The program has no groups yet.
  desktopGroups: { capability: { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' } },
  desktopMessages: createMessagesClient(open('messages'), given('messages')),
  desktopConversations: createConversationsClient(open('conversations'), given('conversations')),
  desktopPairLogin: createPairLoginClient(open('pair-login'), given('pair-login')),
  desktopWindow: createWindowClient(open('window')),
}

for (const [name, value] of Object.entries(globals)) host.expose(name, value)
