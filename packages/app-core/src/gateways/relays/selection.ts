/*
 * Joins the directory to the selector: relays come from getRelays, their order from the scores.
 * Ranking never probes, so prewarmRelays should run earlier; until its probes are in, the
 * directory's own order is returned. A failed prewarm is only logged.
 */
import { messageOf } from '../../lib/index.ts'
import { type RelayRecord, restToUrl } from './records.ts'
import { createRelaySelector, type RelaySelectorPorts } from './selector.ts'

export interface RelaySelectionPorts extends RelaySelectorPorts {
  getRelays(): Promise<readonly RelayRecord[]>
}

/** The relays of the directory, ranked. */
export function createRelaySelection(ports: RelaySelectionPorts) {
  const { getRelays } = ports
  const relaySelector = createRelaySelector(ports)

  return {
    relaySelector,

    prewarmRelays(): void {
      getRelays()
        .then((records) => relaySelector.prewarm(records))
        .catch((error) => console.warn('[relay-select] prewarm_failed', messageOf(error)))
    },

    getRelayRestUrlsRanked: async (): Promise<string[]> =>
      relaySelector.orderByScore(await getRelays()).map(({ rest }) => restToUrl(rest)),
  }
}
