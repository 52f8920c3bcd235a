import type { OpenXmlPackage, PackageRelationship } from '@/ooxml'
import type { ColorMap, Theme } from '../theme/theme'
import { mappedTheme, USUAL_COLOR_MAP } from '../theme/theme'
import type { Palette } from '../theme/color'
import { parseElement, type XmlElement } from '../xml/element'
import type { SourcePart } from './source-part'

export function openPart(file: OpenXmlPackage, path: string): SourcePart | undefined {
  const source = file.load(path)
  if (source === undefined) return undefined
  return { path, source, root: parseElement(source), relationships: relationshipsOf(file, path) }
}

/** An element's own markup. */
export type Markup = (element: XmlElement) => string

export const relationshipsOf = (file: OpenXmlPackage, path: string): ReadonlyMap<string, PackageRelationship> =>
  new Map(file.loadRelationships(path).map((one) => [one.id, one]))

export function relatedByKind(part: SourcePart, kind: string): PackageRelationship | undefined {
  for (const one of part.relationships.values()) if (one.kind === kind) return one
  return undefined
}

/** Names of colours by a theme and the map that stands over it, in the place of that of its master. */
export function createPalette(theme: Theme, map: ColorMap = USUAL_COLOR_MAP, ofMaster: ColorMap = map): Palette {
  const slots = { ...USUAL_COLOR_MAP, ...map }
  const usual = { ...USUAL_COLOR_MAP, ...ofMaster }
  return {
    theme: mappedTheme(theme.record, slots),
    isUsual: Object.entries(usual).every(([name, slot]) => (slots[name] ?? name) === slot),
    slotOf: (name) => (Object.hasOwn(slots, name) ? slots[name]! : name),
  }
}

/** A layout or master, with its placeholders at hand. */
export interface Template {
  readonly part: SourcePart
  readonly placeholders: readonly TemplatePlaceholder[]
}

export interface TemplatePlaceholder {
  readonly type: string
  readonly idx: string | undefined
  readonly shape: XmlElement
}

/** What the shapes of a slide inherit. Slides of one layout share it, and with it all that was worked out once. */
export interface Inheritance {
  readonly theme: Theme
  readonly palette: Palette
  /** From the one nearest to the slide: layout, master. */
  readonly templates: readonly Template[]
  /** The master's text styles, or those of a notes master. */
  readonly textStyles: XmlElement | undefined
  /** The text style of the presentation, below all others. */
  readonly defaultTextStyle: XmlElement | undefined
  /** Kept by whoever works them out. */
  readonly cache: Map<unknown, unknown>
}

/** Gives a value that depends on the inheritance alone. */
export function cached<T>(inheritance: Inheritance, key: unknown, make: () => T): T {
  const known = inheritance.cache.get(key)
  if (known !== undefined) return known as T
  const value = make()
  inheritance.cache.set(key, value)
  return value
}

/** Where an element is read: its part and what it inherits. */
export interface Scope {
  readonly part: SourcePart
  readonly inheritance: Inheritance
  readonly deck: DeckSource
  readonly markup: Markup
}

/** What all parts of a presentation share. */
export interface DeckSource {
  readonly file: OpenXmlPackage
  readonly tableStyles: ReadonlyMap<string, XmlElement>
  /** Names of attributes to keep on paragraphs. */
  readonly anchorAttributes: ReadonlySet<string>
}
