import type { ParagraphFormat, TabStop } from '../document/paragraph-format'
import { borderFrom, oldShade, shadeFrom } from './colors'
import { viewOf } from './file'
import type { Property } from './properties'

const ALIGNS = ['left', 'center', 'right', 'both', 'distribute']
const NUMBERS: Readonly<Record<number, keyof ParagraphFormat>> = {
  0x840f: 'left',
  0x845e: 'left',
  0x840e: 'right',
  0x845d: 'right',
  0x8411: 'first',
  0x8460: 'first',
  0xa413: 'before',
  0xa414: 'after',
  0x260a: 'level',
  0x2640: 'outline',
  0x6649: 'depth',
}
const SWITCHES: Readonly<Record<number, keyof ParagraphFormat>> = {
  0x2405: 'keepLines',
  0x2406: 'keepNext',
  0x2407: 'pageBreakBefore',
  0x2416: 'isInTable',
  0x2441: 'rightToLeft',
  0x246d: 'contextualSpacing',
}
const SIDES = ['top', 'left', 'bottom', 'right', 'between', 'bar']

export function changeParagraph(format: ParagraphFormat, { code, data, value, signed }: Property): void {
  const set = (name: keyof ParagraphFormat, to: unknown) => {
    ;(format as unknown as Record<string, unknown>)[name] = to
  }
  const border = (side: number, size: 4 | 8) => {
    const found = borderFrom(data, 0, size)
    if (found) format.borders = { ...format.borders, [SIDES[side]!]: found }
  }
  if (NUMBERS[code]) return set(NUMBERS[code]!, signed)
  if (SWITCHES[code]) return set(SWITCHES[code]!, value !== 0 || undefined)
  if (code >= 0x6424 && code <= 0x6429) return border(code - 0x6424, 4)
  if (code >= 0xc64e && code <= 0xc653) return border(code - 0xc64e, 8)
  switch (code) {
    case 0x2403:
    case 0x2461:
      set('isAlignLogical', code === 0x2461)
      return set('align', ALIGNS[value] ?? 'both')
    case 0x460b:
      // Zero, and the highest number, take a style's list away.
      return set('list', value && value < 0xf801 ? value : undefined)
    case 0x6412:
      set('line', viewOf(data).getInt16(0, true))
      return set('isLineMultiple', data[2] === 1)
    case 0x442d:
      return set('background', oldShade(value))
    case 0xc64d:
      return set('background', shadeFrom(data))
    case 0xc60d:
    case 0xc615:
      format.tabs = changedTabs(format.tabs, data, code === 0xc615)
  }
}

const TAB_KINDS = ['left', 'center', 'right', 'decimal', 'bar']
const TAB_LEADERS = [undefined, 'dot', 'hyphen', 'underscore', 'heavy', 'middleDot']

/** First the tabs that are taken away, then new ones with what they look like. */
function changedTabs(tabs: readonly TabStop[], data: Uint8Array, hasTolerance: boolean): readonly TabStop[] {
  const view = viewOf(data)
  const removed = data[0] ?? 0
  let at = 1 + removed * (hasTolerance ? 4 : 2)
  const count = data[at++] ?? 0
  if (at + count * 3 > data.length) return tabs
  const gone = Array.from({ length: removed }, (_, index) => view.getInt16(1 + index * 2, true))
  const added = Array.from({ length: count }, (_, index): TabStop => {
    const look = data[at + count * 2 + index]!
    const position = view.getInt16(at + index * 2, true)
    return { position, kind: TAB_KINDS[look & 7] ?? 'left', leader: TAB_LEADERS[(look >> 3) & 7] }
  })
  const replaced = new Set([...gone, ...added.map(({ position }) => position)])
  return [...tabs.filter(({ position }) => !replaced.has(position)), ...added]
}
