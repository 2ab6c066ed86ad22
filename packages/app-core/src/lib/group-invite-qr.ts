/** The link as a QR code carries it: with the number of members, where that is known. */
export const groupInviteQrValue = (link: string, count: number | undefined): string =>
  count !== undefined && Number.isInteger(count) && count > 0
    ? link.replace('#', `?count=${count}#`)
    : link
