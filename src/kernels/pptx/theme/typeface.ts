import type { PptxTheme } from '@/presentation/model'

const REFERENCE = /^\+(mj|mn)-(lt|ea|cs)$/
export const isTypefaceReference = (name: string): boolean => REFERENCE.test(name)

const SCRIPTS: readonly [RegExp, string][] = [
  [/^ja/i, 'Jpan'],
  [/^ko/i, 'Hang'],
  [/^zh-(?:tw|hk|mo|hant)/i, 'Hant'],
  [/^zh/i, 'Hans'],
  [/^ar/i, 'Arab'],
  [/^he/i, 'Hebr'],
  [/^th/i, 'Thai'],
]

/** What a name such as "+mn-cs" means. Where the theme leaves it open, the language of the text decides. */
export function typefaceIn(theme: PptxTheme | undefined, reference: string, language?: string): string | undefined {
  const [, family, face] = REFERENCE.exec(reference)!
  const font = (family === 'mj' ? theme?.majorFont : theme?.minorFont) ?? {}
  if (face === 'lt') return font.latin
  const script = SCRIPTS.find(([languages]) => languages.test(language ?? ''))?.[1]
  return (face === 'ea' ? font.ea : font.cs) ?? (script && font.scripts?.[script])
}
