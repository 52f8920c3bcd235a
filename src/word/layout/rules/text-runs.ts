import { eastAsianFontFamily, symbolFontFamily } from '@/text/fonts'
import { isEastAsianLanguage, isEastAsianScript, type ScriptRun, splitScriptRuns } from '@/text/scripts'
import { type FontSlots, type TextFormat } from '@/word/model'
import { layoutSettings } from '../settings'
import { currentFontLineMetrics } from './line-metrics'

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** The fonts of a run, with no slot left empty. */
export function resolveFontSlots(run: TextFormat, paragraph: TextFormat): Required<FontSlots> {
  const { ascii, hAnsi, cs, eastAsia } = paragraph.fontSlots ?? {}
  const fallback = ascii || hAnsi || cs || eastAsia || paragraph.fontFamily || 'Times New Roman'
  const own = run.fontSlots ? undefined : run.fontFamily
  const family = (slot: keyof FontSlots) => run.fontSlots?.[slot] || own || paragraph.fontSlots?.[slot] || fallback
  return Object.fromEntries(SLOTS.map((slot) => [slot, family(slot)])) as unknown as Required<FontSlots>
}

const KANA = /[\p{Script=Hiragana}\p{Script=Katakana}]/gu
const HAN = /\p{Script=Han}/gu

/** Chinese texts borrow single kana only. Whatever language a document gives to all of its texts, others are Japanese. */
function isJapanese(text: string): boolean {
  const kana = text.match(KANA)?.length ?? 0
  return kana > 0 && 5 * kana >= (text.match(HAN)?.length ?? 0)
}

/** The language by which ideographs are read: that of the text, else the document's. */
function eastAsianLanguage(text: string, run: TextFormat, paragraph: TextFormat, standard: string | undefined): string {
  if (isJapanese(text)) return 'ja'
  const named = [run.__eastAsianLanguage, run.language, paragraph.__eastAsianLanguage, paragraph.language, standard]
  return named.find(isEastAsianLanguage) ?? ''
}

/**
 * A text by the fonts that its formats name for it. `documentLanguage` reads the ideographs of a text that names no
 * language; the settings of the layout step tell it unless given.
 */
export function namedFontRuns(
  text: string,
  run: TextFormat,
  paragraph: TextFormat,
  documentLanguage = layoutSettings().ideographLanguage,
): ScriptRun[] {
  const slots = resolveFontSlots(run, paragraph)
  const language = eastAsianLanguage(text, run, paragraph, documentLanguage)
  return splitScriptRuns(text, slots, language, slots.ascii, undefined, run.fontHint ?? paragraph.fontHint)
}

/** A text by the fonts that draw it: others than those named where these lack its characters. */
export function fontRuns(text: string, run: TextFormat, paragraph: TextFormat, documentLanguage?: string): ScriptRun[] {
  const named = namedFontRuns(text, run, paragraph, documentLanguage)
  const alternate = currentFontLineMetrics()?.alternate
  const weight = (run.bold ?? paragraph.bold) ? 700 : 400
  const isItalic = run.italic ?? paragraph.italic ?? false
  const runs = alternate
    ? named.flatMap((one) =>
        isEastAsianScript(one.script)
          ? splitRun(one, (character) => alternate(one.family, weight, isItalic, character) ?? one.family)
          : one,
      )
    : named
  const familyOf = ({ family, script, text: own }: ScriptRun): string => {
    if (isEastAsianScript(script)) return eastAsianFontFamily(family, script)
    return script === 'symbol' ? symbolFontFamily(family, own) : family
  }
  return runs.some(({ script }) => script === 'symbol' || isEastAsianScript(script))
    ? runs.map((one) => ({ ...one, family: familyOf(one) }))
    : runs
}

/** The pieces of a run whose characters have the same family. */
function splitRun(run: ScriptRun, familyOf: (character: string) => string): ScriptRun[] {
  const pieces: ScriptRun[] = []
  let end = run.start
  for (const character of run.text) {
    const family = familyOf(character)
    const last = pieces.at(-1)
    const start = end
    end += character.length
    if (last?.family === family) pieces[pieces.length - 1] = { ...last, text: last.text + character, end }
    else pieces.push({ ...run, text: character, family, start, end })
  }
  return pieces
}
