import {
  changedParagraphs,
  changeDrawingTexts,
  type DrawingmlDiagramData,
  drawingmlSmartArtNodeFormat,
  nodesOfShape,
  SharedSizes,
  showChanges,
  shrunkBy,
  shrunkSize,
} from '@/graphics/smartart'
import type { DrawingNode, WordDrawingElement } from '@/word/model'
import { saysTheSame } from '../write/source'

/** The elements of a stored drawing with other texts. Nothing when a shape doesn't say what its nodes do. */
export function withNewTexts(
  elements: readonly WordDrawingElement[],
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
): WordDrawingElement[] | undefined {
  const shapes = elements.filter(({ text }) => text).map(({ diagramShapeId }) => diagramShapeId)
  if (!showChanges(before, after, shapes)) return undefined
  const sizes = new SharedSizes(before)
  const changed: WordDrawingElement[] = []
  for (const element of elements) {
    const { diagramShapeId, text: old, width, height } = element
    const next = diagramShapeId && old ? changedParagraphs(before, after, diagramShapeId, old.split('\n')) : []
    if (!next) return undefined
    const text = next.map((paragraph) => paragraph.text).join('\n')
    if (next.length === 0 || text === old) {
      changed.push(element)
      continue
    }
    const fontSize = sizeIn(element) / 0.75
    const share = shrunkBy([{ text: old!, fontSize }], [{ text, fontSize }], { width, height })
    sizes.shrink(diagramShapeId, sizeIn(element), share)
    changed.push({ ...element, text })
  }
  return changed.map((element) => {
    const share = element.text ? sizes.shareOf(element.diagramShapeId, sizeIn(element)) : 1
    if (share === 1) return element
    return { ...element, textFormat: { ...element.textFormat, fontSizePt: shrunkSize(sizeIn(element), share) } }
  })
}

const sizeIn = ({ textFormat }: WordDrawingElement) => textFormat?.fontSizePt ?? 18

const colour = (digits: string) => (digits === 'transparent' ? 'none' : `#${digits}`)

/**
 * The elements of a stored drawing after one node got another look; all others stay as they are. Nothing when no element is
 * known to show that node, or when one shows it with others, whose letters are the same here.
 */
export function withNodeLook(
  elements: readonly WordDrawingElement[],
  data: DrawingmlDiagramData,
  nodeId: string,
  given: object,
): WordDrawingElement[] | undefined {
  const { fillColor, lineColor, lineWidth, ...letters } = drawingmlSmartArtNodeFormat(given)
  const shown = new Map(elements.map((element) => [element, nodesOfShape(data, element.diagramShapeId)]))
  const own = elements.filter((element) => shown.get(element)!.some(({ id }) => id === nodeId))
  const hasLetters = Object.keys(letters).length > 0
  if (own.length === 0 || (hasLetters && own.some((element) => element.text && shown.get(element)!.length > 1))) {
    return undefined
  }
  const hasPainted = own.some(isPainted)
  const { textColor, fontSize, fontFamily, bold } = letters
  return elements.map((element) => {
    if (!own.includes(element)) return element
    // Points of a list stand on the shape of the first.
    const isGround = shown.get(element)![0]?.id === nodeId && (isPainted(element) || !hasPainted)
    const { fillGradient: _, fillOpacity: __, ...plain } = element
    const isFilled = isGround && fillColor !== undefined && element.kind !== 'image'
    return {
      ...(isFilled ? { ...plain, fill: colour(fillColor) } : element),
      ...(isGround && lineColor !== undefined && { stroke: colour(lineColor) }),
      ...(isGround && lineColor !== undefined && !element.strokeWidth && { strokeWidth: 1 }),
      ...(isGround && lineWidth !== undefined && { strokeWidth: lineWidth }),
      ...(hasLetters &&
        element.text && {
          textFormat: {
            ...element.textFormat,
            ...(textColor !== undefined && { color: colour(textColor) }),
            ...(fontSize !== undefined && { fontSizePt: fontSize * 0.75 }),
            ...(fontFamily !== undefined && { fontFamily }),
            ...(bold !== undefined && { bold }),
          },
        }),
    }
  })
}

const LOOK = [
  ...(['fill', 'fillGradient', 'fillOpacity', 'stroke', 'strokeWidth', 'strokeDash'] as const),
  ...(['shadow', 'glow', 'bevel', 'opacity'] as const),
] satisfies readonly (keyof WordDrawingElement)[]
const paintOf = (element: WordDrawingElement): Partial<WordDrawingElement> =>
  Object.fromEntries(LOOK.flatMap((name) => (element[name] === undefined ? [] : [[name, element[name]]])))

const isPainted = ({ fillGradient, fill, stroke }: WordDrawingElement): boolean =>
  fillGradient !== undefined || [fill, stroke].some((paint) => paint !== undefined && paint !== 'none')

const liesOn = (text: WordDrawingElement, { x, y, width, height }: WordDrawingElement): boolean => {
  const [across, down] = [text.x + text.width / 2 - x, text.y + text.height / 2 - y]
  return across >= 0 && across <= width && down >= 0 && down <= height
}

/** By what each shape is known again: its point, or else the text that it says or that lies on it. */
function namesOf(elements: readonly WordDrawingElement[]): readonly (string | undefined)[] {
  return elements.map((element, index) => {
    const next = elements[index + 1]
    const isUnder = next?.text && !element.text && isPainted(element) && !isPainted(next) && liesOn(next, element)
    const text = (isUnder ? next.text : element.text)?.replaceAll(/[\s•]+/g, ' ').trim()
    return element.diagramShapeId ?? (text ? `text ${text}` : undefined)
  })
}

/**
 * Shapes that were laid out anew, in the colours and letters that they had before. New ones look like those that would have
 * been drawn as they are: `drawn` is the diagram before the change, laid out as well.
 */
export function withOldLooks(
  elements: readonly WordDrawingElement[],
  before: readonly WordDrawingElement[],
  drawn: readonly WordDrawingElement[],
): WordDrawingElement[] {
  // A text and the shape behind it may have the same name.
  const ofKind = (name: string | undefined, element: WordDrawingElement) => `${isPainted(element)} ${name}`
  // A heading and a point below it may say the same. Their layout gives them other colours.
  const ofColour = (name: string | undefined, element: WordDrawingElement) =>
    `${element.textFormat?.color} ${ofKind(name, element)}`
  const drawnNames = namesOf(drawn)
  const known = new Map(
    namesOf(before)
      .flatMap((name, index) => {
        const [old, asDrawn] = [before[index]!, drawn[index]]
        const keys = [name, ofKind(name, old)]
        if (asDrawn && drawnNames[index] === name) keys.push(ofColour(name, asDrawn))
        return keys.map((key) => [key, old] as const)
      })
      .toReversed(),
  )
  const oldOf = (name: string | undefined, element: WordDrawingElement) =>
    name === undefined
      ? undefined
      : (known.get(ofColour(name, element)) ?? known.get(ofKind(name, element)) ?? known.get(name))
  const areNamed = before.some(({ diagramShapeId }) => diagramShapeId !== undefined)
  const keyOf = (element: WordDrawingElement) => {
    const { kind, text, textFormat } = element
    // Known by their texts alone, light letters must not come to a light ground.
    return JSON.stringify([kind, Boolean(text), paintOf(element), areNamed ? undefined : textFormat?.color])
  }
  const alike = new Map(
    drawnNames
      .flatMap((name, index) => {
        const old = oldOf(name, drawn[index]!)
        return old ? [[keyOf(drawn[index]!), old] as const] : []
      })
      .toReversed(),
  )
  const names = namesOf(elements)
  return elements.map((element, index) => {
    const name = names[index]
    const old = oldOf(name, element) ?? alike.get(keyOf(element))
    if (!old || element.kind === 'image') return element
    const { fontSizePt: _, ...letters } = old.textFormat ?? {}
    const textFormat = element.textFormat && { textFormat: { ...element.textFormat, ...letters } }
    // A text that lies on its shape has no look of its own.
    if (!isPainted(element)) return { ...element, ...textFormat }
    const bare = Object.fromEntries(
      Object.entries(element).filter(([field]) => !LOOK.some((one) => one === field)),
    ) as unknown as WordDrawingElement
    return { ...bare, ...paintOf(old), ...textFormat }
  })
}

/** Shapes that were laid out anew because one node got another look: nothing else about their looks changes. */
export function withOneNewLook(
  elements: readonly WordDrawingElement[],
  before: readonly WordDrawingElement[],
  drawn: readonly WordDrawingElement[],
): WordDrawingElement[] {
  const painted = withOldLooks(elements, before, drawn)
  if (elements.length !== drawn.length) return painted
  return painted.map((element, index) => {
    const [old, now] = [drawn[index]!, elements[index]!]
    const paint = LOOK.filter((name) => !saysTheSame(old[name], now[name])).map((name) => [name, now[name]])
    const [oldLetters, letters] = [old, now].map(({ textFormat }) => Object.entries(textFormat ?? {}))
    const had = new Map(oldLetters)
    const changed = letters!.filter(([name, value]) => had.get(name) !== value)
    const isPlain = old.textFormat?.bold && !now.textFormat?.bold
    const textFormat = { ...element.textFormat, ...Object.fromEntries(changed), ...(isPlain && { bold: false }) }
    return {
      ...element,
      ...Object.fromEntries(paint),
      ...((changed.length > 0 || isPlain) && { textFormat }),
    }
  })
}

const lookOf = ({ widthPx, heightPx, elements }: DrawingNode) => [
  widthPx,
  heightPx,
  elements.map(({ text: _text, textFormat: { fontSizePt: _size, ...letters } = {}, ...look }) => [look, letters]),
]

/** Letters shrink for longer texts. These are the sizes that people chose. */
const chosenSizes = ({ nodes = [] }: DrawingmlDiagramData) =>
  Object.fromEntries(nodes.map(({ id, fontSize }) => [id, fontSize]))

/** The stored drawing of a diagram with its new texts; nothing when more than those has changed. */
export function storedDrawing(
  text: string | undefined,
  node: DrawingNode,
  before: DrawingNode,
  data: DrawingmlDiagramData,
  old: DrawingmlDiagramData,
): string | undefined {
  const isStored = node.elements.some(({ diagramShapeId }) => diagramShapeId)
  const isSameLook = saysTheSame(lookOf(node), lookOf(before)) && saysTheSame(chosenSizes(data), chosenSizes(old))
  return text && isStored && isSameLook ? changeDrawingTexts(text, old, data) : undefined
}
