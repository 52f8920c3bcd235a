/*
 * Builds the list of ready-made workbook themes. The helper turns a compact string of colours into
 * the record that a theme needs, and the session's own Office theme stands first, unchanged.
 */
import { OFFICE_THEME, THEME_COLOR_NAMES, type WorkbookTheme } from '../../../session'

/** Colours in the order of `THEME_COLOR_NAMES`. */
const theme = (name: string, majorFont: string, minorFont: string, colors: string): WorkbookTheme => {
  // Position alone decides the slot: in Harbour the first name gets #17263A and the second
  // #FFFFFF. A missing colour or a doubled space would shift or spoil the rest, and the cast below
  // keeps the type checker from noticing.
  const list = colors.split(' ')
  return {
    name,
    majorFont,
    minorFont,
    colors: Object.fromEntries(
      THEME_COLOR_NAMES.map((slot, index) => [slot, `#${list[index]}`]),
    ) as WorkbookTheme['colors'],
  }
}

export const THEME_PRESETS: readonly { readonly id: string; readonly theme: WorkbookTheme }[] = [
  { id: 'office', theme: OFFICE_THEME },
  {
    id: 'harbour',
    theme: theme(
      'Harbour',
      'Georgia',
      'Calibri',
      '17263A FFFFFF 0B3954 E9F0F5 1B6CA8 3FA796 F2B134 E4572E 7768AE 8A9BA8 1B6CA8 7768AE',
    ),
  },
  {
    id: 'orchard',
    theme: theme(
      'Orchard',
      'Cambria',
      'Calibri',
      '2B2B24 FFFFFF 3E5622 F3F1E7 6A994E BC4749 E9B44C 386641 A7754D 7F9172 386641 7A5C61',
    ),
  },
  {
    id: 'ember',
    theme: theme(
      'Ember',
      'Trebuchet MS',
      'Tahoma',
      '2A1A1F FFFFFF 5C1A1B FBF1EC C8553D F28F3B 588B8B 8D6B94 FFD5C2 7C6A60 A23B2A 6B4C70',
    ),
  },
  {
    id: 'slate',
    theme: theme(
      'Slate',
      'Arial',
      'Arial',
      '1F2933 FFFFFF 323F4B F0F3F5 52606D 7B8794 0F609B 3EBD93 DE911D BA2525 0F609B 614A7A',
    ),
  },
]
