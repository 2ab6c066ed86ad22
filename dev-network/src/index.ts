/** A service network on one machine, with faults to switch on: what the client talks to in tests. */
export type { Distance } from './far-port.ts'
export type { Fault, Faults, PushAction, RequestAction } from './faults.ts'
export { changeByte, cutAfter, lengthen, trickle } from './http/bodies.ts'
export { createWallet } from './lib/wallet.ts'
export { newLogin } from './logins/person.ts'
export { loginEnvironment } from './logins/proxy.ts'
export { type NetworkOptions, type ServiceNetwork, startServiceNetwork } from './network.ts'
export type { BrowserAnswer, PhoneAccount } from './state.ts'
