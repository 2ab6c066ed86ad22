/**
 * The engine seeks only in media of a web address. So a media request of a custom scheme is led on
 * to a name that never resolves, and answered there. A page's policy has to admit that name.
 */
const SUFFIX = '.invalid'

/** "quorl-media://asset/1" becomes "https://quorl-media.invalid/asset/1". */
export const mediaUrl = (url: string): string =>
  url.replace(/^([a-z][a-z0-9-]*):\/\//, `https://$1${SUFFIX}/`)

/** The URL of the custom scheme again; any other URL as it is. */
export const schemeUrl = (url: string): string =>
  url.replace(/^https:\/\/([a-z][a-z0-9-]*)\.invalid\//, '$1://')
