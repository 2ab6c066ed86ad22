/** The own profile in the settings: what others see of the account, and its card. */
export { createProfileFeature, type ProfilePorts } from './feature.ts'
