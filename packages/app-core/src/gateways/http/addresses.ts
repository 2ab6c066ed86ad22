export const DEFAULT_PORT = { http: 80, https: 443 }

/** Written without the port that goes without saying, so that one service has one address. */
export const baseUrl = (scheme: keyof typeof DEFAULT_PORT, host: string, port: number): string =>
  `${scheme}://${host}${port === DEFAULT_PORT[scheme] ? '' : `:${port}`}`

/** The host and port of an HTTP address as they are written, in lower case. */
export const hostOf = (url: string): string | undefined =>
  /^https?:\/\/([^/]+)/i.exec(url)?.[1]?.toLowerCase()
