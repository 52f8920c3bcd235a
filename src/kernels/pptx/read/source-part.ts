import type { PackageRelationship } from '@/ooxml'
import type { XmlElement } from '../xml/element'

/** One part with what it refers to. */
export interface SourcePart {
  readonly path: string
  /** What its elements were read from; undefined while the part is being written. */
  readonly source: string | undefined
  readonly root: XmlElement
  readonly relationships: ReadonlyMap<string, PackageRelationship>
}
