import type { SlideTarget } from './links'
import type { PartCache } from './source'

/** What a slide is drawn for. */
export interface SlideContext {
  readonly document: Document
  readonly parts: PartCache
  /** Pictures and fonts that still come. */
  readonly pending: Promise<unknown>[]
  readonly slideSize: { readonly width: number; readonly height: number }
  /** The part of the slide: relationships without a part of their own belong to it. */
  readonly slidePath: string
  /** As "slidenum" fields show it. */
  readonly slideNumber?: number
  /** The place among the slides that are shown. */
  readonly slideIndex?: number
  readonly slideTargets?: readonly SlideTarget[]
  /** For date fields. Without it they show what the file holds. */
  readonly fieldDate?: Date
  readonly fieldDateLocale?: string
  readonly fieldDateTimeZone?: string
  /** "poster" draws films and sounds as pictures, as thumbnails want them. "muted" ones follow those of another view. */
  readonly media: 'player' | 'muted' | 'poster'
  /** By which ideographs are read where a text names no East Asian language. */
  readonly ideographLanguage?: string
}
