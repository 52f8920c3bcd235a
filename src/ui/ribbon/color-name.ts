/*
 * Turns a hex colour into a translated everyday name: black, white and greys are settled first,
 * then the hue is looked up and "dark" or "light" added.
 */
import { hexToHsv, type TextIn } from '@/ui/base'

type Translate = (key: TextIn<'color'>, values?: Readonly<Record<string, unknown>>) => string

/** The hues around the circle, each up to its degree. */
const HUES = [
  [15, 'red'],
  [45, 'orange'],
  [70, 'yellow'],
  [165, 'green'],
  [195, 'turquoise'],
  [255, 'blue'],
  [290, 'purple'],
  [345, 'pink'],
  [360, 'red'],
] as const

/** What people call a colour: "dark blue" for `#0E2841`. */
export function colorName(hex: string, t: Translate): string {
  // Without a result from hexToHsv the value is 0, which gives black.
  const { hue, saturation, value } = hexToHsv(hex) ?? { hue: 0, saturation: 0, value: 0 }
  if (value < 0.12) return t('black')
  if (saturation < 0.07) {
    if (value > 0.97) return t('white')
    return value > 0.7 ? t('light', { color: t('grey') }) : value < 0.35 ? t('dark', { color: t('grey') }) : t('grey')
  }
  // The ends ascend and are exclusive: hue 15 is already orange.
  const [, name] = HUES.find(([end]) => hue < end)!
  const color = t(name === 'orange' && value < 0.7 ? 'brown' : name)
  return value < 0.55 ? t('dark', { color }) : saturation < 0.45 && value > 0.75 ? t('light', { color }) : color
}
