import { type AttributeValues, attributesMarkup } from '@/ooxml'
import { stableStringify } from '@/word/model'
import type { XmlElement } from '../xml/element'

/** How a part of a record is written as elements. */
export interface Property<Value> {
  /** The elements that say it. */
  readonly names: readonly string[]
  /** What of the record they say. */
  readonly of: (value: Value) => unknown
  /** The elements; empty when there is nothing to say. */
  readonly write: (value: Value) => string
}

/** The markup that a record was read from, and what was read. */
export interface PropertySource<Value> {
  readonly element: XmlElement
  /** The text that the element's offsets count in. */
  readonly source: string
  readonly value: Value
}

export interface PropertyRules<Value> {
  readonly properties: readonly Property<Value>[]
  /** The order that the schema asks for. Elements that it doesn't name go to the end. */
  readonly order: readonly string[]
  /** Elements that others write, such as the record of a tracked change. */
  readonly left?: readonly string[]
}

interface Piece {
  readonly name: string
  readonly xml: string
}

const nameIn = (xml: string) => /^<([^\s/>]+)/.exec(xml)?.[1] ?? ''

/** Elements that stand one after another, each with its name. */
function piecesOf(xml: string): Piece[] {
  if (xml === '') return []
  const pieces: Piece[] = []
  let depth = 0
  let start = 0
  for (const { 0: tag, index } of xml.matchAll(/<[^>]*>/g)) {
    if (depth === 0) start = index
    if (tag.startsWith('</')) depth--
    else if (!tag.endsWith('/>')) depth++
    if (depth === 0) pieces.push({ name: nameIn(xml.slice(start)), xml: xml.slice(start, index + tag.length) })
  }
  return pieces
}

/**
 * The children of a properties element. What the record still says as it was read keeps its markup, unknown attributes
 * and all; unknown elements stay; the rest is written anew. `more` are further elements.
 */
export function writeProperties<Value>(
  { properties, order, left = [] }: PropertyRules<Value>,
  value: Value,
  source: PropertySource<Value> | undefined,
  more = '',
): string {
  const pieces: Piece[] = []
  const known = new Set<string>(left)
  for (const property of properties) {
    for (const name of property.names) known.add(name)
    const isSame = source && stableStringify(property.of(value)) === stableStringify(property.of(source.value))
    if (isSame) pieces.push(...childPieces(source, (name) => property.names.includes(name)))
    else pieces.push(...piecesOf(property.write(value)))
  }
  if (source) pieces.push(...childPieces(source, (name) => !known.has(name)))
  pieces.push(...piecesOf(more))
  const rank = ({ name }: Piece) => {
    const index = order.indexOf(name)
    return index < 0 ? order.length : index
  }
  return pieces
    .map((piece, index) => ({ piece, index, rank: rank(piece) }))
    .sort((a, b) => a.rank - b.rank || a.index - b.index)
    .map(({ piece }) => piece.xml)
    .join('')
}

function childPieces<Value>({ element, source }: PropertySource<Value>, isWanted: (name: string) => boolean): Piece[] {
  return element.children
    .filter((child) => isWanted(child.name))
    .map((child) => ({ name: child.name, xml: source.slice(child.start, child.end) }))
}

type AttributeValue = AttributeValues[string]

/** An element without content; nothing when all of its attributes are undefined. */
export function tag(name: string, attributes: AttributeValues = {}): string {
  const written = attributesMarkup(attributes)
  return written === '' && Object.keys(attributes).length > 0 ? '' : `<${name}${written}/>`
}

export { attributesMarkup as writeAttributes }

/** `<w:b/>`, `<w:b w:val="0"/>`, or nothing. */
export const toggle = (name: string, value: unknown): string =>
  value === undefined || value === null ? '' : value ? `<${name}/>` : `<${name} w:val="0"/>`

export const valueTag = (name: string, value: AttributeValue): string => tag(name, { 'w:val': value })

/** Points as a whole number of smaller units. */
export const units = (points: number | undefined, perPoint = 20): number | undefined =>
  points === undefined || !Number.isFinite(points) ? undefined : Math.round(points * perPoint)

const PER_POINT: Readonly<Record<string, number>> = {
  '': 0.75,
  px: 0.75,
  pt: 1,
  in: 72,
  cm: 72 / 2.54,
  mm: 7.2 / 2.54,
  pc: 12,
}

/** A CSS length in points; a bare number means pixels. */
export function cssPoints(value: string | number | undefined): number | undefined {
  const match = /^\s*(-?[\d.]+)\s*([a-z]*)\s*$/i.exec(String(value ?? ''))
  const factor = match && PER_POINT[match[2]!.toLowerCase()]
  return factor ? Number(match[1]) * factor : undefined
}

/** `color` as six hexadecimal digits, whatever form it has in the record. */
export function hex(color: string | undefined): string | undefined {
  const digits = /^#?([0-9a-f]{6}|[0-9a-f]{3})$/i.exec(color ?? '')?.[1]
  if (!digits) return undefined
  return (digits.length === 3 ? digits.replace(/./g, '$&$&') : digits).toUpperCase()
}

/** The ground of text; "auto" takes away that of its style. */
export function ground(color: string | undefined): string {
  const fill = hex(color) ?? (color === 'auto' ? color : undefined)
  return fill ? tag('w:shd', { 'w:val': 'clear', 'w:color': 'auto', 'w:fill': fill }) : ''
}
