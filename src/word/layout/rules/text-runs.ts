import { type FontSlots, type TextFormat } from '@/word/model'

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** The fonts of a run, with no slot left empty. */
export function resolveFontSlots(run: TextFormat, paragraph: TextFormat): Required<FontSlots> {
  const { ascii, hAnsi, cs, eastAsia } = paragraph.fontSlots ?? {}
  const fallback = ascii || hAnsi || cs || eastAsia || paragraph.fontFamily || 'Times New Roman'
  const own = run.fontSlots ? undefined : run.fontFamily
  const family = (slot: keyof FontSlots) => run.fontSlots?.[slot] || own || paragraph.fontSlots?.[slot] || fallback
  return Object.fromEntries(SLOTS.map((slot) => [slot, family(slot)])) as unknown as Required<FontSlots>
}
