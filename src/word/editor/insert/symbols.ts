/** Characters that keyboards lack, by the group in which people look for them. */
export const SYMBOL_GROUPS = {
  common: '©®™°•…–—“”‘’«»§¶†‡№±×÷≈≠≤≥∞√µ½¼¾€£¥¢¿¡',
  math: '±×÷∓∙√∛∑∏∫∂∆∇∞∝≈≅≡≠≤≥≪≫∈∉∋⊂⊃⊆⊇∪∩∅∀∃∄¬∧∨⊕⊗∠⊥∥∴∵',
  currency: '$€£¥¢₩₽₹₺₴₪₫₱₦₡₲₵₸₮฿',
  arrows: '←→↑↓↔↕↖↗↘↙⇐⇒⇑⇓⇔⇕↩↪↰↱↲↳↶↷⟵⟶⟷➔➜➤',
  greek: 'ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩαβγδεζηθικλμνξοπρστυφχψω',
  marks: '✓✔✗✘★☆●○■□▲△▼▽◆◇♠♣♥♦☎✉✂☀☁☂♪♫⚠⚑☐☑',
} as const

export type SymbolGroup = keyof typeof SYMBOL_GROUPS

/** Characters that don't show by themselves, with what is shown in their place. */
export const SPECIAL_CHARACTERS = [
  { id: 'noBreakSpace', value: '\u00A0', display: 'NBSP' },
  { id: 'noBreakHyphen', value: '\u2011', display: '‑' },
  { id: 'softHyphen', value: '\u00AD', display: 'SHY' },
  { id: 'emSpace', value: '\u2003', display: 'EM' },
  { id: 'enSpace', value: '\u2002', display: 'EN' },
  { id: 'tab', value: '\t', display: '⇥' },
] as const

export const codePointsOf = (value: string) =>
  [...value].map((letter) => `U+${letter.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`).join(' ')
