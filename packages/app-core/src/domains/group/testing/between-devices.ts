import { didKey, hexToBytes } from '../../../lib/index.ts'
import { MSG_TYPE } from '../../../lib/proto/index.ts'
import type { GroupKeys } from '../keys/index.ts'

/** What one device tells the devices of another account, or of its own. */
export interface Mail {
  readonly from: string
  readonly to: string
  readonly messageType: number
  readonly body: Uint8Array
}

/** What is on its way to tested devices. */
export function createWay<Device = never>() {
  const underWay = new Map<Promise<unknown>, Device | undefined>()

  return {
    begin(work: unknown, device?: Device): void {
      const tracked = Promise.resolve(work)
        .catch((error) => console.warn(error))
        .finally(() => underWay.delete(tracked))
      underWay.set(tracked, device)
    },

    /** Nobody waits for that device any more. */
    forget(device: Device): void {
      for (const [work, other] of underWay) if (other === device) underWay.delete(work)
    },

    /** When nothing is on its way any more. */
    async quiet(): Promise<void> {
      while (underWay.size > 0) await Promise.all(underWay.keys())
    },
  }
}

/** A device of that account gets keys, or is asked for some. */
export async function receiveKeyMail(
  did: string,
  keys: Pick<GroupKeys, 'ingestGroupKey' | 'onGroupKeyReq'>,
  { from, to, messageType, body }: Mail,
): Promise<void> {
  const sender = hexToBytes(didKey(from))
  if (messageType === MSG_TYPE.GROUP_KEY_DIST) await keys.ingestGroupKey(sender, body)
  else if (didKey(to) === didKey(did)) await keys.onGroupKeyReq(sender, body)
}

const nothing = async () => {}

const NONE = { hasEnc: false, plain: null, metaVersion: 0 }

/** What keys ask of announcements, where no group has one. */
export const NO_ANNOUNCEMENTS = {
  upgradeLegacyAnnouncement: nothing,
  resealAnnouncementIfNeeded: nothing,
  applyAnnouncement: async () => -1,
  refreshAnnouncement: async () => ({ ...NONE, sealedEpoch: -1 }),
  announcementKeyToShare: async () => undefined,
  acceptAnnouncementKey: async () => false,
  getAnnouncement: () => NONE,
}
