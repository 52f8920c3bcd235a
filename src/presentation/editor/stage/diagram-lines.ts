import { type DrawingmlDiagramData, type DrawingmlDiagramNode, nodesOfShape } from '@/graphics/smartart'

/** A line of words on a drawn diagram, with the node whose words they are. */
export interface DiagramLine {
  readonly node: DrawingmlDiagramNode & { readonly id: string }
  /** The drawn shape. */
  readonly shape: HTMLElement
  /** Absent where the node has no words. */
  readonly line?: HTMLParagraphElement
}

const SHAPE = '.qrn-kit-pptx-part'

/** All lines of a diagram, in the order in which they are drawn. `drawn` is the element's node on the slide. */
export function diagramLines(diagram: DrawingmlDiagramData, drawn: HTMLElement): readonly DiagramLine[] {
  const { nodes: all = [] } = diagram
  /** Without spaces: a line is drawn without those at which it breaks. What is typed in a shape is hidden there, and counts. */
  const letters = (text = '') => text.replaceAll(/\s/g, '')
  const said = (line: HTMLElement) => letters(line.textContent).replace(/^•/, '')
  /** Drawings that were made here don't name their nodes, but say their texts in the same order. */
  const taken = new Set<DrawingmlDiagramNode>()
  const byWords = (line: HTMLElement) => {
    const node = all.find((one) => !taken.has(one) && letters(one.text) && letters(one.text) === said(line))
    if (node) taken.add(node)
    return node
  }
  return Array.from(drawn.querySelectorAll<HTMLElement>(SHAPE)).flatMap((shape) => {
    const nodes = nodesOfShape(diagram, shape.dataset.diagramShapeId)
    const lines = Array.from(shape.querySelectorAll('p'))
    const pairs = lines.length
      ? lines.map((line, index) => ({ line, node: nodes[Math.min(index, nodes.length - 1)] ?? byWords(line) }))
      : nodes.slice(0, 1).map((node) => ({ node }))
    return pairs.flatMap(({ node, ...rest }) => (node?.id ? [{ node: { ...node, id: node.id }, shape, ...rest }] : []))
  })
}

/** The line under the pointer, or the first one of the shape there. */
export function diagramLineAt(
  diagram: DrawingmlDiagramData,
  drawn: HTMLElement,
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
): DiagramLine | undefined {
  const under = document.elementsFromPoint(clientX, clientY).filter((node) => drawn.contains(node))
  const shape = under.map((node) => node.closest(SHAPE)).find(Boolean)
  const line = under.map((node) => node.closest('p')).find(Boolean)
  const own = diagramLines(diagram, drawn).filter((one) => one.shape === shape)
  return own.find((one) => one.line === line) ?? own[0]
}

/**
 * The letter of a node that is drawn under the pointer, as a place in the node's text. Absent beside its letters. Lines
 * are drawn without the spaces at which they break, and with bullets: so only the letters before it count.
 */
export function diagramLetterAt(
  { node: { text = '' }, line }: DiagramLine,
  { clientX: x, clientY: y }: { readonly clientX: number; readonly clientY: number },
): number | undefined {
  const lettersOf = (part: string) => part.replaceAll(/\s/g, '')
  const isUnder = ({ left, right, top, bottom }: DOMRect) => x >= left && x <= right && y >= top && y <= bottom
  const range = document.createRange()
  const texts = document.createTreeWalker(line ?? document.createElement('p'), NodeFilter.SHOW_TEXT)
  let before = ''
  for (let piece = texts.nextNode() as Text | null; piece; piece = texts.nextNode() as Text | null) {
    for (let at = 0; at < piece.length; at++) {
      range.setStart(piece, at)
      range.setEnd(piece, at + 1)
      if (!Array.from(range.getClientRects()).some(isUnder)) continue
      const bullet = lettersOf(line!.textContent).length - lettersOf(text).length
      const count = lettersOf(before + piece.data.slice(0, at)).length - Math.max(0, bullet)
      const letters = Array.from(text.matchAll(/\S/g), ({ index }) => index)
      return letters[Math.max(0, count)]
    }
    before += piece.data
  }
  return undefined
}

/** The word under the pointer, as places in the node's text. */
export function diagramWordAt(
  line: DiagramLine,
  at: { readonly clientX: number; readonly clientY: number },
): readonly [number, number] | undefined {
  const letter = diagramLetterAt(line, at)
  if (letter === undefined) return undefined
  const words = Array.from(new Intl.Segmenter(undefined, { granularity: 'word' }).segment(line.node.text ?? ''))
  const word = words.find(({ index, segment }) => index + segment.length > letter)
  return word && [word.index, word.index + word.segment.length]
}
