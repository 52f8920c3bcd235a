/*
 * Builds the CSS that the reader lays over a book's pages, as plain strings and without touching
 * the document. For flowing text, the settings and the page size go through pageMetrics; the
 * result fills one set of declarations for html and one for body, and a template joins them with
 * rules for text, images, tables and highlights. Fixed pages get a small reset and the highlight
 * rules. The rules for narrowed and unfloated elements match only where those attributes have been
 * set.
 */
import { unfloated } from './floats'
import { annotationColors, pageMetrics, type EpubRendererSettings, type PageSize } from './settings'
import { narrowed } from './tables'

/**
 * These get the line height directly: a book's own rule on a paragraph would beat a value
 * inherited from body.
 */
const textBlocks = 'p, li, blockquote, dd, dt, div, td, th, figcaption, aside'
// Chinese fonts, which the reader offers for all books, set quotation marks and apostrophes a whole letter apart.
const eastAsian = ':lang(zh), :lang(ja), :lang(ko)'
const eastAsianFonts = /Songti|STSong|CJK|Source Han|Serif SC|PingFang|HarmonyOS|YaHei|Kai/
/** They lack letters such as š, whose signs then stand beside them. */
function otherFontsFirst(family: string): string {
  // 'Georgia, Songti SC, Arial, serif' becomes 'Georgia, Arial, Songti SC, serif'. The last entry
  // keeps its place, as fonts behind a generic family would hardly be reached.
  const fonts = family.split(/,\s*/)
  const isOther = (font: string) => !eastAsianFonts.test(font)
  return [...fonts.slice(0, -1).filter(isOther), ...fonts.filter((font) => !isOther(font)), fonts.at(-1)!].join(', ')
}
/**
 * Appended to selectors so that drawings keep their own fonts and colors.
 */
const unlessDrawn = ':not(svg):not(svg *)'

/**
 * Numbers are written without a unit, so lengths other than 0 must come as strings. The result has
 * no closing semicolon: put it last in a block.
 */
const important = (declarations: Readonly<Record<string, string | number>>): string =>
  Object.entries(declarations)
    .map(([name, value]) => `${name}: ${value} !important`)
    .join('; ')

/**
 * The names in ::highlight() must equal those under which ranges are registered in CSS.highlights.
 */
function highlightStyles(dark: boolean, isFixed: boolean): string {
  const colors = Object.entries(annotationColors).map(([name, color]) => {
    if (name !== 'underline') return `::highlight(vornix-hl-${name}) { background-color: ${color} }`
    // On fixed pages no highlight draws a line: underlines become a tint and the rule for notes is
    // dropped.
    if (isFixed) return `::highlight(vornix-hl-${name}) { background-color: rgba(234,88,12,0.25) }`
    const line = dark ? '#f97316' : '#ea580c'
    return `::highlight(vornix-hl-${name}) { text-decoration: underline 2px ${line}; text-underline-offset: 3px }`
  })
  const note = isFixed
    ? ''
    : '::highlight(vornix-note) { text-decoration: underline dotted 1.5px currentColor; text-underline-offset: 4px }'
  return [
    ...colors,
    note,
    `::highlight(vornix-search) { background-color: rgba(255, 140, 0, 0.55)${isFixed ? '' : '; color: inherit'} }`,
  ].join('\n')
}

/** Pages of a fixed layout keep the look that they were made with. */
export const fixedPageStyles = (): string => `html, body { ${important({ margin: 0, padding: 0, overflow: 'hidden' })} }
html { -webkit-tap-highlight-color: transparent }
${highlightStyles(false, true)}`

/** What the reader lays over the styles of a book with flowing text. */
export function flowingStyles(
  settings: EpubRendererSettings,
  size: PageSize,
  direction: 'ltr' | 'rtl' | undefined,
): string {
  const { flow, fontFamily, fontSize, lineHeight, justify, publisherStyles, theme } = settings
  const { columns, side, gap, top, bottom, contentHeight } = pageMetrics(settings, size)
  const isPaged = flow === 'paginated'
  // The comparison is textual: '#FFFFFF' counts as white, 'white' or '#fff' would recolor the
  // book.
  const isRecolored = !publisherStyles || theme.dark || theme.background.toLowerCase() !== '#ffffff'
  // The root element itself holds the columns. With a gap of twice the side, pages repeat at
  // exactly the page's width: at 1000 by 800 with margin 0.07 and two columns, side is 35 and gap
  // 70, so a column is 430 wide and the next starts 500 further. The fixed height with column-fill
  // auto makes text run on sideways.
  const root = {
    'font-size': `${fontSize}px`,
    color: theme.color,
    background: 'transparent',
    margin: 0,
    'box-sizing': 'border-box',
    width: `${size.width}px`,
    'max-width': 'none',
    'min-width': 0,
    padding: `${top}px ${side}px ${isPaged ? bottom : bottom + 88}px`,
    'min-height': 0,
    overflow: 'hidden',
    // Columns of vertical text would run off the page downwards.
    'writing-mode': 'horizontal-tb',
    ...(direction && { direction }),
    ...(isPaged
      ? {
          height: `${size.height}px`,
          'max-height': 'none',
          'column-count': columns,
          'column-gap': `${gap}px`,
          'column-fill': 'auto',
        }
      : { height: 'auto', columns: 'auto' }),
  }
  // Body must add no box of its own, or the text would shift against the columns.
  const body = {
    margin: 0,
    padding: 0,
    border: 0,
    width: 'auto',
    'max-width': 'none',
    height: 'auto',
    'min-height': 0,
    columns: 'auto',
    background: 'transparent',
    overflow: 'visible',
    'writing-mode': 'horizontal-tb',
    ...(!publisherStyles && { 'font-size': '1rem', 'line-height': lineHeight }),
    ...(direction && { direction }),
    ...(fontFamily && { 'font-family': 'var(--vornix-font)' }),
  }
  // Keeps a picture within one column's height. It ends in a semicolon because more declarations
  // follow it.
  const most = isPaged ? `max-height: ${contentHeight}px !important;` : 'max-height: none !important;'
  const unbroken = 'break-inside: avoid; page-break-inside: avoid'
  // Order matters for tables: the rules for 'words' are as specific as the general one for
  // narrowed tables and win only by coming later. Links are left out of the recoloring, so
  // elements inside them inherit the link color.
  return `
html { color-scheme: ${theme.dark ? 'dark' : 'light'}; -webkit-text-size-adjust: 100%; text-size-adjust: 100%; -webkit-tap-highlight-color: transparent; ${important(root)} }
${fontFamily ? `html { --vornix-font: ${fontFamily} }` : ''}
html:not([lang=''], ${eastAsian}) { font-variant-east-asian: proportional-width; ${fontFamily ? `--vornix-font: ${otherFontsFirst(fontFamily)}` : ''} }
body { color: inherit; overflow-wrap: break-word; ${publisherStyles ? `line-height: ${lineHeight};` : ''} ${important(body)} }
${textBlocks} { line-height: ${lineHeight} !important }
h1, h2, h3, h4, h5, h6 { line-height: 1.35 !important; break-after: avoid; page-break-after: avoid }
${fontFamily ? `body *:not(code, pre, kbd, samp, tt)${unlessDrawn} { font-family: var(--vornix-font) !important }` : ''}
${justify ? 'p, li, blockquote, dd { text-align: justify; hyphens: auto; -webkit-hyphens: auto }' : ''}
${isRecolored ? `body *:not(a, img)${unlessDrawn} { color: inherit !important; background-color: transparent !important }` : ''}
${isRecolored ? 'body *:not(svg *) { border-color: color-mix(in srgb, currentColor 30%, transparent) !important }' : ''}
a, a * { color: ${theme.link} !important; text-decoration-color: color-mix(in srgb, currentColor 40%, transparent) }
img, video, object, canvas { max-width: 100% !important; ${most} height: auto; object-fit: contain; box-sizing: border-box !important; ${unbroken} }
svg { max-width: 100% !important; ${isPaged ? most : ''} ${unbroken} }
[${unfloated}] { float: none !important; margin-inline: auto !important }
img[${unfloated}] { display: block !important }
${theme.dark ? 'img { filter: brightness(0.88) }' : ''}
pre, code { white-space: pre-wrap !important; overflow-wrap: anywhere }
table { max-width: 100% !important }
[${narrowed}], [${narrowed}] * { width: auto !important; min-width: 0 !important; white-space: normal !important }
[${narrowed}='words'] { width: 100% !important; table-layout: fixed !important; overflow-wrap: anywhere !important }
[${narrowed}='words'] :is(td, th) { padding-inline: 1px !important }
::selection { background: ${theme.dark ? 'rgba(120, 170, 255, 0.4)' : 'rgba(37, 99, 235, 0.22)'} }
${highlightStyles(theme.dark, false)}`
}
