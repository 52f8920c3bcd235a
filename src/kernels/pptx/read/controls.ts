import type { PptxControlElement, PptxElement } from '@/presentation/model'
import { childOf, defined, findIn, type XmlElement } from '../xml/element'
import { ElementReader } from './elements'
import type { Scope } from './scope'

/**
 * The controls of a slide (buttons, fields), by the pictures that the file has of them. They stand beside the tree of
 * shapes and belong to programs that run them, so that here they only show through.
 */
export function readControls(root: XmlElement, scope: Scope, slideId: string): PptxElement[] {
  const holders = findIn(root, 'p:cSld', 'p:controls')?.children ?? []
  return holders.flatMap((holder) => {
    const branches = holder.name === 'mc:AlternateContent' ? holder.children : [{ ...holder, children: [holder] }]
    const controls = branches.flatMap(({ children }) => children.filter(({ name }) => name === 'p:control'))
    const control = controls.find((one) => childOf(one, 'p:pic'))
    if (!control) return []
    const [found] = new ElementReader(scope, `${slideId}.control`).readAll(control).found
    const { part } = scope
    const { 'r:id': relId, name, spid } = control.attributes
    const relationship = part.relationships.get(relId ?? '')
    if (found?.element.type !== 'image') return []
    const { id, x, y, width, height, relId: iconRelId, mediaPath, sourcePath } = found.element
    const element: PptxControlElement = defined({
      id,
      type: 'control' as const,
      x,
      y,
      width,
      height,
      sourcePath,
      name: name ?? found.element.name,
      controlName: name,
      relId,
      relType: relationship?.type,
      controlPath: relationship?.partPath,
      shapeId: spid,
      iconRelId,
      iconPath: mediaPath,
      sourceTransform: { inheritedProjection: true },
    })
    return [element]
  })
}
