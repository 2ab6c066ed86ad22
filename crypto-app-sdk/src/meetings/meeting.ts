/*
 * Draws the random ids and media secrets of meetings, and turns ids into base64url text and back,
 * 16 bytes making 22 characters.
 */
import { randomBytes } from '../primitives/index.ts'
import { base64UrlDecode, base64UrlEncode } from '../text-encodings.ts'

export const MEETING_SECRET_LENGTH = 32
export const MEETING_ID_LENGTH = 16

export const generateMeetingSecret = (): Uint8Array => randomBytes(MEETING_SECRET_LENGTH)

export const generateMeetingId = (): Uint8Array => randomBytes(MEETING_ID_LENGTH)

export const encodeMeetingId = base64UrlEncode

export const decodeMeetingId = base64UrlDecode
