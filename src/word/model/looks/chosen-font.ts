import { isEastAsianFamily } from '@/text/fonts'
import type { Patch } from '../commands/fields'
import type { FontSlots, TextFormat } from '../records/format'
import type { TextNode } from '../records/inline'

export const FONT_SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** The fonts that a format names for the scripts: one for all, or each its own. */
export const fontsByScript = ({ fontSlots, fontFamily }: TextFormat): FontSlots =>
  fontSlots ?? (fontFamily ? Object.fromEntries(FONT_SLOTS.map((slot) => [slot, fontFamily])) : {})

/** What choosing a family changes. One without East Asian letters leaves those in the font that they have. */
export function chosenFont(fontFamily: string): Pick<TextFormat, 'fontFamily' | 'fontSlots'> {
  const slots = FONT_SLOTS.filter((slot) => slot !== 'eastAsia' || isEastAsianFamily(fontFamily))
  return { fontFamily, fontSlots: Object.fromEntries(slots.map((slot) => [slot, fontFamily])) }
}

/** A text's format as a run keeps it: a symbol means something only in its font. */
export const runFormatOf = ({ format, __wordSymbolSource: symbol }: TextNode): TextFormat =>
  symbol?.font ? { ...format, ...chosenFont(symbol.font) } : format

/** A format, or what is to be changed of it, with a further change: fonts of other scripts stay. */
export function withTextChange<Format extends Patch<TextFormat>>(format: Format, change: Patch<TextFormat>): Format {
  const fontSlots = change.fontSlots && { ...fontsByScript(format as TextFormat), ...change.fontSlots }
  return { ...format, ...change, ...(fontSlots && { fontSlots }) }
}

/**
 * What waits for text that is typed at a caret, with a further change. What text there lacks anyway isn't switched off:
 * that would overrule a style chosen before the first letter.
 */
export function withTypingChange(
  waiting: Patch<TextFormat>,
  change: Patch<TextFormat>,
  atCaret: TextFormat,
): TextFormat {
  const isIdle = ([name, value]: [string, unknown]) =>
    (value === false || value === 'none') && !atCaret[name as keyof TextFormat]
  return Object.fromEntries(Object.entries(withTextChange(waiting, change)).filter((one) => !isIdle(one)))
}
