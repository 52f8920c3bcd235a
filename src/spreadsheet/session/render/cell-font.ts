import { expandFontFamilyStack, resolveThemeFontSlot, type ThemeFonts } from '@/text/fonts'
import { classifyScript, eastAsianLanguageOf, type ScriptTag } from '@/text/scripts'
import type { CellFont, WorkbookState, WorkbookTheme } from '../model'
import { ideographLanguage } from './ideograph-language'

export const DEFAULT_FONT_SIZE = 11

const themeFonts = new WeakMap<WorkbookTheme, ThemeFonts>()

function fontsOf(theme: WorkbookTheme): ThemeFonts {
  let fonts = themeFonts.get(theme)
  if (!fonts) {
    const { major, minor } = theme.fontScheme ?? {}
    fonts = {
      major: { latin: major?.latin ?? theme.majorFont, eastAsia: major?.ea },
      minor: { latin: minor?.latin ?? theme.minorFont, eastAsia: minor?.ea },
    }
    themeFonts.set(theme, fonts)
  }
  return fonts
}

export function fontFamily(font: CellFont | undefined, theme: WorkbookTheme): string {
  const slot = font?.scheme && (font.scheme === 'major' ? '+mj-lt' : '+mn-lt')
  const family = (slot && resolveThemeFontSlot(slot, fontsOf(theme))) || font?.family || theme.minorFont
  return family || 'Aptos Narrow'
}

/** The families of a font with all that may stand in for them. */
export const fontStack = (font: CellFont | undefined, theme: WorkbookTheme, script: ScriptTag = 'latin'): string =>
  expandFontFamilyStack(fontFamily(font, theme), script)

/**
 * The script that decides about the fonts standing in: that of the first letter that isn't Latin. The workbook tells how
 * to read ideographs.
 */
export function scriptOf(text: string, workbook?: WorkbookState): ScriptTag {
  for (let index = 0; index < text.length; index++) {
    if (text.charCodeAt(index) > 0x2ff) {
      const script = classifyScript(String.fromCodePoint(text.codePointAt(index)!))
      if (script === 'hans' && workbook)
        return classifyScript('中', eastAsianLanguageOf(text) ?? ideographLanguage(workbook))
      if (script !== 'unknown') return script
    }
  }
  return 'latin'
}

/** A font shorthand to measure with. */
export const measuringFont = (font: CellFont | undefined, stack: string): string =>
  `${font?.italic ? 'italic ' : ''}${font?.bold ? '700' : '400'} ${font?.size ?? DEFAULT_FONT_SIZE}pt ${stack}`

/** A part of a text whose look names neither font nor size takes what it leaves open from its cell. */
export const wholeFont = (font: CellFont, cell: CellFont | undefined): CellFont =>
  font.family === undefined && font.size === undefined ? { ...cell, ...font } : font
