/** The emoji that the program knows, and their pictures. */
export {
  commonEmojis,
  emojiImage,
  FLUENT_EMOJI_IMAGES,
  FLUENT_EMOJIS,
  REACTION_EMOJIS,
} from './emoji.ts'
