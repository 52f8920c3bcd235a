import type { VsdxTheme } from '../../model'

const SLOTS = ['dk1', 'lt1', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5']

/**
 * Name, and a line of seven colours for each variant: text and lines, shapes, and five accents. The first one is the
 * theme itself. Paper stays white, so lines and letters are dark in all of them.
 */
const LOOKS: readonly (readonly [name: string, ...variants: readonly string[]])[] = [
  [
    'Harbour',
    '1B2A3A FFFFFF 2F6DB5 E0782F 7F8C96 E8B021 3FA0B8',
    '1B2A3A FFFFFF E0782F 2F6DB5 E8B021 3FA0B8 7F8C96',
    '1B2A3A EEF2F6 3FA0B8 2F6DB5 5C9E4A E8B021 E0782F',
    '1B2A3A FDF6E1 E8B021 3FA0B8 E0782F 7F8C96 2F6DB5',
  ],
  [
    'Orchard',
    '23321F FFFFFF 4F8A3C C7532E D9A441 7A9E7E 8C5A3C',
    '23321F FFFFFF C7532E 4F8A3C 8C5A3C D9A441 7A9E7E',
    '23321F F2F5EC 7A9E7E 8C5A3C 4F8A3C C7532E D9A441',
    '23321F F7F1EC 8C5A3C D9A441 7A9E7E 4F8A3C C7532E',
  ],
  [
    'Ember',
    '33211C FFFFFF C2452D E8963A 8A3B52 D9B44A 6E7F80',
    '33211C FFFFFF 8A3B52 C2452D D9B44A 6E7F80 E8963A',
    '33211C FAF3EE E8963A 8A3B52 6E7F80 C2452D D9B44A',
    '33211C EFF3F3 6E7F80 D9B44A C2452D E8963A 8A3B52',
  ],
  [
    'Heather',
    '2B2438 FFFFFF 6B4FA3 B5568A 4F7CAC D98E73 7C9885',
    '2B2438 FFFFFF B5568A 6B4FA3 D98E73 7C9885 4F7CAC',
    '2B2438 F4F1F8 4F7CAC 7C9885 6B4FA3 B5568A D98E73',
    '2B2438 F1F5F2 7C9885 D98E73 B5568A 6B4FA3 4F7CAC',
  ],
  [
    'Slate',
    '20262D FFFFFF 4A5A6A 8796A5 2E8B8B C98B2B A34A4A',
    '20262D FFFFFF 2E8B8B 4A5A6A C98B2B A34A4A 8796A5',
    '20262D F1F3F5 8796A5 4A5A6A A34A4A 2E8B8B C98B2B',
    '20262D F9F1F1 A34A4A C98B2B 8796A5 4A5A6A 2E8B8B',
  ],
  [
    'Lagoon',
    '12343B FFFFFF 0F8B8D EC9A29 A8201A 5FA8D3 84A98C',
    '12343B FFFFFF 5FA8D3 0F8B8D EC9A29 84A98C A8201A',
    '12343B E9F5F5 84A98C 5FA8D3 0F8B8D A8201A EC9A29',
    '12343B FDF4E6 EC9A29 A8201A 5FA8D3 84A98C 0F8B8D',
  ],
]

/** Offered for drawings that bring no theme. Files name them by these numbers, which no other theme has. */
export const VSDX_BUILT_IN_THEMES: readonly VsdxTheme[] = LOOKS.map(([name, ...variants], place) => {
  const colors = variants.map((line) => line.split(' '))
  return {
    index: 1001 + place,
    name,
    colorSchemeName: name,
    colors: Object.fromEntries(SLOTS.map((slot, at) => [slot, colors[0]![at]!])),
    colorVariants: colors.map((list, index) => ({ index, colors: list })),
  }
})
