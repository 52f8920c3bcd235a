import type { MenuItem } from '@/ui/menu'

/** In points, the largest first. */
const CHINESE_SIZES: readonly (readonly [name: string, size: number])[] = [
  ['初号', 42],
  ['小初', 36],
  ['一号', 26],
  ['小一', 24],
  ['二号', 22],
  ['小二', 18],
  ['三号', 16],
  ['小三', 15],
  ['四号', 14],
  ['小四', 12],
  ['五号', 10.5],
  ['小五', 9],
  ['六号', 7.5],
  ['小六', 6.5],
  ['七号', 5.5],
  ['八号', 5],
]

/** Sizes to choose from in a language: Chinese readers know them by names. */
export const offeredSizes = (sizes: readonly MenuItem[], locale: string): readonly MenuItem[] =>
  locale.startsWith('zh') ? [...CHINESE_SIZES.map(([label, size]) => ({ id: String(size), label })), ...sizes] : sizes

/** How a size is called in a language. */
export function sizeName(size: number | undefined, locale: string): string {
  const named = locale.startsWith('zh') ? CHINESE_SIZES.find(([, points]) => points === size) : undefined
  return named?.[0] ?? (size ? String(size) : '')
}
