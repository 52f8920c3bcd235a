import type { TextFormat } from '../records/format'
import type { WordStyle } from '../records/style'

type Look = Readonly<Partial<Pick<TextFormat, 'bold' | 'italic' | 'allCaps' | 'smallCaps' | 'underline'>>>

/** Ready looks of tables of contents: for each level, from the first, how its entries are written. Deeper ones are plain. */
export const CONTENTS_LOOKS: Readonly<Record<string, readonly Look[]>> = {
  classic: [{ bold: true, allCaps: true }, { smallCaps: true }, { italic: true }],
  distinctive: [{ bold: true, underline: 'single' }, { bold: true }, {}],
  fancy: [{ bold: true, smallCaps: true }, { smallCaps: true, italic: true }, { smallCaps: true }],
  modern: [{ bold: true, italic: true }, { bold: true }, {}],
  formal: [{ bold: true, allCaps: true }, { bold: true, smallCaps: true }, { smallCaps: true }],
  simple: [{ bold: true }, { italic: true }, {}],
}

const PROPERTIES = ['bold', 'italic', 'allCaps', 'smallCaps', 'underline'] as const
const LEVELS = 9

const levelOf = ({ name }: WordStyle) => Number(/^toc ([1-9])$/i.exec(name)?.[1] ?? 0)
const lookOf = (looks: readonly Look[], level: number): Look => looks[level - 1] ?? {}

/** The styles of entries as a look wants them; the others stay as they are. */
export function withContentsLook(styles: readonly WordStyle[], look: string): readonly WordStyle[] {
  const looks = CONTENTS_LOOKS[look]
  if (!looks) return styles
  return styles.map((style) => {
    const level = levelOf(style)
    if (!level) return style
    const kept = Object.fromEntries(
      Object.entries(style.textFormat ?? {}).filter(([key]) => !PROPERTIES.includes(key as 'bold')),
    )
    return { ...style, textFormat: { ...kept, ...lookOf(looks, level) } }
  })
}

/** The look that a document's tables of contents have; "template" for one of its own. */
export function contentsLookOf(styles: readonly WordStyle[]): string {
  const entries = styles.filter((style) => levelOf(style) > 0 && levelOf(style) <= LEVELS)
  const isSame = (style: WordStyle, look: Look) =>
    PROPERTIES.every((key) => (style.textFormat?.[key] || undefined) === look[key])
  const found = Object.entries(CONTENTS_LOOKS).find(([, looks]) =>
    entries.every((style) => isSame(style, lookOf(looks, levelOf(style)))),
  )
  return entries.length > 0 && found ? found[0] : 'template'
}
