/*
 * Holds the characters offered for insertion, as strings grouped by subject and as a list of named
 * ones, and writes out their code points.
 */
import type { TextIn } from '@/ui/base'

/** Characters that keyboards lack, by the group in which people look for them. */
export const SYMBOL_GROUPS = {
  common: '©®™℠§¶•·…‰№†‡°′″±×÷≈≠≤≥∞√∑∏∫∆∂µΩ',
  math: '+−±×÷=≠≈≡<>≤≥∞√∛∜∑∏∫∬∂∆∇∝∠⊥∥∴∵∈∉∋∩∪⊂⊃⊆⊇∅ℕℤℚℝ',
  currency: '$¢£¥€₹₽₩₺₫₴₦₱฿₡₲₵₭₮₿',
  arrows: '←↑→↓↔↕↖↗↘↙⇐⇒⇑⇓⇔⇧↩↪↵⇄⇆⇌⟵⟶⟷↤↦↞↠⇢⇠➜',
  greek: 'ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩαβγδεζηθικλμνξοπρστυφχψω',
  marks: '✓✔✕✖☐☑☒★☆◆◇■□●○▲△▼▽♣♦♥♠⚠☎✉☀☁☂☃♀♂',
} as const

/**
 * Follows the keys of the table above, so a group added there joins this type by itself.
 */
export type SymbolGroup = keyof typeof SYMBOL_GROUPS

/** Characters by name, with what is shown in the place of those that don't show by themselves. */
export const SPECIAL_CHARACTERS: readonly {
  /**
   * Tied to the translation keys, so an entry without a text for its name fails type checking.
   */
  readonly id: TextIn<'docx.symbols'>
  readonly value: string
  readonly display?: string
}[] = [
  { id: 'emDash', value: '—' },
  { id: 'enDash', value: '–' },
  { id: 'noBreakHyphen', value: '\u2011' },
  { id: 'softHyphen', value: '\u00AD', display: 'SHY' },
  { id: 'emSpace', value: '\u2003', display: 'EM' },
  { id: 'enSpace', value: '\u2002', display: 'EN' },
  { id: 'noBreakSpace', value: '\u00A0', display: 'NBSP' },
  { id: 'tab', value: '\t', display: '⇥' },
  { id: 'copyright', value: '©' },
  { id: 'registered', value: '®' },
  { id: 'trademark', value: '™' },
  { id: 'section', value: '§' },
  { id: 'paragraphMark', value: '¶' },
  { id: 'ellipsis', value: '…' },
  { id: 'bullet', value: '•' },
  { id: 'middleDot', value: '·' },
  { id: 'prime', value: '′' },
  { id: 'doublePrime', value: '″' },
  { id: 'singleLeftQuote', value: '‹' },
  { id: 'singleRightQuote', value: '›' },
  { id: 'doubleLeftQuote', value: '«' },
  { id: 'doubleRightQuote', value: '»' },
]

/**
 * Spreading splits by code point, not by UTF-16 unit, so a surrogate pair gives one entry. "©" is
 * hex a9 and becomes "U+00A9"; five digits stay as they are, and several characters are joined by
 * spaces.
 */
export const codePointsOf = (value: string) =>
  [...value].map((letter) => `U+${letter.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`).join(' ')
