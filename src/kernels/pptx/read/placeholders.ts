import { childNamed, findIn, type XmlElement } from '../xml/element'
import type { Inheritance, Template, TemplatePlaceholder } from './scope'

export interface PlaceholderKey {
  readonly type: string
  readonly idx: string | undefined
}

/** The placeholder that a shape is. */
export function placeholderOf(shape: XmlElement): (PlaceholderKey & { readonly element: XmlElement }) | undefined {
  const properties = shape.children.find(({ name }) => name.startsWith('p:nv'))
  const element = findIn(childNamed(properties, 'nvPr'), 'p:ph')
  return element && { type: element.attributes.type ?? 'obj', idx: element.attributes.idx, element }
}

const OWN_ROLES: ReadonlySet<string> = new Set(['dt', 'ftr', 'sldNum', 'hdr', 'sldImg'])

/** The kind of placeholder of a master that stands behind one of a layout. */
export const placeholderRole = (type: string): string =>
  type === 'title' || type === 'ctrTitle' ? 'title' : OWN_ROLES.has(type) ? type : 'body'

export function createTemplate(part: Template['part']): Template {
  const placeholders: TemplatePlaceholder[] = []
  const visit = (parent: XmlElement | undefined) => {
    for (const shape of parent?.children ?? []) {
      if (shape.name === 'p:grpSp') visit(shape)
      const found = shape.name.startsWith('p:') ? placeholderOf(shape) : undefined
      if (found) placeholders.push({ type: found.type, idx: found.idx, shape })
    }
  }
  visit(findIn(part.root, 'p:cSld', 'p:spTree'))
  return { part, placeholders }
}

/** The same `idx`, else the same type. */
export function matchingPlaceholder<T extends PlaceholderKey>(
  { type, idx }: PlaceholderKey,
  candidates: readonly T[],
): T | undefined {
  const byIdx = idx === undefined ? undefined : candidates.find((one) => one.idx === idx)
  return (
    byIdx ??
    candidates.find((one) => one.type === type) ??
    candidates.find((one) => placeholderRole(one.type) === placeholderRole(type) && placeholderRole(type) !== 'body')
  )
}

/** The shapes from which a placeholder takes what it lacks, nearest first. */
export function inheritedShapes({ templates }: Inheritance, key: PlaceholderKey | undefined): readonly XmlElement[] {
  if (!key) return []
  const shapes: XmlElement[] = []
  let at = key
  for (const [index, { placeholders }] of templates.entries()) {
    const isMaster = index === templates.length - 1
    const found = isMaster
      ? (placeholders.find(({ type }) => type === at.type) ??
        placeholders.find(({ type }) => placeholderRole(type) === placeholderRole(at.type)))
      : matchingPlaceholder(at, placeholders)
    if (!found) continue
    shapes.push(found.shape)
    // A layout knows what the placeholder is, where the slide only numbers it.
    at = found.type === 'obj' ? at : found
  }
  return shapes
}
