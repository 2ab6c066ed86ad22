import { onTestFinished } from 'vitest'
import { activate, type ConfigPort, deactivate, type TraceFields } from '../../lib/index.ts'

const NO_SERVICES: ConfigPort = {
  nameBaseUrl: '',
  proverBaseUrl: '',
  storeSwarm0Url: '',
  storeSwarm1Url: '',
  thresholdSrvName: null,
}

/** Makes this the running core's configuration until the test ends, and gives what it traces. */
export function activateCore(config: Partial<ConfigPort> = {}) {
  const traces: [event: string, fields: TraceFields | undefined][] = []
  activate(activateCore, {
    config: { ...NO_SERVICES, ...config },
    log: { trace: (event, fields) => traces.push([event, fields]) },
  })
  onTestFinished(() => void deactivate(activateCore))
  return traces
}
