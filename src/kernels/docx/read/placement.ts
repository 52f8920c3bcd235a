/*
 * Reads how a drawing's frame sits in the text: its wrapping, distances, positions and flags.
 * `readPlacement` settles inline frames at once and gathers everything else from the attributes
 * and children of the anchor, using `readPosition` for each of the two axes.
 */
import type { ObjectPlacement, ObjectPosition } from '@/word/model'
import { childOf, contentOf, isOn, numberOf, pixelsOfEmu, type XmlElement } from '../xml/element'
import { defined } from './formats'

/**
 * Keeps an absent attribute undefined, so that it isn't mistaken for one that is switched off.
 */
const on = (value: string | undefined) => (value === undefined ? undefined : isOn(value))

function readPosition(element: XmlElement | undefined): ObjectPosition | undefined {
  if (!element) return undefined
  return defined<ObjectPosition>({
    relativeTo: element.attributes.relativeFrom,
    offsetPx: pixelsOfEmu(childOf(element, 'wp:posOffset')?.text),
    align: childOf(element, 'wp:align')?.text,
  })
}

/** How a `wp:anchor` lies in the text; a `wp:inline` stands in its line. */
export function readPlacement(frame: XmlElement): ObjectPlacement {
  if (frame.name === 'wp:inline') return { wrap: 'inline' }
  const { attributes } = frame
  const isBehind = on(attributes.behindDoc) ?? false
  const wrap = frame.children.find((child) => /^wp:wrap(None|Square|Tight|Through|TopAndBottom)$/.test(child.name))
  // Cuts off the seven characters of `wp:wrap`, so `wp:wrapTopAndBottom` leaves 'TopAndBottom'.
  const kind = wrap?.name.slice(7)
  const polygon = childOf(wrap, 'wp:wrapPolygon')
  const points = polygon?.children.map((point) => ({
    x: numberOf(point.attributes.x) ?? 0,
    y: numberOf(point.attributes.y) ?? 0,
  }))
  const position = (name: string) => readPosition(contentOf(frame).find((child) => child.name === name))
  // A distance on the wrap element outranks the same one on the anchor; with neither it is 0.
  const distance = (side: string) => pixelsOfEmu(wrap?.attributes[side] ?? attributes[side]) ?? 0
  // Without one of the four wrapping kinds, which includes `wp:wrapNone`, the `behindDoc` flag
  // chooses between behind and in front. The flag is also kept in `__docxBehindDocument`, because
  // a wrap such as 'square' wouldn't show it.
  return defined<ObjectPlacement>({
    wrap:
      kind === 'Square'
        ? 'square'
        : kind === 'Tight'
          ? 'tight'
          : kind === 'Through'
            ? 'through'
            : kind === 'TopAndBottom'
              ? 'topBottom'
              : isBehind
                ? 'behindText'
                : 'inFrontText',
    wrapText: wrap?.attributes.wrapText,
    distanceFromTextPx: {
      top: distance('distT'),
      right: distance('distR'),
      bottom: distance('distB'),
      left: distance('distL'),
    },
    horizontalPosition: position('wp:positionH'),
    verticalPosition: position('wp:positionV'),
    wrapPolygon: points,
    lockAnchor: on(attributes.locked),
    allowOverlap: on(attributes.allowOverlap),
    layoutInCell: on(attributes.layoutInCell),
    __docxBehindDocument: isBehind || undefined,
    __docxStackHeight: numberOf(attributes.relativeHeight),
  })
}
