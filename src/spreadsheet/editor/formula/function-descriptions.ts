/*
 * Gives a function's description in the reader's language: the entry's own text, or for "zh"
 * locales one from a table loaded on first need and shared afterwards.
 */
import { shallowRef, watchEffect } from 'vue'
import { useEditorI18n } from '@/ui/base'
import type { FunctionEntry } from '../../session'

type Descriptions = ReadonlyMap<string, string>

let chinese: Promise<Descriptions> | undefined

export const chineseDescriptions = (): Promise<Descriptions> =>
  (chinese ??= import('./function-descriptions-zh').then(({ CHINESE_DESCRIPTIONS }) => {
    const lines = CHINESE_DESCRIPTIONS.trim().split('\n')
    return new Map(
      lines.flatMap((line) => {
        // "A B text" gives both A and B the description "text", so a description can't contain a
        // blank.
        const words = line.split(' ')
        const sentence = words.pop()!
        return words.map((name) => [name, sentence] as const)
      }),
    )
  }))

/** Tells what worksheet functions give, in the reader's language. */
export function useFunctionDescriptions(): (entry: FunctionEntry) => string {
  const i18n = useEditorI18n()
  const translated = shallowRef<Descriptions>()
  const isChinese = () => i18n.value.locale.startsWith('zh')
  watchEffect(async () => {
    // The locale is read before the await, where Vue still tracks it, so switching to Chinese
    // later starts the load.
    if (isChinese() && !translated.value) translated.value = await chineseDescriptions()
  })
  // Empty while the table loads and for names it lacks.
  return ({ name, description }) => (isChinese() ? (translated.value?.get(name) ?? '') : description)
}
