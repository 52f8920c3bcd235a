/*
 * Turns the symbol characters of icon sets into small SVG pictures and wraps them in CSS, so that
 * a cell shows a drawing in place of a glyph. A symbol picks a function from a table, the markup
 * goes through svgImage, and the result becomes a background layer. One export gives a style
 * object for a row of icons, the other a style string for a single icon, which is kept in a map
 * after the first request.
 */
import { svgImage } from './background-layers'

const [RED, AMBER, GREEN, GREY, GOLD, BLUE] = ['#D8433B', '#E9A820', '#3E9B57', '#5F6B78', '#E8B12A', '#3D74B8']

const path = (d: string, fill: string, more = '') => `<path d="${d}" fill="${fill}"${more}/>`
const arrow = (degrees: number, fill: string) =>
  path('M8 1.5L14.5 8.5H10.5V14.5H5.5V8.5H1.5z', fill, ` transform="rotate(${degrees} 8 8)"`)
const disc = (fill: string) => `<circle cx="8" cy="8" r="6.5" fill="${fill}"/>`
const STAR = 'M8 1l2.1 4.6 5 .6-3.7 3.4 1 5L8 12.1 3.6 14.6l1-5L.9 6.2l5-.6z'
const star = (part: string) => path(STAR, '#ffffff', ` stroke="${GOLD}"`) + part
/** A disc of which so many quarters are filled. */
const quarters = (count: number) => {
  // The arc's end, clockwise from the top. Counts 0 and 4 draw no pie, and the fill of the circle
  // tells them apart. For 3 the arc passes half a turn and needs the large-arc flag.
  const end = ['', '14.5 8', '8 14.5', '1.5 8'][count]
  const pie = end ? path(`M8 8V1.5A6.5 6.5 0 ${count > 2 ? 1 : 0} 1 ${end}z`, GREY) : ''
  return `<circle cx="8" cy="8" r="6.5" fill="${count === 4 ? GREY : '#ffffff'}" stroke="${GREY}"/>${pie}`
}
/**
 * Bar 0 starts at x 1 and y 12, bar 4 at x 13 and y 2.4; the first `count` bars are blue.
 */
const bars = (count: number) =>
  [0, 1, 2, 3, 4]
    .map((bar) => path(`M${1 + bar * 3} ${12 - bar * 2.4}h2V14.5h-2z`, bar < count ? BLUE : '#CBD5E0'))
    .join('')

/** Drawings of the symbols that icon sets give, 16 units wide and high. */
const DRAWINGS: Readonly<Record<string, () => string>> = {
  '↑': () => arrow(0, GREEN),
  '↗': () => arrow(45, AMBER),
  '→': () => arrow(90, AMBER),
  '↘': () => arrow(135, AMBER),
  '↓': () => arrow(180, RED),
  '▲': () => path('M8 2.5L15 13.5H1z', GREEN),
  '▬': () => path('M1.5 6.2h13v3.6h-13z', AMBER),
  '▼': () => path('M8 13.5L1 2.5H15z', RED),
  '🔴': () => disc(RED),
  '🟡': () => disc(AMBER),
  '🟢': () => disc(GREEN),
  '⚫': () => disc('#2B3440'),
  '✖': () => path('M3 3L13 13M13 3L3 13', 'none', ` stroke="${RED}" stroke-width="3"`),
  '❗': () => path('M6.5 1.5h3L9 10H7zM6.6 11.5h2.8v3H6.6z', AMBER),
  '✔': () => path('M2 8.5L6.3 13L14 3.5', 'none', ` stroke="${GREEN}" stroke-width="3"`),
  '☆': () => star(''),
  '⯪': () => star(path('M8 1v11.1L3.6 14.6l1-5L.9 6.2l5-.6z', GOLD)),
  '★': () => star(path(STAR, GOLD)),
  '○': () => quarters(0),
  '◔': () => quarters(1),
  '◑': () => quarters(2),
  '◕': () => quarters(3),
  '●': () => quarters(4),
  '▁': () => bars(1),
  '▃': () => bars(2),
  '▅': () => bars(3),
  '▇': () => bars(4),
  '█': () => bars(5),
}

const images = new Map<string, string>()

const imageOf = (symbol: string): string =>
  svgImage(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">${DRAWINGS[symbol]?.() ?? ''}</svg>`)

/** Style of an element that shows up to five icons side by side. */
export const iconRowStyle = (symbols: readonly string[]) => ({
  width: '86px',
  height: '14px',
  background: symbols.map((symbol, at) => `${imageOf(symbol)} ${at * 18}px 0/14px 14px no-repeat`).join(),
})

/** Style of the element that holds an icon's symbol: the same drawing on every device. Empty for an unknown symbol. */
export function conditionIconStyle(symbol: string): string {
  let style = images.get(symbol)
  // Unknown symbols are kept as an empty string, so a test for falsy values would look them up
  // again each time.
  if (style === undefined) {
    style = DRAWINGS[symbol]
      ? `width:14px;height:14px;overflow:hidden;background:${imageOf(symbol)} 0 0/14px 14px no-repeat;color:transparent;`
      : ''
    images.set(symbol, style)
  }
  return style
}
