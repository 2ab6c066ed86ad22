/** Pictures, films, voices and files in a chat. */
export { FILE_MESSAGE, VISUAL_MESSAGE, VOICE_MESSAGE } from './media.ts'
export { mediaPart } from './media-part.tsx'
export { durationLabel } from './message-media-bubble.tsx'
export { PlayGlyph } from './play-glyph.tsx'
export { ChatViewer } from './viewer/chat-viewer.tsx'
export type { OnCommand } from './viewer/viewer-asset.ts'
