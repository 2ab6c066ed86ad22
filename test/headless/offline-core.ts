import { type AppCore, type AppLifecyclePort, createAppCore } from '@quorl/app-core/api'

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
