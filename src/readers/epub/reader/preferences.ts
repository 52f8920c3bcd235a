/*
 * Holds the reader's choices of look and layout, keeps them in localStorage and turns them into
 * what the renderer takes. Loaded values are laid over the usual ones and live in one ref that the
 * whole window shares. A save sets that ref first and then writes the storage; other windows hear
 * of it through the browser's storage event and load again. On the way to the renderer, names of
 * fonts and margins become values, while the theme comes in already resolved.
 */
import { shallowRef, type ShallowRef } from 'vue'
import type { EpubSettingsChange, EpubTheme } from '../renderer/settings'

/** A theme colours the pages and the reader around them. */
export interface ReaderTheme extends EpubTheme {
  /** Bars. */
  readonly chrome: string
  /** Sheets, side panels and menus. */
  readonly panel: string
  readonly muted: string
  readonly line: string
  readonly accent: string
}

/**
 * Colours are told apart by their position in the tuples alone, so two of them in the wrong order
 * still compile.
 */
const theme = (
  [background, color, link]: readonly [string, string, string],
  [chrome, panel, muted, line, accent]: readonly [string, string, string, string, string],
  dark = false,
): ReaderTheme => ({ background, color, link, dark, chrome, panel, muted, line, accent })

export const readerThemes = {
  light: theme(
    ['#ffffff', '#1f1f1f', '#1d4ed8'],
    ['rgba(255, 255, 255, 0.92)', '#ffffff', '#6b7280', 'rgba(15, 23, 42, 0.1)', '#2563eb'],
  ),
  sepia: theme(
    ['#f5ecd7', '#4a3a2a', '#8a4b14'],
    ['rgba(245, 236, 215, 0.93)', '#fbf5e6', '#8b7660', 'rgba(74, 58, 42, 0.16)', '#a0522d'],
  ),
  green: theme(
    ['#cde5cd', '#1f3322', '#1f6b3a'],
    ['rgba(205, 229, 205, 0.93)', '#e1f0e1', '#4f6b52', 'rgba(31, 51, 34, 0.16)', '#2f7d46'],
  ),
  dark: theme(
    ['#1c1c1e', '#d6d3cd', '#8ab4ff'],
    ['rgba(38, 38, 40, 0.94)', '#2a2a2c', '#8e8e93', 'rgba(255, 255, 255, 0.1)', '#7aa7ff'],
    true,
  ),
  black: theme(
    ['#000000', '#b9b4ab', '#7aa7ff'],
    ['rgba(20, 20, 20, 0.95)', '#161616', '#7c7c80', 'rgba(255, 255, 255, 0.1)', '#7aa7ff'],
    true,
  ),
} as const

export const readerFonts = {
  publisher: '',
  serif:
    '"Songti SC", "STSong", "Noto Serif CJK SC", "Source Han Serif SC", "Noto Serif SC", Georgia, "Times New Roman", serif',
  sans: '-apple-system, BlinkMacSystemFont, "PingFang SC", "HarmonyOS Sans SC", "Noto Sans CJK SC", "Microsoft YaHei", "Segoe UI", Roboto, sans-serif',
  kai: '"Kaiti SC", "STKaiti", "KaiTi", "Noto Serif CJK SC", serif',
} as const

export const readerMargins = { narrow: 0.04, normal: 0.07, wide: 0.11 } as const
export const fontSizes = [12, 13, 14, 15, 16, 17, 18, 19, 20, 22, 24, 26, 28, 30, 32, 36] as const
export const lineHeights = [1.4, 1.6, 1.8, 2] as const

export type ThemeName = keyof typeof readerThemes

/** One record for all books. */
export interface EpubReaderPreferences {
  readonly theme: 'auto' | ThemeName
  readonly fontSize: number
  readonly lineHeight: number
  readonly font: keyof typeof readerFonts
  readonly margin: keyof typeof readerMargins
  readonly flow: 'paginated' | 'scrolled'
  readonly spread: 'auto' | 'single' | 'double'
  readonly justify: boolean
  readonly publisherStyles: boolean
  readonly animate: boolean
}

const usual: EpubReaderPreferences = {
  theme: 'auto',
  fontSize: 18,
  lineHeight: 1.8,
  font: 'publisher',
  margin: 'normal',
  flow: 'paginated',
  spread: 'auto',
  justify: true,
  publisherStyles: true,
  animate: true,
}

const storageKey = 'vornix.epub.preferences.v1'

/**
 * Missing, broken or non-object JSON gives an empty record, so callers can spread the result
 * unchecked. A stored `null` parses without an error, hence the test for it.
 */
export function readStored(key: string): Readonly<Record<string, unknown>> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '{}')
    return typeof stored === 'object' && stored !== null ? (stored as Record<string, unknown>) : {}
  } catch {
    // Without storage, or with something else in it, the reader begins anew.
    return {}
  }
}

export function store(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value))
  } catch {
    // A full or forbidden storage must not stop anyone from reading.
  }
}

/**
 * A stored size outside the list, such as 21, becomes 18, because stepFontSize looks sizes up
 * there. Object.hasOwn keeps inherited names such as `toString` from passing as themes.
 */
export function loadPreferences(): EpubReaderPreferences {
  const loaded = { ...usual, ...readStored(storageKey) }
  return {
    ...loaded,
    fontSize: (fontSizes as readonly number[]).includes(loaded.fontSize) ? loaded.fontSize : usual.fontSize,
    theme: Object.hasOwn(readerThemes, loaded.theme) ? loaded.theme : 'auto',
  }
}

let shared: ShallowRef<EpubReaderPreferences> | undefined

/** What every open book follows, also when it was chosen in another window. */
export function sharedPreferences(): Readonly<ShallowRef<EpubReaderPreferences>> {
  if (shared) return shared
  const preferences = (shared = shallowRef(loadPreferences()))
  // Browsers send this event to the other windows of an origin, not to the one that wrote. The
  // early return above keeps it to one listener per window.
  window.addEventListener('storage', ({ key }) => {
    if (key === storageKey) preferences.value = loadPreferences()
  })
  return preferences
}

export function savePreferences(preferences: EpubReaderPreferences): void {
  // The ref comes first, so open books change even when storing fails. Without a ref there is
  // nobody to tell yet: sharedPreferences will load the record later.
  if (shared) shared.value = preferences
  store(storageKey, preferences)
}

export function rendererSettings(
  { font, margin, theme: _theme, ...rest }: EpubReaderPreferences,
  { background, color, link, dark }: EpubTheme,
): EpubSettingsChange {
  // The four colours are picked one by one, so that those for bars and panels in a ReaderTheme
  // don't reach the renderer.
  return {
    ...rest,
    fontFamily: readerFonts[font] ?? '',
    margin: readerMargins[margin] ?? readerMargins.normal,
    theme: { background, color, link, dark },
  }
}

/** The next size in that direction; the ends stop it. */
export function stepFontSize(size: number, step: 1 | -1): number {
  // From 20 a step up gives 22. From 12 a step down reads index -1, which is undefined, and so
  // returns 12.
  const sizes: readonly number[] = fontSizes
  return sizes[sizes.indexOf(size) + step] ?? size
}

/** A share of the book as people read it: 45.6%, and 100% only at the end. */
export function percentage(fraction: number): string {
  // Rounding down keeps 0.9989 at 99.8%. A tiny fraction such as 0.0004 shows as 0.0%, while
  // exactly zero is 0%.
  const percent = Math.min(100, Math.max(0, Math.floor(fraction * 1000) / 10))
  return fraction === 0 ? '0%' : fraction >= 0.999 ? '100%' : `${percent.toFixed(1)}%`
}
