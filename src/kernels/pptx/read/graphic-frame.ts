/*
 * Finds what a graphic frame holds and turns it into a table, chart, diagram or object element.
 * `readGraphicFrame` tries the children of the graphic data in order, and `readContent` chooses by
 * element name, going into alternate content when needed. Whatever stays unread becomes a plain
 * object with the frame's base members.
 */
import type { PptxElement } from '@/presentation/model'
import {
  childNamed,
  childOf,
  chosenBranch,
  defined,
  descendant,
  findIn,
  isOn,
  pixelsOf,
  type XmlElement,
} from '../xml/element'
import { readChartElement } from './chart'
import { readDiagramElement } from './diagram'
import type { ElementContext } from './element-context'
import { readTable } from './table'

/** Tables, charts, diagrams and embedded objects. */
export function readGraphicFrame(node: XmlElement, context: ElementContext): PptxElement | undefined {
  const data = findIn(node, 'a:graphic', 'a:graphicData')
  for (const child of data?.children ?? []) {
    const found = readContent(child, context)
    // A child that gives nothing doesn't end the search; the next one is tried.
    if (found) return found
  }
  // Kept in the file, and at its place.
  return { ...context.base, type: 'object', ...defined({ objectType: data?.attributes.uri }) }
}

function readContent(content: XmlElement, context: ElementContext): PptxElement | undefined {
  switch (content.name) {
    case 'a:tbl':
      return { ...context.base, type: 'table', ...readTable(content, context.scope) }
    case 'c:chart':
    case 'cx:chart':
      return readChartElement(content, context)
    case 'dgm:relIds':
      return readDiagramElement(content, context)
    case 'p:oleObj':
      return readObject(content, context)
    case 'mc:AlternateContent': {
      // The chosen branch may hold another choice, so this calls itself. When no child gives an
      // element, control leaves the switch and reaches the undefined below.
      for (const child of chosenBranch(content)?.children ?? []) {
        const found = readContent(child, context)
        if (found) return found
      }
    }
  }
  return undefined
}

function readObject(element: XmlElement, { base, scope: { part } }: ElementContext): PptxElement {
  // `name` becomes the object type here, unlike in the fallback of `readGraphicFrame`, which uses
  // the URI of the graphic data.
  const { 'r:id': relId, progId, showAsIcon, imgW, imgH, name } = element.attributes
  const relationship = part.relationships.get(relId ?? '')
  const link = childOf(element, 'p:link')
  const picture = childNamed(element, 'pic')
  const iconRelId = descendant(picture, 'a:blip')?.attributes['r:embed']
  const icon = part.relationships.get(iconRelId ?? '')
  // An external relationship gives `linkTarget` and `targetMode`. `isLink` depends on the `p:link`
  // child instead, so the two are told apart. The icon's mode follows its own relationship, and
  // without one its path, mode and type are left out.
  return {
    ...base,
    type: 'object',
    ...defined({
      relId,
      objectPath: relationship?.partPath,
      linkTarget: relationship?.isExternal ? relationship.target : undefined,
      objectType: name || undefined,
      progId,
      relType: relationship?.type,
      targetMode: relationship?.isExternal ? 'External' : undefined,
      iconRelId,
      iconPath: icon?.partPath,
      iconSourceMode: icon ? (icon.isExternal ? ('link' as const) : ('embed' as const)) : undefined,
      iconRelType: icon?.type,
      imageWidth: pixelsOf(imgW),
      imageHeight: pixelsOf(imgH),
      isLink: link ? true : undefined,
      showAsIcon: isOn(showAsIcon) || undefined,
    }),
  }
}
