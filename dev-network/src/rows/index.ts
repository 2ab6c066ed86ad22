import type { Row } from '../http/rows.ts'
import type { Phone } from '../phone/phone.ts'
import { phoneRow } from '../phone/row.ts'
import type { Topology } from '../topology.ts'
import { accountRows } from './accounts.ts'
import { groupRows } from './groups.ts'
import { messageRows } from './messages.ts'
import { myGroupRows } from './my-groups.ts'
import { privacyGroupRows } from './privacy-groups.ts'
import { relayRows } from './relays.ts'
import { settingsRows } from './settings.ts'
import { socialRows } from './social.ts'

/** Every operation of every service. */
export const allRows = (topology: Topology, phone: Phone): readonly Row[] => [
  phoneRow(phone),
  ...relayRows(topology),
  ...messageRows,
  ...accountRows,
  ...settingsRows,
  ...socialRows,
  ...groupRows,
  ...privacyGroupRows,
  ...myGroupRows,
]
