import { officeNamespace } from '@/ooxml'
import type { PptxDocument, PptxRunStyle, PptxTheme } from '@/presentation/model'
import { createPalette, type DeckSource, type Inheritance, type Scope } from '../read/scope'
import type { Palette } from '../theme/color'
import { NO_THEME, type Theme } from '../theme/theme'
import { childOf, parseElement, type XmlElement } from '../xml/element'

const DRAWING = officeNamespace('a')

/** Parses a piece of markup that was cut out of a part; its prefixes are the usual ones. */
export function parseFragment(markup: string): XmlElement {
  return parseElement(`<f xmlns:a="${DRAWING}">${markup}</f>`).children[0]!
}

const themes = new WeakMap<PptxTheme, Theme>()

function themeOf(record: PptxTheme | undefined): Theme {
  if (!record) return NO_THEME
  let theme = themes.get(record)
  if (theme) return theme
  const formats = record.formatScheme ? parseFragment(record.formatScheme) : undefined
  const list = (name: string) => childOf(formats, name)?.children ?? []
  theme = {
    record,
    fills: list('a:fillStyleLst'),
    lines: list('a:lnStyleLst'),
    effects: list('a:effectStyleLst'),
    backgrounds: list('a:bgFillStyleLst'),
  }
  themes.set(record, theme)
  return theme
}

const tableStyles = new WeakMap<object, ReadonlyMap<string, XmlElement>>()

function tableStylesOf({ tableStyles: markup }: PptxDocument): ReadonlyMap<string, XmlElement> {
  if (!markup) return new Map()
  let styles = tableStyles.get(markup)
  if (!styles) {
    styles = new Map(Object.entries(markup).map(([id, one]) => [id, parseFragment(one)]))
    tableStyles.set(markup, styles)
  }
  return styles
}

/** Names such as "tx1" mean what the deck's own theme says. */
function paletteOf(theme: Theme): Palette {
  const palette = createPalette(theme)
  const colors = { ...palette.theme.colors, ...theme.record.colors }
  return { ...palette, theme: { ...palette.theme, colors } }
}

/** A scope made of records alone: for the look of new things, which must not depend on a package. */
export function scopeOfDeck(deck: PptxDocument): Scope {
  const theme = themeOf(deck.theme)
  const inheritance: Inheritance = {
    theme,
    palette: paletteOf(theme),
    templates: [],
    textStyles: undefined,
    defaultTextStyle: undefined,
    cache: new Map(),
  }
  return {
    inheritance,
    part: { path: '', source: undefined, root: parseFragment('<a:p/>'), relationships: new Map() },
    // No package: readers of new content find nothing behind relationships.
    deck: { tableStyles: tableStylesOf(deck), anchorAttributes: new Set() } as unknown as DeckSource,
    markup: () => '',
  }
}

/** The style of text that stands in no placeholder, by the master whose theme the deck has. */
export function plainRunStyle(deck: PptxDocument): PptxRunStyle {
  const master = deck.masters?.find(({ theme }) => theme && theme === deck.theme) ?? deck.masters?.[0]
  const own = master?.textStyles?.other[0]?.run
  if (own?.color) return own
  return {
    fontSize: 18,
    color: `#${(deck.theme?.colors.tx1 ?? '000000').replace('#', '')}`,
    fontFamily: deck.theme?.minorFont?.latin ?? 'Arial',
    ...own,
    themeRefs: { color: 'theme:tx1', fontFamily: '+mn-lt', ...own?.themeRefs },
  }
}
