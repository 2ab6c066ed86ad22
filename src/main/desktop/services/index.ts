/** Where the outside services are found. */
export { type DesktopServices, type Relays, readDesktopServices } from './read-services.ts'
