type TextPair = readonly [english: string, chinese: string]

/** The texts of one area in both locales, by dotted key. */
export type AreaTexts<Key extends string = string> = Readonly<Record<'en-US' | 'zh-CN', Readonly<Record<Key, string>>>>

/**
 * The texts of one area in both locales, side by side. Write it as `/* @__PURE__ *\/ defineTexts(...)`, and let
 * its keys join those that `t` takes:
 *
 *     export const dialogTexts = defineTexts({ 'dialog.close': ['Close', '关闭'] })
 *
 *     declare global {
 *       interface PageTexts extends TextsOf<typeof dialogTexts> {}
 *     }
 */
export function defineTexts<Key extends string>(texts: Readonly<Record<Key, TextPair>>): AreaTexts<Key> {
  const english: Record<string, string> = {}
  const chinese: Record<string, string> = {}
  for (const [key, [en, zh]] of Object.entries<TextPair>(texts)) {
    english[key] = en
    chinese[key] = zh
  }
  return { 'en-US': english, 'zh-CN': chinese } as AreaTexts<Key>
}

/** What an area adds to `PageTexts`. Its keys must be known: `string` would let every key through. */
export type TextsOf<Texts extends AreaTexts> = string extends keyof Texts['en-US'] ? never : Texts['en-US']

declare global {
  /** Every text that the page has. Each area adds its own, beside its `defineTexts`. */
  interface PageTexts {}
}

/** The key of a text that exists. */
export type TextKey = Extract<keyof PageTexts, string>

/** What may follow a beginning: `t(`dialog.${name}`)` takes a `TextIn<'dialog'>`. */
export type TextIn<Beginning extends string> = TextKey extends infer Key
  ? Key extends `${Beginning}.${infer Name}`
    ? Name
    : never
  : never
