import type { EditorAction, PptxDocument, PptxFill, PptxLayout, PptxRun } from '../../model'

interface DesignPreset {
  readonly id: string
  readonly name: readonly [english: string, chinese: string]
  readonly background: string
  readonly fill: string
  readonly color: string
  readonly fontFamily: string
  readonly isDark: boolean
}

/** Looks for some slides or all: their ground, and shapes and text that go well with it. */
export const DESIGN_PRESETS: readonly DesignPreset[] = [
  ['paper', ['Paper', '纸张'], '#FFFFFF', '#E8EEF5', '#1F2937', 'Calibri'],
  ['night', ['Night', '夜色'], '#111827', '#2B3648', '#F9FAFB', 'Calibri'],
  ['sand', ['Sand', '沙色'], '#FAF3E7', '#EBD9BC', '#4A3624', 'Georgia'],
  ['forest', ['Forest', '森林'], '#12372A', '#2C5B48', '#F3F7F0', 'Georgia'],
  ['sea', ['Sea', '海洋'], '#EAF4F8', '#BFDDE8', '#0F3D56', 'Verdana'],
  ['rose', ['Rose', '玫瑰'], '#FBEFF2', '#F1CDD7', '#5B1E33', 'Verdana'],
].map(([id, name, background, fill, color, fontFamily]) => ({
  id: id as string,
  name: name as [string, string],
  background: background as string,
  fill: fill as string,
  color: color as string,
  fontFamily: fontFamily as string,
  isDark: id === 'night' || id === 'forest',
}))

/** Colours of links, and of those that were followed, that can be read on light and on dark slides. */
export const LINK_COLORS = {
  light: { hlink: '1A5FB4', folHlink: '7A4B94' },
  dark: { hlink: '8AB8F5', folHlink: 'CDB0E0' },
} as const

/** What slides get that have it of their own. */
export const lookOf = ({ background, fill, color, fontFamily }: DesignPreset) => ({
  background,
  fill,
  color,
  fontFamily,
})

const followsTheme = ({ themeRefs }: PptxFill) =>
  Object.values(themeRefs ?? {}).some((reference) => /^theme:(?:bg1|lt1|tx1|dk1)\b/.test(reference))

/** Whether a layout has a ground that no theme changes: its master's picture or own colour, or that of an earlier look. */
function hasFixedGround({ background, backgroundFill: own, masterId }: PptxLayout, { masters }: PptxDocument): boolean {
  const fill = own ?? masters?.find(({ id }) => id === masterId)?.backgroundFill
  if (!fill || followsTheme(fill)) return false
  return !own || DESIGN_PRESETS.some((preset) => preset.background === background?.toUpperCase())
}

/** The look as that of the whole presentation, which is its theme's. */
export function presetActions(preset: DesignPreset, document: PptxDocument): readonly EditorAction[] {
  const { slides, layouts = [] } = document
  const { isDark } = preset
  const look = lookOf(preset)
  const font = { latin: look.fontFamily }
  const [ground, letters] = [look.background.slice(1), look.color.slice(1)]
  // Some masters always paint their ground with the second slot.
  const painted = slides.filter((slide) => slide.inheritedBackgroundFill?.themeRefs?.color === 'theme:lt1')
  const isFixed = painted.length > slides.length / 2
  // Tables and filled shapes count on the first slot being the dark one.
  const [dk1, lt1] = isDark && !isFixed ? [ground, letters] : [letters, ground]
  const colors = { dk1, lt1, bg1: ground, ...LINK_COLORS[isDark ? 'dark' : 'light'] }
  // Those that got a look of their own before have filled shapes and letters of its colours.
  const styled = slides
    .filter(({ background: own, elements }) => {
      const before = DESIGN_PRESETS.find(({ background }) => background === own?.toUpperCase())
      const isInLook = ({ color }: PptxRun) => color?.toUpperCase() === before?.color
      return (
        before && elements.some((one) => one.type === 'text' && one.paragraphs.some((line) => line.runs.some(isInLook)))
      )
    })
    .map(({ id }) => id)
  const onTheme = { type: 'updateSlideBackground', background: null, keepLegible: true } as const
  return [
    ...layouts
      .filter((layout) => hasFixedGround(layout, document))
      .map(
        ({ id }) =>
          ({ type: 'updateSlideLayout', layoutId: id, background: look.background, keepLegible: true }) as const,
      ),
    // A picture that somebody chose as a background stays.
    ...slides
      .filter(({ backgroundFill }) => backgroundFill?.type !== 'image')
      .map(({ id: slideId }) => ({ ...onTheme, slideId })),
    { type: 'restyleDeck', theme: { colors, majorFont: font, minorFont: font }, keepLegible: true },
    ...(styled.length
      ? [{ type: 'restyleDeck', slideIds: styled, ...look, fontFamily: '+mn-lt', keepLegible: true } as const]
      : []),
    ...styled.map((slideId) => ({ ...onTheme, slideId })),
  ]
}
