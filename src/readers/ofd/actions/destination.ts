/*
 * Turns the XML record of a destination into a checked `OfdDestination`. The type must be a known
 * one and the page ID must not be empty; whatever numbers are given must be finite. Anything else
 * throws `DamagedAction`, so a caller never gets NaN for a place.
 */
import { OfdFailure } from '../package/failure'
import type { XmlElementRecord } from '../package/markup'

/** A place in the document and how it fills the view. Lengths are millimetres. */
export interface OfdDestination {
  readonly type: 'XYZ' | 'Fit' | 'FitH' | 'FitV' | 'FitR'
  readonly pageId: string
  readonly left: number
  readonly top: number
  readonly right?: number
  readonly bottom?: number
  /** A factor; 0 keeps the zoom. */
  readonly zoom?: number
}

const types = new Set(['XYZ', 'Fit', 'FitH', 'FitV', 'FitR'])

export function parseOfdDestination({ attributes }: XmlElementRecord): OfdDestination {
  const { Type: type = '', PageID: pageId } = attributes
  if (!types.has(type) || !pageId) throw new OfdFailure('DamagedAction', 'Invalid OFD destination.')
  // Absent and damaged differ: a missing attribute gives undefined, while text such as "abc"
  // throws.
  const number = (name: string): number | undefined => {
    const text = attributes[name]
    if (text === undefined) return undefined
    const value = Number(text)
    if (!Number.isFinite(value)) throw new OfdFailure('DamagedAction', `Invalid destination ${name}.`)
    return value
  }
  const [right, bottom, zoom] = [number('Right'), number('Bottom'), number('Zoom')]
  // Zero and undefined are falsy and skip the range check, so 0 passes while 0.05 and 65 throw.
  if (zoom && (zoom < 0.1 || zoom > 64))
    throw new OfdFailure('DamagedAction', 'Destination zoom must be zero or in [0.1,64].')
  return {
    type: type as OfdDestination['type'],
    pageId,
    left: number('Left') ?? 0,
    top: number('Top') ?? 0,
    ...(right !== undefined && { right }),
    ...(bottom !== undefined && { bottom }),
    ...(zoom !== undefined && { zoom }),
  }
}
