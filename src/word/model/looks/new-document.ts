import { usesLetterPaper } from '@/text/numbers'
import type { WordDocument } from '../records/document'
import type { TextFormat } from '../records/format'
import { createBlankDocument } from './default-styles'

const MILLIMETRE = 96 / 25.4
const CHINESE_FONTS: Readonly<Record<string, string>> = { Aptos: '等线', 'Aptos Display': '等线 Light' }
/** Two letters of the usual size, by which Chinese texts are indented. */
const TWO_LETTERS = 21

const A4 = { width: 210 * MILLIMETRE, height: 297 * MILLIMETRE }

/** By the language of the reader's region: signs that other languages share look as they do there. */
const EAST_ASIAN: Readonly<Record<string, string>> = { ja: 'ja-JP', ko: 'ko-KR' }

/** The paper that is usual in a region; nothing where that is the one which documents have by themselves. */
export const usualPageSize = (region: string) => (usesLetterPaper(region) ? undefined : A4)

function createRegionalDocument(documentName: string, region: string): WordDocument {
  const blank = createBlankDocument(documentName)
  const eastAsianLanguage = EAST_ASIAN[region.slice(0, 2)]
  const pageSize = usualPageSize(region)
  const sections = pageSize ? [{ ...blank.sections[0]!, pageSize }] : blank.sections
  if (eastAsianLanguage === undefined) return { ...blank, sections }
  const styles = blank.styles.map((style) =>
    style.id === 'Normal'
      ? { ...style, textFormat: { ...style.textFormat, __eastAsianLanguage: eastAsianLanguage } }
      : style,
  )
  return { ...blank, sections, styles, settings: { ...blank.settings, eastAsianLanguage } }
}

/**
 * The document that a person begins, with the paper, fonts and language that are usual where the language is read.
 * `region` is the tag by which the reader's system writes numbers.
 */
export function createNewDocument(documentName: string, locale = '', region = 'en-US'): WordDocument {
  if (!locale.startsWith('zh')) return createRegionalDocument(documentName, region)
  const blank = createBlankDocument(documentName)
  const withFont = (format: TextFormat = {}): TextFormat => {
    const fontFamily = CHINESE_FONTS[format.fontFamily ?? '']
    return { ...format, ...(fontFamily && { fontFamily }) }
  }
  const [section] = blank.sections
  return {
    ...blank,
    themeFonts: { major: '等线 Light', minor: '等线' },
    styles: blank.styles.map((style) => ({
      ...style,
      textFormat: { ...withFont(style.textFormat), ...(style.id === 'Normal' && { __eastAsianLanguage: 'zh-CN' }) },
    })),
    sections: [
      {
        ...section!,
        pageSize: A4,
        pageMargins: { top: 96, bottom: 96, left: 120, right: 120 },
      },
    ],
    settings: { ...blank.settings, defaultTabStopPt: TWO_LETTERS, eastAsianLanguage: 'zh-CN' },
  }
}
