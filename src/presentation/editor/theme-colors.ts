import type { OfferedColor } from '@/ui/ribbon'
import { parseThemeColorReference, type PptxTheme, resolveThemeColorReference, themeOfSlide } from '../model'
import type { DeckBinding } from './deck-binding'
import type { DeckSelection } from './deck-selection'

/** The colours and fonts of the current slide, which are those of its master. */
export const currentTheme = (deck: Pick<DeckBinding, 'document'>, { slide }: Pick<DeckSelection, 'slide'>) =>
  deck.document.value && themeOfSlide(deck.document.value, slide.value)

const SCHEME = ['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6']

/** The shades below a colour: those of most, of white and of black. */
const SHADES = ['lumMod20+lumOff80', 'lumMod40+lumOff60', 'lumMod60+lumOff40', 'lumMod75', 'lumMod50']
const OF_WHITE = ['lumMod95', 'lumMod85', 'lumMod75', 'lumMod65', 'lumMod50']
const OF_BLACK = [
  'lumMod50+lumOff50',
  'lumMod65+lumOff35',
  'lumMod75+lumOff25',
  'lumMod85+lumOff15',
  'lumMod95+lumOff5',
]

/** The theme's colours with their shades, by references that follow the theme when it changes. */
export function themePalette(theme: PptxTheme | undefined): readonly (readonly OfferedColor[])[] {
  const offered = (value: string): OfferedColor => ({
    value,
    color: resolveThemeColorReference(parseThemeColorReference(value)!, theme).slice(0, 7).toUpperCase(),
  })
  const shadesOf = (name: string) => (name === 'lt1' ? OF_WHITE : name === 'dk1' ? OF_BLACK : SHADES)
  return [
    SCHEME.map((name) => offered(`theme:${name}`)),
    ...SHADES.map((_, row) => SCHEME.map((name) => offered(`theme:${name}+${shadesOf(name)[row]}`))),
  ]
}
