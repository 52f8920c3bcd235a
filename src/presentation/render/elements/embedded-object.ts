/*
 * Paints objects, controls and content parts as their icon, or as a text label when no icon can be
 * shown. `labelOf` picks the words for the type, and `paintEmbedded` records the facts, asks for
 * the icon part and decides between the two. Every failure on the way ends in the same label, with
 * the reason put before the detail.
 */
import type { PptxContentPartElement, PptxControlElement, PptxObjectElement } from '../../model'
import { createNode, setFacts } from '../nodes'
import { addFallback, fileNameOf, joinDetails, trackPicture, withPart } from '../paint/picture-fill'
import type { SlideContext } from '../rendering'

type Embedded = PptxObjectElement | PptxControlElement | PptxContentPartElement

/**
 * The label prefers the most specific name and ends in a fixed word. The detail prefers the
 * declared type over the file name, and may stay undefined.
 */
function labelOf(element: Embedded): readonly [label: string, detail: string | undefined] {
  switch (element.type) {
    case 'control':
      return [element.controlName ?? element.name ?? 'Control', element.controlType ?? fileNameOf(element.controlPath)]
    case 'contentPart':
      return [element.name ?? 'Content Part', element.contentType ?? fileNameOf(element.contentPath)]
    case 'object':
      return [
        element.progId ?? element.name ?? 'Embedded object',
        element.objectType ?? fileNameOf(element.objectPath) ?? element.linkTarget,
      ]
  }
}

/** Draws what can only be opened elsewhere by the picture that the file has of it, else by its name. */
export function paintEmbedded(context: SlideContext, node: HTMLElement, element: Embedded): void {
  const [label, detail] = labelOf(element)
  setFacts(node, {
    relId: element.relId,
    relType: element.relType,
    iconRelId: element.iconRelId,
    iconPath: element.iconPath,
    ...(element.type === 'object' && {
      objectPath: element.objectPath,
      linkTarget: element.linkTarget,
      objectType: element.objectType,
      progId: element.progId,
      showAsIcon: element.showAsIcon,
    }),
    ...(element.type === 'control' && { controlPath: element.controlPath, controlName: element.controlName }),
    ...(element.type === 'contentPart' && { contentPath: element.contentPath, contentType: element.contentType }),
  })
  const showLabel = (reason?: string) => addFallback(context, node, 'object', label, joinDetails(reason, detail))
  if (!element.iconRelId) return showLabel()
  withPart(context, { relId: element.iconRelId, sourcePath: element.sourcePath }, (icon) => {
    // Only an explicit `false` rules a format out; an unknown one is tried, and the error listener
    // below catches it if the browser can't show it.
    if (!icon?.url || icon.browserSupportedImage === false) {
      setFacts(node, icon ? { iconUnsupportedFormat: true } : { iconMissing: true })
      return showLabel(icon ? 'Icon format unsupported' : 'Icon unavailable')
    }
    const image = createNode(context.document, 'img', 'object-icon')
    image.alt = element.description ?? element.title ?? label
    image.draggable = false
    image.src = icon.url
    // A part that was found may still fail to decode. The broken image is then hidden but stays in
    // the node, and the label takes its place.
    image.addEventListener('error', () => {
      image.hidden = true
      showLabel('Icon unavailable')
    })
    node.append(image)
    trackPicture(context, image)
  })
}
