/** What the user's messages say of the pages that they link to. */
export { createDesktopLinkPreview } from './account-link-preview.ts'
export { INTERNET, type WebPorts } from './public-web.ts'
