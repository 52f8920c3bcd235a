import type { PptxElement, PptxElementBase } from '@/presentation/model'
import type { ReadFill } from '../drawing/fill'
import type { XmlElement } from '../xml/element'
import type { Scope } from './scope'

/** What readers of one kind of element get: the common members and where they stand. */
export interface ElementContext {
  readonly scope: Scope
  readonly base: PptxElementBase
  /** Of layout and master, nearest first. */
  readonly inherited: readonly XmlElement[]
  readonly groupFill?: ReadFill
  /** The id that a shape of this slide has. */
  readonly idOf: (shapeId: string) => string
  /** The shapes of another tree, such as that of a diagram's drawing. */
  readonly readTree: (tree: XmlElement | undefined, scope: Scope, prefix: string) => PptxElement[]
  /** Pictures that stand for content which only newer programs show. */
  readonly fallback?: XmlElement
}
