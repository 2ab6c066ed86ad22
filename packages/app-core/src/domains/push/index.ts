/** Waking devices. The desktop has no push channel; of its bindings it uses the device tags. */
export {
  createPrivacyPushBinding,
  type PrivacyPushBinding,
  type PrivacyPushPorts,
  type PushBindResult,
} from './privacy-binding.ts'
export { createPushTokenCodec, type PushTokenCodec } from './push-token.ts'
