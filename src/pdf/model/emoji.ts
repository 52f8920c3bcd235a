/** A flag, or a picture with its colour of skin and all that is joined to it. Signs that texts show in black are none. */
const one =
  /(?:\p{Regional_Indicator}{2}|\p{Emoji_Presentation}\p{Emoji_Modifier}?|\p{Emoji}(?:\ufe0f\u20e3?|\p{Emoji_Modifier}))(?:\u200d\p{Emoji}\ufe0f?\p{Emoji_Modifier}?)*/u
const signs = new RegExp(`${one.source}|.`, 'gsu')

/** The signs of a text as people see them: letters by themselves, emoji whole. */
export const signsOf = (text: string): string[] => text.match(signs) ?? []

/** Blanks, and marks that only say how a text runs and where it may break. Fonts needn't have them. */
export const isUnseen = (sign: string): boolean => /^[\s\p{Cc}\p{Cf}]$/u.test(sign)

export const isEmoji = (sign: string): boolean => one.test(sign)

/** How wide and high the picture of an emoji is, and how far it reaches below the line; all by the size of letters. */
export const emojiPicture = { side: 1.2, below: 0.2 }
