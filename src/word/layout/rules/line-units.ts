import { splitGraphemes } from '@/text/scripts'
import { OBJECT_CHARACTER, type ParagraphFormat } from '@/word/model'

const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u2014\u2026\u3001-\u303f\uff01-\uff65]/u
const CJK_LETTER =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u3001-\u303f\uff01-\uff65]/u
const OPENS = /[\p{Ps}\p{Pi}+$£¥€№±]$/u
const CLOSES = /^[\p{Pe}\p{Pf}、。，．！？：；・ー…,.!?:;%％/]/u
/** A long dash is one mark. */
const STAY_TOGETHER = /^——$/
const NO_BREAK = /[\u00a0\u2011\u202f\u2060\ufeff]/

const LETTER = /[\p{L}\p{N}]/u

/** Korean is written in words, which lines keep whole unless the paragraph lets them end inside. */
export const keepsWordsWhole = (text: string, { __wordWrap }: ParagraphFormat): boolean =>
  __wordWrap !== false && /\p{Script=Hangul}/u.test(text)

/**
 * The units between which a line may break. Closing marks stay with what stands before them, opening ones with what
 * follows. `keepsWords`: letters of one word stay together in all scripts.
 */
export function segmentCjkText(text: string, keepsWords = false): string[] {
  const pieces = text.split(/( +|[\t\n\r])/).filter(Boolean)
  return CJK.test(text) ? pieces.flatMap((piece) => (CJK.test(piece) ? cjkUnits(piece, keepsWords) : [piece])) : pieces
}

/** Whether marks that all scripts share belong to ideographs here. */
export const isAmongIdeographs = (text: string): boolean => CJK_LETTER.test(text)

function cjkUnits(piece: string, keepsWords: boolean): string[] {
  const units: string[] = []
  let before = ''
  for (const cluster of splitGraphemes(piece)) {
    const breaks =
      before !== '' &&
      (CJK.test(before) || CJK.test(cluster)) &&
      !(keepsWords && LETTER.test(before) && LETTER.test(cluster)) &&
      !OPENS.test(before) &&
      !CLOSES.test(cluster) &&
      !NO_BREAK.test(before + cluster) &&
      !STAY_TOGETHER.test(before + cluster)
    if (breaks || units.length === 0) units.push(cluster)
    else units[units.length - 1] += cluster
    before = cluster
  }
  return units
}

/**
 * The offsets where a line may end beside a picture that stands in the text: punctuation, notes and what else is no
 * picture stays with it.
 */
export function breaksBesidePictures(text: string, pictures: readonly number[]): number[] {
  const ends = new Set(pictures.flatMap((at) => [at, at + 1]))
  const isOpen = (end: number) => {
    const [before, after] = [text[end - 1], text[end]]
    if (!before || !after || OPENS.test(before) || CLOSES.test(after) || NO_BREAK.test(before + after)) return false
    return [end - 1, end].every((at) => text[at] !== OBJECT_CHARACTER || pictures.includes(at))
  }
  return [...ends].filter(isOpen)
}
