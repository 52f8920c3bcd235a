/*
 * Reads the frame of a text, such as its insets, anchoring, columns, fitting and warp, from a
 * chain of body properties. An attribute is looked up on its own, so one source may give the left
 * inset and a farther one the right. Fitting and warp are child elements and are taken whole from
 * the nearest source that has one. Values that are usual mostly come out as undefined, while
 * padding and vertical alignment are filled in.
 */
import type { PptxAutoFit, PptxPadding, PptxTextBody } from '@/presentation/model'
import { readAdjustments } from '../drawing/geometry'
import { childOf, defined, flagOf, numberOf, pixelsOf, shareOf, type XmlElement } from '../xml/element'

const AUTO_FITS: ReadonlySet<string> = new Set(['a:noAutofit', 'a:normAutofit', 'a:spAutoFit'])

/**
 * The nearest source with one of the three elements decides. A nearer a:noAutofit ends the search,
 * so that fitting from a farther source doesn't come through.
 */
function readAutoFit(sources: readonly XmlElement[]): PptxAutoFit | undefined {
  for (const source of sources) {
    const element = source.children.find(({ name }) => AUTO_FITS.has(name))
    if (!element) continue
    if (element.name === 'a:noAutofit') return undefined
    if (element.name === 'a:spAutoFit') return { type: 'shape' }
    const { fontScale, lnSpcReduction } = element.attributes
    const percent = (text: string | undefined) => {
      // A share of 0.925 becomes 92.5; rounding to three decimals removes the noise of floating
      // point.
      const share = shareOf(text)
      return share === undefined ? undefined : Math.round(share * 100_000) / 1000
    }
    return defined({
      type: 'normal' as const,
      fontScale: percent(fontScale),
      lineSpacingReduction: percent(lnSpcReduction) || undefined,
    })
  }
  return undefined
}

/**
 * In pixels, at 9525 EMU each: 91440 EMU are 9.6 and 45720 are 4.8. The insets of readTextBody
 * fall back to the same numbers.
 */
export const DEFAULT_PADDING: Required<PptxPadding> = { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 }

/** The frame of a text by several `a:bodyPr`, the nearest first. */
export function readTextBody(
  sources: readonly XmlElement[],
): Omit<PptxTextBody, 'paragraphs' | 'defaultRunStyle' | 'isTextBox'> {
  const attribute = (name: string) => {
    for (const { attributes } of sources) if (attributes[name] !== undefined) return attributes[name]
    return undefined
  }
  // The lookup comes first and dropping false second, so a nearer "0" still hides a farther "1".
  const flag = (name: string) => flagOf(attribute(name)) || undefined
  const inset = (name: string, usual: number) => pixelsOf(attribute(name)) ?? usual
  const anchor = attribute('anchor')
  const vert = attribute('vert')
  // A nearer warp of type textNoShape is found here as well, and so switches off a farther one.
  const warp = sources.map((one) => childOf(one, 'a:prstTxWarp')).find((one) => one !== undefined)
  const warpType = warp?.attributes.prst
  const columns = numberOf(attribute('numCol'))
  const overflow = (name: string) => {
    const value = attribute(name)
    return value === 'overflow' ? undefined : value
  }
  // Rotation is in 60000ths of a degree: 5400000 gives 90, and 0 is left out. A column gap counts
  // only with two or more columns.
  return defined({
    padding: {
      left: inset('lIns', 9.6),
      top: inset('tIns', 4.8),
      right: inset('rIns', 9.6),
      bottom: inset('bIns', 4.8),
    },
    verticalAlign: anchor === 'ctr' || anchor === 'b' ? (anchor as 'ctr' | 'b') : ('t' as const),
    anchorCenter: flag('anchorCtr'),
    textDirection: vert === 'horz' ? undefined : vert,
    wrap: attribute('wrap') === 'none' ? ('none' as const) : undefined,
    horizontalOverflow: overflow('horzOverflow'),
    verticalOverflow: overflow('vertOverflow'),
    autoFit: readAutoFit(sources),
    textRotation: (numberOf(attribute('rot')) ?? 0) / 60_000 || undefined,
    columns: columns && columns > 1 ? columns : undefined,
    columnGap: columns && columns > 1 ? pixelsOf(attribute('spcCol')) || undefined : undefined,
    rtlColumns: flag('rtlCol'),
    upright: flag('upright'),
    fromWordArt: flag('fromWordArt'),
    forceAntiAlias: flag('forceAA'),
    spaceFirstLastParagraph: flag('spcFirstLastPara'),
    textWarp:
      warpType && warpType !== 'textNoShape'
        ? defined({ type: warpType, adjustments: readAdjustments(warp) })
        : undefined,
  })
}
