/** Where the outside services are found. */
export { type DesktopServices, readDesktopServices } from './read-services.ts'
