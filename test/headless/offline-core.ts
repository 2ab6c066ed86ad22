import { type AppCore, type AppLifecyclePort, createAppCore } from '@quorl/app-core/api'
import type {
  AccountData,
  ConversationData,
  ConversationDisplay,
} from '../../src/main/account/data/index.ts'

/** A core that knows no services. */
export function offlineCore(lifecycle?: AppLifecyclePort): AppCore {
  const urls = { proverBaseUrl: '', nameBaseUrl: '', storeSwarm0Url: '', storeSwarm1Url: '' }
  return createAppCore({
    config: { ...urls, thresholdSrvName: null },
    log: { trace() {} },
    serverTimeNow: () => Date.now(),
    lifecycle,
  })
}

/** For a list of conversations that takes nothing from the account's parts but plain names. */
export function withPlainNames(data: ConversationData): AccountData {
  const display: Partial<ConversationDisplay> = {
    subscribe: () => () => {},
    project: ({ did }) => ({ name: did }),
    accountAvatarUrl: () => undefined,
  }
  data.install({ display: display as ConversationDisplay })
  return data as AccountData
}
