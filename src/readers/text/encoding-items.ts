/*
 * Builds the flat encoding menu from a table grouped by script, in the table's order. Each key of
 * the table is also the last part of a translation key.
 */
import type { EditorI18n, TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'

/** Encodings that a text can be read in, by the scripts that they are for. */
const encodings: Readonly<Record<TextIn<'text.encoding'>, readonly string[]>> = {
  unicode: ['utf-8', 'utf-16le', 'utf-16be'],
  simplified: ['gb18030'],
  traditional: ['big5'],
  japanese: ['shift_jis', 'euc-jp'],
  korean: ['euc-kr'],
  western: ['windows-1252'],
  central: ['windows-1250'],
  cyrillic: ['windows-1251', 'koi8-r'],
  greek: ['windows-1253'],
  turkish: ['windows-1254'],
  hebrew: ['windows-1255'],
  arabic: ['windows-1256'],
  baltic: ['windows-1257'],
  vietnamese: ['windows-1258'],
  thai: ['windows-874'],
}

export function encodingItems(i18n: EditorI18n): MenuItem[] {
  // For example, "koi8-r" keeps that id, and its label is the translated text for cyrillic
  // followed by "(KOI8-R)".
  return (Object.keys(encodings) as (keyof typeof encodings)[]).flatMap((script) =>
    encodings[script].map((id) => ({ id, label: `${i18n.t(`text.encoding.${script}`)} (${id.toUpperCase()})` })),
  )
}
