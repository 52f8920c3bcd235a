/*
 * Works out the background that one part declares itself, as a record with both the resolved
 * colour and its theme references. Explicit properties win over a reference to the theme's fills,
 * and both routes end in fillRecord. Nothing is inherited here: an empty result leaves it to the
 * caller to look further up.
 */
import type { PptxBackground, PptxFill } from '@/presentation/model'
import { fillElementOf, type ReadFill, readFill } from '../drawing/fill'
import { readColor } from '../theme/color'
import { childOf, defined, findIn, numberOf, type XmlElement } from '../xml/element'
import { readThemeFill } from './look'
import type { Scope } from './scope'

/** A fill as records hold it. */
export function fillRecord({ type, color, gradient, image, ref, refs }: ReadFill): PptxFill {
  // References inside a gradient are keyed by their path after `gradient.`, so they share one flat
  // map with the plain colour's `color` key.
  const themeRefs = {
    ...(ref && { color: ref }),
    ...Object.fromEntries(Object.entries(refs ?? {}).map(([path, one]) => [`gradient.${path}`, one])),
  }
  return defined({
    type,
    color: type === 'solid' ? color : undefined,
    gradient,
    image,
    resolved: color,
    themeRefs: Object.keys(themeRefs).length > 0 ? themeRefs : undefined,
  })
}

/** The background that a slide, layout or master has of its own. */
export function readBackground(root: XmlElement, scope: Scope): PptxBackground {
  const background = findIn(root, 'p:cSld', 'p:bg')
  const properties = childOf(background, 'p:bgPr')
  const reference = childOf(background, 'p:bgRef')
  // A missing idx becomes 0, which picks no theme fill, so such a reference gives an empty result.
  const index = numberOf(reference?.attributes.idx) ?? 0
  const color = readColor(reference, scope.inheritance.palette)
  const fill = properties
    ? readFill(fillElementOf(properties), scope)
    : reference && (index > 0 ? readThemeFill(index, color, scope) : undefined)
  if (!fill) return {}
  const record = fillRecord(fill)
  return { ...(record.resolved && { background: record.resolved }), backgroundFill: record }
}
