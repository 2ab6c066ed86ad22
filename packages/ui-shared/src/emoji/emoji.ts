const listOf = (text: string): readonly string[] => text.trim().split(/\s+/)

/**
 * The emoji that have a picture. A place in this list names the picture's file, so new ones go to
 * the end. Texts are compared as they are: a heart without its variation selector is another emoji.
 */
export const FLUENT_EMOJIS = listOf(`
  😀 😃 😄 😁 😆 😅 🤣 😂 🙂 😉 😊 😇 🥰 😍 🤩 😘 😋 😜 🤪 🤑
  🤗 🤭 🤔 😐 😏 😒 🙄 😬 😌 😔 😴 😷 🤒 🥵 🥶 😵 🤯 🤠 🥳 😎
  🤓 🙁 ☹️ 😮 😯 🥺 😢 😭 😱 😡 👍 👎 👏 🙏 💪 👌 ✌️ ❤️ 💔 🎉
  😛 😝 😤 💀 💛 💚 💙 💜 🖤 💕 💖 💯 🔥 ✨ ⭐ 🌟 👋 🤝 🙌 👐
  ✋ 👊 🫰 🤘 👉 👈 👆 👇 🐶 🐱 🐭 🐰 🐻 🐼 🐨 🐯 🦁 🐷 🐸 🐵
  🐔 🐧 🦄 🐝 🍎 🍓 🍉 🍌 🍔 🍕 🍰 🎂 ☕ 🍺 🎁 🎈 🏆 🚀 💡 📱
  🥲 🫠 🫣 🫢 🫡 🤫 🤐 🫤 😑 😶 😳 🥴 🤢 🤮 🤧 😪 🖐️ 🖖 🤙 🤌
  🫶 🤲 🤞 🤟 ✍️ 🤜 🤍 🤎 ❣️ 💘 💝 💞 💟 💓 🐮 🐺 🦊 🐹 🐿️ 🦆
  🦉 🦋 🐬 🐢 🐙 🐳 🍇 🍊 🍋 🍒 🍍 🥑 🍟 🍿 🌮 🍩 🍪 🍜 🌈 🌸
  🌻 🌙 ☀️ ⛄ 🌧️ 🌊 🌵 🍀 🎵 🎶 🎮 ⚽ 🏀 🎾 🎯 🥇 🎸 📷 💻 🔑
`)

/** The file of each of them, in the same order. */
export const FLUENT_EMOJI_IMAGES: readonly string[] = FLUENT_EMOJIS.map(
  (_, index) => `${String(index + 1).padStart(3, '0')}.png`,
)

/** What a click adds to a message, in the order in which reactions are offered and shown. */
export const REACTION_EMOJIS = listOf('❤️ 👍 👎 🔥 🥰 👏 😄')

/** What a picker offers first. Some of them have no picture and show as text. */
export const commonEmojis = listOf(`
  😂 😩 😔 😏 💕 😀 🥹 👊 😊 😃 😅 😭
  👻 👀 🏆 👍 ❤️ 🔥 🥰 👏 😄 🎉 🙏 😎
  😢 🤔 😮 🙌 💯 ✨ 😴 🤝 👌 🥳 😆 😉
`)

const IMAGES: ReadonlyMap<string, string> = new Map(
  FLUENT_EMOJIS.map((emoji, index) => [emoji, `./emoji-assets/${FLUENT_EMOJI_IMAGES[index]}`]),
)

/** The path of an emoji's picture beside the page. Peers may send any text as an emoji. */
export const emojiImage = (emoji: string): string | undefined => IMAGES.get(emoji)
