/*
 * Builds one line out of several layers of line properties, such as a shape's own and those it
 * inherits. Each property is looked up on its own, so the width may come from one layer and the
 * dash from another. The paint is settled first, since without it there is no line.
 */
import type { PptxLine, PptxLineEnd } from '@/presentation/model'
import type { Color } from '../theme/color'
import { childOf, defined, pixelsOf, shareOf, type XmlElement } from '../xml/element'
import type { Scope } from '../read/scope'
import { fillElementOf, readFill } from './fill'

export interface ReadLine {
  readonly line: PptxLine
  readonly ref?: string
  readonly refs?: Readonly<Record<string, string>>
}

function readEnd(element: XmlElement | undefined): PptxLineEnd | undefined {
  const { type, w, len } = element?.attributes ?? {}
  // An end that is explicitly `none` is treated like a missing one, after the nearest layer has
  // been chosen.
  if (!type || type === 'none') return undefined
  return defined({
    type: type as PptxLineEnd['type'],
    width: w as PptxLineEnd['width'],
    length: len as PptxLineEnd['length'],
  })
}

/** The line that several `a:ln` elements make together, the nearest first; nothing where none is drawn. */
export function readLine(
  sources: readonly (XmlElement | undefined)[],
  scope: Scope,
  placeholder?: Color,
): ReadLine | undefined {
  const lines = sources.filter((one) => one !== undefined)
  // An `a:noFill` in a nearer layer is found first and hides the paint of those behind it.
  const fill = lines.map(fillElementOf).find((one) => one !== undefined)
  const paint = fill && readFill(fill, scope, placeholder)
  if (!paint || paint.type === 'none') return undefined
  const attribute = (name: string) => lines.map((one) => one.attributes[name]).find((one) => one !== undefined)
  const child = (...names: string[]) => {
    // Layers are the outer loop: a nearer `a:miter` wins over a farther `a:round`, whatever the
    // order of names.
    for (const line of lines) for (const name of names) if (childOf(line, name)) return childOf(line, name)
    return undefined
  }
  const join = child('a:round', 'a:bevel', 'a:miter')
  const dash = child('a:prstDash', 'a:custDash')
  // A gradient also supplies its first stop as the plain colour. The join is the element's name
  // without its prefix, `a:round` becoming `round`. Custom dashes are reduced to `dash`, and
  // `solid` is left out as it means no dashes.
  const line: PptxLine = defined({
    color: paint.type === 'gradient' ? paint.gradient!.stops[0]!.color : paint.color,
    width: pixelsOf(attribute('w')) ?? 1,
    gradient: paint.gradient,
    cap: attribute('cap') as PptxLine['cap'],
    compound: attribute('cmpd') as PptxLine['compound'],
    alignment: attribute('algn'),
    join: join?.name.slice(2) as PptxLine['join'],
    miterLimit: shareOf(join?.attributes.lim),
    dash: dash?.name === 'a:custDash' ? 'dash' : dash?.attributes.val === 'solid' ? undefined : dash?.attributes.val,
    headEnd: readEnd(child('a:headEnd')),
    tailEnd: readEnd(child('a:tailEnd')),
  })
  return { line, ...(paint.ref && { ref: paint.ref }), ...(paint.refs && { refs: paint.refs }) }
}
