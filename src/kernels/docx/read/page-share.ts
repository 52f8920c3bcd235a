import { childOf, descendants, pointsOf, shareOf, type XmlElement } from '../xml/element'
import type { SourcePart } from './context'

const PIXELS_PER_POINT = 96 / 72

type Areas = Readonly<Record<string, number | undefined>>

/** What widths and heights can be stated in shares of, in points, for the pages that a piece of the main text lies on. */
function areasOf(section: string): { readonly width: Areas; readonly height: Areas } | undefined {
  const attribute = (tag: string, name: string): number => {
    const [element = ''] = new RegExp(`<(?:\\w+:)?${tag}\\b[^>]*>`).exec(section) ?? []
    return pointsOf(new RegExp(`\\b${name}\\s*=\\s*["']([^"']*)`).exec(element)?.[1]) ?? 0
  }
  const [width, height] = [attribute('pgSz', 'w'), attribute('pgSz', 'h')]
  if (!width || !height) return undefined
  const margin = (side: string) => Math.abs(attribute('pgMar', side))
  const [left, right, top, bottom] = [margin('left'), margin('right'), margin('top'), margin('bottom')]
  return {
    width: {
      page: width,
      margin: width - left - right,
      leftMargin: left,
      rightMargin: right,
      insideMargin: left,
      outsideMargin: right,
    },
    height: {
      page: height,
      margin: height - top - bottom,
      topMargin: top,
      bottomMargin: bottom,
      insideMargin: top,
      outsideMargin: bottom,
    },
  }
}

/**
 * The size of a drawing that is to follow its page: the stored one holds for the page that it was last laid out on. A
 * section's properties stand behind its text, or in `ownSection` when the very paragraph ends it.
 */
export function sizeByPage(
  { source, rest }: SourcePart,
  frame: XmlElement,
  ownSection: XmlElement | undefined,
): { readonly widthPx?: number; readonly heightPx?: number } {
  const sizeOf = (name: string, value: string) => {
    const element = childOf(frame, name)
    const share = shareOf(childOf(element, value)?.text) ?? 0
    return share > 0 ? { share, of: element!.attributes.relativeFrom ?? 'page' } : undefined
  }
  const wide = sizeOf('wp14:sizeRelH', 'wp14:pctWidth')
  // A box that is as high as its text has no other height.
  const high = descendants(frame, 'a:spAutoFit').length > 0 ? undefined : sizeOf('wp14:sizeRelV', 'wp14:pctHeight')
  if (!wide && !high) return {}
  const firstSection = (text: string) => {
    const start = text.search(/<(?:\w+:)?sectPr\b/)
    return start < 0 ? undefined : text.slice(start)
  }
  const section = ownSection
    ? source.slice(ownSection.start)
    : (firstSection(source.slice(frame.end)) ?? (rest && firstSection(rest())))
  const areas = section === undefined ? undefined : areasOf(section.slice(0, 4000))
  const lengthOf = (share: typeof wide, lengths: Areas | undefined) => {
    const whole = share && lengths?.[share.of]
    return whole ? Math.round(whole * share.share * PIXELS_PER_POINT * 1000) / 1000 : undefined
  }
  const [widthPx, heightPx] = [lengthOf(wide, areas?.width), lengthOf(high, areas?.height)]
  return { ...(widthPx && { widthPx }), ...(heightPx && { heightPx }) }
}
