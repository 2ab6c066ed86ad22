import { expect, it } from 'vitest'
import { createTwoFactor } from './index.ts'

const [alice, bob] = ['did:vq:aa', 'did:vq:bb']

it('shows the account that was asked for last, whoever is read first', async () => {
  const reads = new Map<string, (value: unknown) => void>()
  const twoFactor = createTwoFactor({
    get: (key) => new Promise((answer) => reads.set(key, answer)),
    set: async () => {},
    remove: async () => {},
  })
  const seen: boolean[] = []
  twoFactor.subscribe(() => seen.push(twoFactor.getSnapshot()))

  const hydrating = [twoFactor.hydrateTwoFactor(alice), twoFactor.hydrateTwoFactor(bob)]
  reads.get('security.two_factor.v1.bb')?.('true') // a text is no switch
  reads.get('security.two_factor.v1.aa')?.(true)
  await Promise.all(hydrating)
  expect(seen).toEqual([false])

  await twoFactor.setTwoFactorEnabled(bob, true)
  expect(seen).toEqual([false, true])
})
