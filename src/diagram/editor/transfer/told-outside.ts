import { cssStyleAttribute, portableLink } from '@/graphics/payloads'
import { turnedPicture } from '@/graphics/pictures'
import { inReadingOrder } from '@/graphics/shapes'
import { escapeHtml } from '@/ooxml'
import { sharedFontFamily } from '@/text/fonts'
import { seenBoundsOf, type VsdxElement } from '../../model'
import { drawnSource } from '../../render'

/** Lines that nobody named say nothing outside of drawings. */
const isTelling = (element: VsdxElement): boolean => element.kind !== 'connector' || Boolean(element.text)

/** Side by side like the cells of a table, which are read as one row. */
const adjoins = (left: VsdxElement, right: VsdxElement): boolean =>
  [left.x + left.width - right.x, left.y - right.y, left.height - right.height].every((way) => Math.abs(way) < 1)

/** From the left: shapes are seldom made in the order in which they are read. */
function asRead(elements: readonly VsdxElement[]): readonly VsdxElement[] {
  const rows: VsdxElement[][] = []
  for (const one of elements.toSorted((left, right) => left.x - right.x)) {
    const row = rows.find((cells) => adjoins(cells.at(-1)!, one))
    if (row) row.push(one)
    else rows.push([one])
  }
  return inReadingOrder(rows.map((cells) => ({ ...seenBoundsOf(cells)!, cells }))).flatMap(({ cells }) => cells)
}

/** What an element says, with the fields of its outline and the members of a group. */
function wordsOf(element: VsdxElement): readonly string[] {
  if (element.kind === 'image') return []
  const fields = (element.kind === 'shape' && element.geometry?.textSlots) || []
  const own = [element, ...fields].flatMap(({ text }) => text?.trim() || [])
  return [...own, ...asRead(element.children ?? []).flatMap(wordsOf)]
}

const labelOf = (element: VsdxElement): string =>
  wordsOf(element).join('\n') || element.name || element.altText || element.kind

/** Light letters were there to be read on their shape. */
function isLight(color = ''): boolean {
  const [red = 0, green = 0, blue = 0] = (/^#[\da-f]{6}$/i.exec(color)?.[0].match(/[\da-f]{2}/gi) ?? []).map(
    (digits) => (Number.parseInt(digits, 16) / 255) ** 2.2,
  )
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.6
}

function elementHtml(element: VsdxElement): string {
  const label = escapeHtml(labelOf(element))
  if (element.kind === 'image' && element.src) {
    const { src, width, height } = turnedPicture({ ...element, src: drawnSource(element.src) }, element.rotation)
    const size = cssStyleAttribute([
      ['width', `${Math.max(1, width)}px`],
      ['height', `${Math.max(1, height)}px`],
    ])
    return `<img src="${escapeHtml(src)}" alt="${label}"${size}>`
  }
  const { color, fontFamily, fontSizePt, bold } = (element.kind === 'shape' && element.textFormat) || {}
  const style = cssStyleAttribute([
    ['color', isLight(color) ? undefined : color],
    ['font-family', fontFamily && sharedFontFamily(fontFamily)],
    ['font-size', fontSizePt && `${fontSizePt}pt`],
    ['font-weight', bold ? 700 : undefined],
  ])
  const lines = label.replaceAll('\n', '<br>')
  const link = portableLink(element.hyperlink?.address)
  return `<p${style}>${link ? `<a href="${escapeHtml(link)}">${lines}</a>` : lines}</p>`
}

/** What shapes say in a mail or on another page, where they don't stand behind their words. */
export function toldOutside(elements: readonly VsdxElement[]): { readonly plainText: string; readonly html: string } {
  const told = asRead(elements.filter(isTelling))
  return { plainText: told.map(labelOf).join('\n'), html: told.map(elementHtml).join('') }
}
