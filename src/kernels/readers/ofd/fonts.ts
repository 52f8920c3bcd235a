import { expandFontFamilyStack } from '@/text/fonts'
import { type FontProgram, readFontProgram } from '@/text/glyphs'
import { attribute, booleanOf, childText, type OfdElement } from './markup'

export interface OfdFont {
  /** The glyphs that the document, or the host, brings. */
  readonly program?: FontProgram
  /** Draws the East Asian letters that the device lacks. */
  readonly standIn?: FontProgram
  /** For text that the system draws. */
  readonly family: string
  readonly isBold: boolean
  readonly isItalic: boolean
  readonly name: string
}

/** Families by names that only producers of this format use. */
const families: readonly (readonly [pattern: RegExp, family: string])[] = [
  [/仿宋|fang\s*song/i, 'FangSong'],
  [/楷|kai/i, 'KaiTi'],
  [/小标宋|大标宋|书宋|报宋|宋|song|simsun/i, 'SimSun'],
  [/黑|hei|gothic/i, 'SimHei'],
  [/圆|yuan/i, 'Microsoft YaHei'],
  [/隶/, 'LiSu'],
]

function familyOf(names: readonly string[]): string {
  const known = families.find(([pattern]) => names.some((name) => pattern.test(name)))?.[1]
  const list = [...new Set([...names, ...(known ? [known] : [])])].map((name) => `"${name.replaceAll('"', '')}"`)
  const stack = expandFontFamilyStack(list.join(', '), 'hans')
  // Most devices have no font of these names, but one of the kind.
  const isSerif = known !== undefined && known !== 'SimHei' && known !== 'Microsoft YaHei'
  return isSerif ? `${stack.replace(/, sans-serif$/, '')}, "Noto Serif CJK SC", "Songti SC", serif` : stack
}

/** The name under which a host gives a font for letters that neither the document nor the device has. */
const STAND_IN = '*'
const standIns = new WeakMap<Uint8Array, FontProgram>()

function standInOf(uploaded: ReadonlyMap<string, Uint8Array>): FontProgram | undefined {
  const bytes = uploaded.get(STAND_IN)
  if (!bytes) return undefined
  const program = standIns.get(bytes) ?? readFontProgram(bytes)
  if (program) standIns.set(bytes, program)
  return program
}

export function readFont(
  element: OfdElement | undefined,
  findFile: (location: string) => Uint8Array | undefined,
  uploaded: ReadonlyMap<string, Uint8Array>,
): OfdFont {
  const [name = '', family = ''] = [attribute(element, 'FontName'), attribute(element, 'FamilyName')]
  const file = childText(element, 'FontFile')
  const names = [...new Set([name, family].filter(Boolean))]
  const given = [...names, file].map((entry) => uploaded.get(entry.toLowerCase())).find(Boolean)
  const bytes = (file && findFile(file)) || given
  const program = bytes && readFontProgram(bytes)
  const standIn = standInOf(uploaded)
  return {
    ...(program && { program }),
    ...(standIn && { standIn }),
    family: familyOf(names),
    isBold: booleanOf(attribute(element, 'Bold'), /bold|粗|heavy/i.test(name)),
    isItalic: booleanOf(attribute(element, 'Italic'), /italic|oblique/i.test(name)),
    name: name || family,
  }
}
