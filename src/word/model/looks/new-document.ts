import type { WordDocument } from '../records/document'
import type { TextFormat } from '../records/format'
import { createBlankDocument } from './default-styles'

const MILLIMETRE = 96 / 25.4
const CHINESE_FONTS: Readonly<Record<string, string>> = { Aptos: '等线', 'Aptos Display': '等线 Light' }
/** Two letters of the usual size, by which Chinese texts are indented. */
const TWO_LETTERS = 21

/** The document that a person begins, with the paper, fonts and language that are usual where the language is read. */
export function createNewDocument(documentName: string, locale = ''): WordDocument {
  const blank = createBlankDocument(documentName)
  if (!locale.startsWith('zh')) return blank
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
        pageSize: { width: 210 * MILLIMETRE, height: 297 * MILLIMETRE },
        pageMargins: { top: 96, bottom: 96, left: 120, right: 120 },
      },
    ],
    settings: { ...blank.settings, defaultTabStopPt: TWO_LETTERS, eastAsianLanguage: 'zh-CN' },
  }
}
