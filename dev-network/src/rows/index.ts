import type { ObjectStore } from '../http/objects.ts'
import type { Row } from '../http/rows.ts'
import type { WalletOwner } from '../logins/wallet.ts'
import type { Phone } from '../phone/phone.ts'
import { deedRow, phoneRow } from '../phone/row.ts'
import type { Topology } from '../topology.ts'
import { accountRows } from './accounts.ts'
import { backupRows } from './backups.ts'
import { dnsRows } from './dns.ts'
import { groupRows } from './groups.ts'
import { mediaRows } from './media.ts'
import { messageRows } from './messages.ts'
import { myGroupRows } from './my-groups.ts'
import { nameRows } from './names.ts'
import { privacyGroupRows } from './privacy-groups.ts'
import { pushRows } from './push.ts'
import { relayRows } from './relays.ts'
import { settingsRows } from './settings.ts'
import { socialRows } from './social.ts'

/** Every operation of every service. */
export const allRows = (
  topology: Topology,
  objects: ObjectStore,
  phone: Phone,
  wallet: WalletOwner,
): readonly Row[] => [
  phoneRow(phone),
  deedRow(phone, wallet),
  ...relayRows(topology),
  ...messageRows,
  ...accountRows,
  ...settingsRows,
  ...socialRows,
  ...groupRows,
  ...privacyGroupRows,
  ...myGroupRows,
  ...backupRows(topology),
  ...nameRows,
  ...mediaRows(topology, objects),
  ...pushRows,
  ...dnsRows(topology),
]
