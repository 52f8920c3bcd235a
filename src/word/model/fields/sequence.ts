/*
 * Reads SEQ field codes into settings for numbering, and writes a field's number in the format
 * that its `\*` switch names. One table serves both directions, from format to word and from word
 * to format. Nothing is counted here: behavior, resetTo and chapterLevel tell the caller how to go
 * on.
 */
import { formatListNumber } from '@/text/numerals'
import { parseFieldInstruction, tokenizeFieldInstruction } from './instruction'

/** Number formats by name, and the word that asks for each in a field's code. */
const FORMAT_WORDS = {
  arabic: 'ARABIC',
  upperRoman: 'ROMAN',
  lowerRoman: 'roman',
  upperLetter: 'ALPHABETIC',
  lowerLetter: 'alphabetic',
  ordinal: 'Ordinal',
  cardinalText: 'CardText',
  ordinalText: 'OrdText',
  hex: 'Hex',
  decimalEnclosedCircle: 'CIRCLENUM',
  chineseCounting: 'CHINESENUM1',
  chineseLegalSimplified: 'CHINESENUM2',
  chineseCountingThousand: 'CHINESENUM3',
} as const

export type SequenceNumberFormat = keyof typeof FORMAT_WORDS

export const sequenceFormatWord = (format: SequenceNumberFormat): string => FORMAT_WORDS[format]

export interface SeqInstruction {
  readonly identifier: string
  /** Numbers start anew after a heading of this level. */
  readonly chapterLevel?: number
  readonly legacyChapterPrefix: boolean
  readonly separator: string
  readonly behavior: 'next' | 'current' | 'reset'
  readonly resetTo?: number
  readonly hidden: boolean
  readonly numberFormat: SequenceNumberFormat
}

export function parseSeqInstruction(instruction: string | undefined): SeqInstruction | undefined {
  const { fieldType, target: identifier, tokens } = parseFieldInstruction(instruction)
  if (fieldType !== 'SEQ' || !identifier) return undefined
  const code = instruction ?? ''
  // These switches are read from the raw code, in lower case, with or without an opening quote.
  // One digit is taken, and level 0 is raised to 1 below.
  const level = /\\s\s+"?(\d)/.exec(code)?.[1]
  const prefix = /\\d\s+"?([^"\s\\]+)/.exec(code)?.[1]
  // Wins over \c where both are present. `\r 0` is a reset to 0, so the checks below compare with
  // undefined; `\r` without a number resets nothing.
  const reset = /\\r\s+"?(\d+)/.exec(code)?.[1]
  return {
    identifier,
    ...(level !== undefined && { chapterLevel: Math.max(1, Number(level)) }),
    legacyChapterPrefix: prefix !== undefined,
    separator: prefix ?? '-',
    behavior: reset !== undefined ? 'reset' : /\\c(?=\s|\\|$)/.test(code) ? 'current' : 'next',
    ...(reset !== undefined && { resetTo: Number(reset) }),
    hidden: /\\h(?=\s|\\|$)/.test(code),
    numberFormat: numberFormat(tokens) ?? 'arabic',
  }
}

/** A number that a field shows, written as its instruction asks: `PAGE \\* ROMAN`. Other texts stay. */
export function fieldNumberText(text: string, instruction: string | undefined): string {
  // Texts that aren't plain digits, such as "iv" or "2-5", pass through unchanged.
  const format =
    instruction?.includes('\\*') && /^\d+$/.test(text) && numberFormat(tokenizeFieldInstruction(instruction))
  return format && format !== 'arabic' ? formatListNumber(Number(text), format) : text
}

/** Nothing unless the instruction names a way of counting. */
function numberFormat(tokens: readonly string[]): SequenceNumberFormat | undefined {
  // Skips the words that concern formatting, so `\* MERGEFORMAT \* roman` still finds "roman".
  const word = tokens.find(
    (token, index) => tokens[index - 1] === '\\*' && !['MERGEFORMAT', 'CHARFORMAT'].includes(token.toUpperCase()),
  )
  // The exact spelling is tried first because case tells "ROMAN" from "roman". Other spellings,
  // such as "Roman", then count as lower case.
  const known = Object.entries(FORMAT_WORDS).find(([, one]) => one === word)?.[0]
  if (known) return known as SequenceNumberFormat
  if (word?.toLowerCase() === 'roman') return 'lowerRoman'
  return word?.toLowerCase() === 'alphabetic' ? 'lowerLetter' : undefined
}
