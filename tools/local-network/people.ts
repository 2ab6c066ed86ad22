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

/** An account that the phone's command does not offer. */
function createPerson({ phone, state }: ServiceNetwork): PhoneAccount {
  const person = phone.createAccount()
  state.phones.delete(person.did)
  return person
}

/** Who greets everybody. Her only device is the one to come. */
export async function createAda(net: ServiceNetwork): Promise<PhoneAccount> {
  const ada = createPerson(net)
  net.phone.present(ada, {
    nickname: 'Ada',
    username: 'ada_byron',
    avatar: await photo('#F6C66F', '#7A4B1E'),
    seen: 'online',
    seenBy: 'anyone',
  })
  net.state.accounts.get(ada.did)?.devices.delete(ada.device.deviceId)
  return ada
}

/** Somebody who can be looked up, and never writes. */
export async function addStranger(net: ServiceNetwork): Promise<void> {
  const username = 'charles'
  if (net.state.names.has(username)) return
  net.phone.present(createPerson(net), {
    nickname: 'Charles',
    username,
    avatar: await photo('#A9D3C0', '#245B49'),
    seen: 'yesterday',
    seenBy: 'anyone',
  })
}
