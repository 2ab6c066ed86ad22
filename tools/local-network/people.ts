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

/** An account that the phone's command does not offer. Its only device is the one to come. */
async function createPerson(
  net: ServiceNetwork,
  presentation: Parameters<ServiceNetwork['phone']['present']>[1],
): Promise<PhoneAccount> {
  const { phone, state } = net
  const person = phone.createAccount()
  state.phones.delete(person.did)
  phone.present(person, { ...presentation, seen: 'online', seenBy: 'anyone' })
  state.accounts.get(person.did)?.devices.delete(person.device.deviceId)
  return person
}

/** Those who live on the network: the one greets everybody, the other can be looked up. */
export const createResident = {
  ada: async (net: ServiceNetwork) =>
    createPerson(net, {
      nickname: 'Ada',
      username: 'ada_byron',
      avatar: await photo('#F6C66F', '#7A4B1E'),
    }),
  charles: async (net: ServiceNetwork) =>
    createPerson(net, {
      nickname: 'Charles',
      username: 'charles',
      avatar: await photo('#A9D3C0', '#245B49'),
    }),
}
