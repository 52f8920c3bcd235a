import { eastAsianFontFamily, symbolFontFamily } from '@/text/fonts'
import { isEastAsianScript, type ScriptRun, splitScriptRuns } from '@/text/scripts'
import { type FontSlots, type TextFormat } from '@/word/model'
import { layoutSettings } from '../settings'

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** The fonts of a run, with no slot left empty. */
export function resolveFontSlots(run: TextFormat, paragraph: TextFormat): Required<FontSlots> {
  const { ascii, hAnsi, cs, eastAsia } = paragraph.fontSlots ?? {}
  const fallback = ascii || hAnsi || cs || eastAsia || paragraph.fontFamily || 'Times New Roman'
  const own = run.fontSlots ? undefined : run.fontFamily
  const family = (slot: keyof FontSlots) => run.fontSlots?.[slot] || own || paragraph.fontSlots?.[slot] || fallback
  return Object.fromEntries(SLOTS.map((slot) => [slot, family(slot)])) as unknown as Required<FontSlots>
}

export const isEastAsianLanguage = (language = ''): boolean => /^(?:ja|ko|zh)(?:-|$)/i.test(language)
const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/u

/** The language by which ideographs are read: that of the text, else the document's. */
function eastAsianLanguage(text: string, run: TextFormat, paragraph: TextFormat, standard: string | undefined): string {
  const named = [run.__eastAsianLanguage, run.language, paragraph.__eastAsianLanguage, paragraph.language, standard]
  return named.find(isEastAsianLanguage) ?? (KANA.test(text) ? 'ja' : '')
}

/**
 * A text by the fonts that draw it. `documentLanguage` is the document's East Asian language; the settings of the layout
 * step tell it unless given.
 */
export function fontRuns(
  text: string,
  run: TextFormat,
  paragraph: TextFormat,
  documentLanguage = layoutSettings().defaultEastAsianLanguage,
): ScriptRun[] {
  const slots = resolveFontSlots(run, paragraph)
  const language = eastAsianLanguage(text, run, paragraph, documentLanguage)
  const runs = splitScriptRuns(text, slots, language, slots.ascii, undefined, run.fontHint ?? paragraph.fontHint)
  const familyOf = ({ family, script, text: own }: ScriptRun): string => {
    if (isEastAsianScript(script)) return eastAsianFontFamily(family, script)
    return script === 'symbol' ? symbolFontFamily(family, own) : family
  }
  return runs.some(({ script }) => script === 'symbol' || isEastAsianScript(script))
    ? runs.map((one) => ({ ...one, family: familyOf(one) }))
    : runs
}
