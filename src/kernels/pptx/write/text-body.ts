/*
 * Writes the frame of a text onto its `a:bodyPr` by comparing three readings: what is wanted, what
 * holds now with inheritance, and what would hold by inheritance alone. A field that is right
 * already isn't touched, one that inheritance would give loses its own markup, and the rest is
 * written out. Simple fields run through a table, while insets, fitting and warp have steps of
 * their own.
 */
import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxTextBody } from '@/presentation/model'
import { readTextBody } from '../text/body'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import type { XmlElement } from '../xml/element'
import { emu } from './markup'

const flag = (value: unknown) => (value ? '1' : '0')

/** Fields of a text frame that are one attribute each: what it says when the field is absent stands last. */
const ATTRIBUTES: readonly [keyof PptxTextBody, string, (value: never) => string, string][] = [
  ['verticalAlign', 'anchor', (value: string) => (value === 'mid' ? 'ctr' : value), 't'],
  ['anchorCenter', 'anchorCtr', flag, '0'],
  ['textDirection', 'vert', (value: string) => value, 'horz'],
  ['wrap', 'wrap', (value: string) => value, 'square'],
  ['horizontalOverflow', 'horzOverflow', (value: string) => value, 'overflow'],
  ['verticalOverflow', 'vertOverflow', (value: string) => value, 'overflow'],
  ['textRotation', 'rot', (value: number) => String(Math.round(value * 60_000)), '0'],
  ['columns', 'numCol', (value: number) => String(value), '1'],
  ['columnGap', 'spcCol', (value: number) => emu(value), '0'],
  ['rtlColumns', 'rtlCol', flag, '0'],
  ['upright', 'upright', flag, '0'],
  ['spaceFirstLastParagraph', 'spcFirstLastPara', flag, '0'],
  ['fromWordArt', 'fromWordArt', flag, '0'],
  ['forceAntiAlias', 'forceAA', flag, '0'],
]

/**
 * Order and names of the sides as in `padding`, with the attribute for each.
 */
const INSETS = [
  ['left', 'lIns'],
  ['top', 'tIns'],
  ['right', 'rIns'],
  ['bottom', 'bIns'],
] as const

/** Makes an `a:bodyPr` say what the frame of a text says; `inherited` are those of layout and master. */
export function writeTextFrame(
  node: EditableElement,
  wanted: Omit<PptxTextBody, 'paragraphs'>,
  inherited: readonly XmlElement[],
): void {
  const now = readTextBody([node, ...inherited])
  const below = readTextBody(inherited)
  for (const [field, attribute, write, off] of ATTRIBUTES) {
    // If layout or master say two columns and the record says nothing, the attribute can't just be
    // left out, as the two would come back. The last entry of the row, here `1`, is written to
    // override them.
    const value = wanted[field as keyof typeof wanted]
    if (isEqual(now[field as keyof typeof now], value)) continue
    if (isEqual(below[field as keyof typeof below], value)) node.set(attribute, undefined)
    else node.set(attribute, value === undefined ? off : write(value as never))
  }
  for (const [side, attribute] of INSETS) {
    const value = wanted.padding?.[side]
    // A side that the record doesn't name stays. The small tolerance keeps lengths that differ by
    // rounding from being written as changes.
    if (value === undefined || Math.abs(value - now.padding![side]!) < 0.0006) continue
    node.set(attribute, Math.abs(value - below.padding![side]!) < 0.0006 ? undefined : emu(value))
  }
  if (!isEqual(now.autoFit, wanted.autoFit)) {
    // The three elements exclude each other, so all go before one is put in; if inheritance gives
    // the wanted fitting, none is.
    node.remove('a:noAutofit', 'a:normAutofit', 'a:spAutoFit')
    if (!isEqual(below.autoFit, wanted.autoFit)) {
      const { type = 'none', fontScale, lineSpacingReduction } = wanted.autoFit ?? {}
      // Files count thousandths of a percent: 90 becomes 90000. A value of 100 is left out, and so
      // is a reduction of 0 by the `||` below.
      const percent = (value: number | undefined) =>
        value === undefined || value === 100 ? undefined : Math.round(value * 1000)
      node.insert(
        type === 'normal'
          ? fragment(
              tag('a:normAutofit', {
                fontScale: percent(fontScale),
                lnSpcReduction: percent(lineSpacingReduction) || undefined,
              }),
            )
          : newElement(type === 'shape' ? 'a:spAutoFit' : 'a:noAutofit'),
      )
    }
  }
  if (!isEqual(now.textWarp, wanted.textWarp)) {
    node.remove('a:prstTxWarp')
    const { type = 'textNoShape', adjustments = [] } = wanted.textWarp ?? {}
    const list = adjustments.map(({ name, value }) => tag('a:gd', { name, fmla: `val ${Math.round(value)}` }))
    // With no warp wanted but one inherited, `textNoShape` is written to cancel it. With neither,
    // the node stays without.
    if (wanted.textWarp ?? below.textWarp) {
      node.insert(fragment(`<a:prstTxWarp prst="${type}"><a:avLst>${list.join('')}</a:avLst></a:prstTxWarp>`))
    }
  }
}
