import { xmlChild, type XmlElement } from '@/ooxml'
import { attributeOf, find, findAll, ownAttributeOf, present } from '../model/diagram-xml'
import { type DiagramLayoutKind, inferDrawingmlDiagramLayoutKind } from './layout-kind'

/** What a layout is called and of what kind it is. Its name decides how it is placed. */
export interface DrawingmlLayoutDefinition {
  readonly uniqueId?: string
  readonly applicationOwned?: true
  readonly title?: string
  readonly description?: string
  readonly category?: string
  readonly hint?: DiagramLayoutKind | 'unknown'
  /** The text of the document's own definition, by which its diagrams are placed. */
  readonly source?: string
}

/** Reads a `layoutDef`. Nothing in it can make this fail. */
export function parseDrawingmlDiagramLayout(element: XmlElement): DrawingmlLayoutDefinition {
  const root = find(element, 'dgm:layoutDef') ?? element
  const words = (attribute: string, child: string) =>
    attributeOf(root, attribute) ||
    attributeOf(xmlChild(root, child), 'val') ||
    xmlChild(root, child)?.text.trim() ||
    undefined
  const uniqueId = attributeOf(root, 'uniqueId') || undefined
  const [title, description] = [words('title', 'dgm:title'), words('desc', 'dgm:desc')]
  const category = attributeOf(find(root, 'dgm:cat'), 'type')
  const algorithms = findAll(root, 'dgm:alg').map((one) => attributeOf(one, 'type'))
  return present({
    uniqueId,
    applicationOwned: /^(?:1|true)$/.test(ownAttributeOf(root, 'editable') ?? '') || undefined,
    title,
    description,
    category,
    hint: inferDrawingmlDiagramLayoutKind([uniqueId, title, description, category, ...algorithms]),
  })
}
