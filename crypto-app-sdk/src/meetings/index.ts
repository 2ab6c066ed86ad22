/** Ids and media keys of meetings, and what a device signs to have a text translated. */
export {
  decodeMeetingId,
  encodeMeetingId,
  generateMeetingId,
  generateMeetingSecret,
  MEETING_ID_LENGTH,
  MEETING_SECRET_LENGTH,
} from './meeting.ts'
export {
  deriveSframeBaseKey,
  deriveSframeSender,
  deriveSframeSenderKey,
  SFRAME_KEY_LENGTH,
  sframeKeyIndex,
} from './sframe.ts'
export {
  signThirdpartyTranslateRequest,
  signTranslateRequest,
  thirdpartyTranslateSignBytes,
  translateSignBytes,
} from './translate.ts'
