/*
 * Turns one slide element into a positioned node and hands its content to the painter for its
 * type. `renderElement` sets place, turn and facts first, then paints the content, applies effects
 * to whatever the painter gave back, and adds the link last. Diagrams come back into
 * `renderElement` for each of their shapes, marked as parts.
 */
import { renderChartNode } from '@/graphics/charts'
import { isElementHidden, isInheritedProjection, type PptxElement, type PptxThreeD } from '../../model'
import { paintConnector } from './connector'
import { paintDiagram } from './diagram'
import { applyEffects } from '../paint/effects'
import { paintEmbedded } from './embedded-object'
import { applyLinkAttributes, resolveLinkTarget } from '../links'
import { classOf, createNode, nextSerial, px, rounded, setFacts } from '../nodes'
import { paintImage, paintMedia } from './picture'
import type { SlideContext } from '../rendering'
import { isFilled, paintShape, strokeOf } from '../paint/shape-layer'
import { paintTable } from './table'
import { paintText } from '../text/text-body'

/** Turned in space, then on the slide. Flips belong to what is painted: text stays readable. */
export function elementTransformCss({ rotation = 0, threeD }: Pick<PptxElement, 'rotation' | 'threeD'>): string {
  // Whole turns such as 0, 360 or -720 leave no `rotate()`. With no turn in space either, the
  // result is an empty string, which `renderElement` changes to undefined so that no transform is
  // set.
  const turns = rotation % 360 === 0 ? [] : [`rotate(${rounded(rotation)}deg)`]
  return [...turnsInSpace(threeD), ...turns].join(' ')
}

/**
 * Gives the CSS functions for the turn in space, or none when all three angles are zero.
 * `perspective()` affects only the functions after it, so it has to lead the list.
 */
function turnsInSpace({ rotateX = 0, rotateY = 0, rotateZ = 0, fieldOfView }: PptxThreeD = {}): string[] {
  if (!rotateX && !rotateY && !rotateZ) return []
  // A wider field of view brings the eye closer: 45 gives 1200 - 360 = 840 px. From 110 on the
  // distance stays at 320 px, and a missing or zero value gives 800 px.
  const distance = fieldOfView ? Math.max(320, 1200 - 8 * Math.abs(fieldOfView)) : 800
  return [
    `perspective(${Math.round(distance)}px)`,
    ...(rotateX ? [`rotateX(${rotateX}deg)`] : []),
    ...(rotateY ? [`rotateY(${rotateY}deg)`] : []),
    ...(rotateZ ? [`rotateZ(${rotateZ}deg)`] : []),
  ]
}

export interface ElementOptions {
  /** Belongs to another element, such as a diagram, and is never asked for by its id. */
  readonly isPart?: boolean
}

/** One element of a slide as a node of its own, with everything in it. */
export function renderElement(
  context: SlideContext,
  element: PptxElement,
  { isPart }: ElementOptions = {},
): HTMLElement {
  const { type, x, y, width, height, opacity, placeholder } = element
  const node = createNode(context.document, 'div', '', {
    left: px(x),
    top: px(y),
    width: px(width),
    height: px(height),
    transform: elementTransformCss(element) || undefined,
    opacity: opacity === undefined || opacity === 1 ? undefined : opacity,
  })
  node.className = classOf(isPart ? 'part' : 'element', type)
  // Parts get `diagramShapeId` in place of the id, name, tags and other facts by which a slide's
  // own elements are known, so a search by element id doesn't hit them.
  setFacts(node, {
    elementType: type,
    diagramShapeId: isPart ? element.diagramShapeId : undefined,
    ...(!isPart && {
      elementId: element.id,
      elementName: element.name,
      elementCreationId: element.creationId,
      sourcePath: element.sourcePath,
      inheritedProjection: isInheritedProjection(element) || undefined,
      elementTitle: element.title,
      elementDescription: element.description,
      tags: element.tags,
      locks: element.locks,
    }),
    placeholderType: placeholder?.type,
    placeholderIdx: placeholder?.idx,
    hyperlinkTooltip: element.hyperlinkTooltip,
    hoverHyperlink: element.hoverHyperlink,
    hyperlinkAction: element.hyperlinkAction,
  })
  // A hidden element is still painted in full below; only the node's `hidden` attribute keeps it
  // from showing.
  if (isElementHidden(element)) {
    node.hidden = true
    setFacts(node, { hidden: true, inheritedHidden: element.inheritedHidden })
  }
  // The content is painted before `applyEffects` runs, because its result is an argument of that
  // call. The link is appended after both, so it comes last in the node.
  applyEffects(context, node, paintContent(context, node, element, { isPart }) ?? undefined, element)
  addLink(context, node, element)
  return node
}

/** Gives what shadows and the like follow. */
function paintContent(
  context: SlideContext,
  node: HTMLElement,
  element: PptxElement,
  options: ElementOptions,
): Element | void {
  switch (element.type) {
    case 'text': {
      const shape = paintShape(context, node, element)
      // A box without any size has no place for text.
      const text = element.width || element.height ? paintText(context, node, element, options) : undefined
      // Effects follow the box only if it has a fill or a line to be seen; otherwise they follow
      // the text. A box with just one side of zero still gets its text.
      return shape && (isFilled(element) || strokeOf(element)) ? shape : text
    }
    case 'shape':
      return element.connector || element.shapeType === 'line'
        ? paintConnector(context, node, element)
        : paintShape(context, node, element)
    case 'image':
      return paintImage(context, node, element)
    case 'media':
      return paintMedia(context, node, element)
    case 'table':
      return paintTable(context, node, element)
    case 'chart':
      // Charts give nothing back, so `applyEffects` gets undefined for them, as it does for
      // diagrams and embedded objects.
      node.append(renderChartNode({ document: context.document, nextSerial }, element))
      return
    case 'diagram':
      return paintDiagram(context, node, element, (shape) => renderElement(context, shape, { isPart: true }))
    default:
      return paintEmbedded(context, node, element)
  }
}

/** A link covers its element; players and links in the text stay above it. */
function addLink(context: SlideContext, node: HTMLElement, element: PptxElement): void {
  // Objects may have a link target of their own, which counts only when no hyperlink is set.
  const address = element.hyperlink ?? (element.type === 'object' ? element.linkTarget : undefined)
  const link = resolveLinkTarget(address, element.hyperlinkAction, context)
  if (!link.href) return
  const anchor = createNode(context.document, 'a', 'element-link')
  applyLinkAttributes(anchor, link)
  // The anchor has no text, so it needs a name for screen readers: the tooltip, else the
  // description, the title or finally the address itself.
  anchor.setAttribute('aria-label', element.hyperlinkTooltip ?? element.description ?? element.title ?? link.href)
  if (element.hyperlinkTooltip) anchor.title = element.hyperlinkTooltip
  node.append(anchor)
}
