import { splitGraphemes } from './graphemes'
import { type ChineseScript, classifyScript, isComplexScript, isEastAsianScript, type ScriptTag } from './script'

/** The fonts of a run by the characters they draw; each a family list, an empty one counting as absent. */
export interface FontSlots {
  readonly ascii?: string
  readonly hAnsi?: string
  readonly eastAsia?: string
  /** Complex scripts, such as Arabic and Hebrew, Thai, and those of India. */
  readonly cs?: string
}

/** A piece of a text that one font draws in one script. Offsets count UTF-16 units of the whole text. */
export interface ScriptRun {
  readonly text: string
  readonly family: string
  readonly script: ScriptTag
  readonly start: number
  readonly end: number
}

/** Most text of Western documents needs no look at single characters. */
const PLAIN_LATIN = /^[A-Za-z0-9 \t\r\n.,:;!?'"()[\]{}/\\_-]+$/

const ASCII = /^[\0-\x7F]*$/ // oxlint-disable-line no-control-regex -- all of ASCII is meant

export function splitScriptRuns(
  text: string,
  slots: FontSlots,
  language = '',
  defaultFamily = '',
  defaultChinese: ChineseScript = 'hans',
  hint?: string,
): ScriptRun[] {
  if (text === '') return []
  const latin = slots.ascii || slots.hAnsi || defaultFamily
  if (PLAIN_LATIN.test(text)) return [{ text, family: latin, script: 'latin', start: 0, end: text.length }]

  const runs: ScriptRun[] = []
  let [start, end, family, script] = [0, 0, '', 'latin' as ScriptTag]
  for (const grapheme of splitGraphemes(text)) {
    const found = classifyScript(grapheme, language, defaultChinese, hint)
    const next = found === 'unknown' ? script : found
    const slot = isEastAsianScript(next)
      ? slots.eastAsia
      : isComplexScript(next)
        ? slots.cs
        : ASCII.test(grapheme)
          ? slots.ascii
          : slots.hAnsi
    const nextFamily = slot || latin
    if (end > start && (nextFamily !== family || next !== script)) {
      runs.push({ text: text.slice(start, end), family, script, start, end })
      start = end
    }
    family = nextFamily
    script = next
    end += grapheme.length
  }
  runs.push({ text: text.slice(start, end), family, script, start, end })
  return runs
}
