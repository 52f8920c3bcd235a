/** Looks for some slides or all: their ground, and shapes and text that go well with it. */
export const DESIGN_PRESETS: readonly {
  readonly id: string
  readonly name: readonly [english: string, chinese: string]
  readonly background: string
  readonly fill: string
  readonly color: string
  readonly fontFamily: string
  readonly isDark: boolean
}[] = [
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
