export interface EpubTheme {
  readonly background: string
  readonly color: string
  readonly link: string
  readonly dark: boolean
}

export interface EpubRendererSettings {
  /** How flowing text is read: page by page, or chapter by chapter as one long page. */
  readonly flow: 'paginated' | 'scrolled'
  readonly spread: 'auto' | 'single' | 'double'
  readonly fontSize: number
  readonly lineHeight: number
  /** A list of fonts; empty leaves the book its own. */
  readonly fontFamily: string
  /** Share of a column's width. */
  readonly margin: number
  readonly justify: boolean
  readonly publisherStyles: boolean
  readonly animate: boolean
  /** Room for the reader's bars, in pixels. */
  readonly insetTop: number
  readonly insetBottom: number
  readonly theme: EpubTheme
}

export type EpubSettingsChange = Partial<Omit<EpubRendererSettings, 'theme'>> & { readonly theme?: Partial<EpubTheme> }

/** In pixels. */
export const usualLetterSize = 18

const usual: EpubRendererSettings = {
  flow: 'paginated',
  spread: 'auto',
  fontSize: usualLetterSize,
  lineHeight: 1.7,
  fontFamily: '',
  margin: 0.07,
  justify: true,
  publisherStyles: true,
  animate: true,
  insetTop: 44,
  insetBottom: 44,
  theme: { background: '#ffffff', color: '#1f1f1f', link: '#2563eb', dark: false },
}

export const mergeSettings = (change: EpubSettingsChange, settings = usual): EpubRendererSettings => ({
  ...settings,
  ...change,
  theme: { ...settings.theme, ...change.theme },
})

export const annotationColors = {
  yellow: 'rgba(255, 213, 0, 0.38)',
  green: 'rgba(74, 200, 110, 0.32)',
  blue: 'rgba(80, 160, 255, 0.32)',
  pink: 'rgba(255, 92, 160, 0.30)',
  underline: 'transparent',
} as const

export type AnnotationColor = keyof typeof annotationColors

export interface PageSize {
  readonly width: number
  readonly height: number
}

export interface PageMetrics {
  readonly columns: number
  readonly side: number
  readonly gap: number
  readonly top: number
  readonly bottom: number
  readonly contentHeight: number
}

const isWide = ({ width, height }: PageSize): boolean => width >= 900 && width / Math.max(1, height) >= 1.15

/** Whether two pages stand side by side. */
export const showsTwoPages = (spread: EpubRendererSettings['spread'], size: PageSize): boolean =>
  spread === 'double' ? size.width >= 560 : spread === 'auto' && isWide(size)

const longestLine = 38

/** Where the text of a page stands; a single column is kept to a line that the eye can follow. */
export function pageMetrics(settings: EpubRendererSettings, size: PageSize): PageMetrics {
  const { flow, spread, margin, fontSize, insetTop: top, insetBottom: bottom } = settings
  const columns = flow === 'paginated' && showsTwoPages(spread, size) ? 2 : 1
  let side = Math.round(Math.min(96, Math.max(16, (size.width / columns) * margin)))
  const line = fontSize * longestLine
  if (columns === 1 && size.width - 2 * side > line) side = Math.round((size.width - line) / 2)
  return { columns, side, gap: 2 * side, top, bottom, contentHeight: Math.max(120, size.height - top - bottom) }
}
