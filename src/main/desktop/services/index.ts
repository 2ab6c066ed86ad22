/** Where the outside services are found. */
export {
  type DesktopServices,
  parseServices,
  type Relays,
  readDesktopServices,
} from './read-services.ts'
