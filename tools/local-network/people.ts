import type { PhoneAccount, ServiceNetwork } from '@quorl/dev-network'
import sharp from 'sharp'

/** A face of two colours, as a photo that somebody has taken. */
const photo = (ground: string, figure: string): Promise<Buffer> =>
  sharp(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512">
      <rect width="512" height="512" fill="${ground}"/>
      <circle cx="256" cy="200" r="96" fill="${figure}"/>
      <path d="M64 512C64 376 150 320 256 320C362 320 448 376 448 512Z" fill="${figure}"/>
    </svg>`),
  )
    .jpeg()
    .toBuffer()

/** Those who live on the network: the one greets everybody, the other can be looked up. */
export const PEOPLE = {
  ada: { nickname: 'Ada', username: 'ada_byron', draw: () => photo('#F6C66F', '#7A4B1E') },
  charles: { nickname: 'Charles', username: 'charles', draw: () => photo('#A9D3C0', '#245B49') },
}
export type ResidentName = keyof typeof PEOPLE

/** The account of whoever has been here before, if it still has a device. */
export function didOf({ state }: ServiceNetwork, who: ResidentName): string | undefined {
  const did = state.names.get(PEOPLE[who].username)?.did ?? ''
  return state.accounts.get(did)?.devices.size ? did : undefined
}

/** An account that the phone's command does not offer. Its only device is the one to come. */
export async function createPerson(net: ServiceNetwork, who: ResidentName): Promise<PhoneAccount> {
  const { phone, state } = net
  const { draw, ...names } = PEOPLE[who]
  const person = phone.createAccount()
  state.phones.delete(person.did)
  phone.present(person, { ...names, avatar: await draw(), seen: 'online', seenBy: 'anyone' })
  state.accounts.get(person.did)?.devices.delete(person.device.deviceId)
  return person
}
