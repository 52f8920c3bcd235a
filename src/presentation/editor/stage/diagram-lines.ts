import {
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  drawingmlDiagramSemanticTree,
  nodesOfShape,
} from '@/graphics/smartart'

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
  /**
   * Without spaces and bullets: a line is drawn without those at which it breaks. What is typed in a shape is hidden there,
   * and counts.
   */
  const letters = (text = '') => text.replaceAll(/[\s•]/g, '')
  /** Drawings that were made here don't name their nodes, but say their texts in the same order. */
  const taken = new Set<DrawingmlDiagramNode>()
  const byWords = (drawn: HTMLElement, among = all) => {
    const said = letters(drawn.textContent)
    const node = said ? among.find((one) => !taken.has(one) && letters(one.text) === said) : undefined
    if (node) taken.add(node)
    return node
  }
  const shapes = Array.from(drawn.querySelectorAll<HTMLElement>(SHAPE))
  const found = shapes.flatMap((shape): readonly DiagramLine[] => {
    const own = nodesOfShape(diagram, shape.dataset.diagramShapeId)
    const lines = Array.from(shape.querySelectorAll('p'))
    // Diagrams that were laid out here have a shape for each line, all with the name of the one around them.
    const isOneOfMany = shapes.some((one) => one !== shape && isLike(one, shape) && one.querySelector('p'))
    if (isOneOfMany && !lines.length && own.length > 1) return []
    const only = isOneOfMany && (byWords(shape, own) ?? byWords(shape))
    const nodes = only ? [only] : own
    const pairs = lines.length
      ? lines.map((line, index) => ({ line, node: nodes[Math.min(index, nodes.length - 1)] ?? byWords(line) }))
      : nodes.slice(0, 1).map((node) => ({ node }))
    return pairs.flatMap(({ node, ...rest }) => (node?.id ? [{ node: { ...node, id: node.id }, shape, ...rest }] : []))
  })
  const known = new Set(found.map(({ node }) => node.id))
  const silent = drawingmlDiagramSemanticTree(diagram).nodes.filter(({ id, text }) => !letters(text) && !known.has(id))
  return silent.length ? [...found, ...silentLines(silent, shapes, found)] : found
}

/** What stands before a line's words. */
export const LINE_BULLET = '.qrn-kit-pptx-bullet, [data-bullet]'

/** The words of a node to be typed in, whose letters look as they do in its line. `size` is that of the field's letters. */
export function lettersToType({ node: { text = '' }, line }: DiagramLine, size: number): readonly Node[] {
  // Lines are drawn without the spaces at which they break.
  const drawn: { readonly letter: string; readonly run: HTMLElement; space?: HTMLElement }[] = []
  const texts = document.createTreeWalker(line ?? document.createElement('p'), NodeFilter.SHOW_TEXT)
  for (let piece = texts.nextNode(); piece; piece = texts.nextNode()) {
    const run = piece.parentElement!
    if (run.closest(LINE_BULLET)) continue
    for (const letter of piece.textContent!) {
      const last = drawn.at(-1)
      if (/\S/.test(letter)) drawn.push({ letter, run })
      else if (last) last.space ??= run
    }
  }
  if (drawn.map(({ letter }) => letter).join('') !== text.replaceAll(/\s/g, '')) return [new Text(text)]
  const pieces: { readonly run: HTMLElement | undefined; text: string }[] = []
  let before: (typeof drawn)[number] | undefined
  for (const letter of text) {
    const isSpace = !/\S/.test(letter)
    if (!isSpace) before = drawn.shift()
    const run = isSpace ? (before?.space ?? before?.run) : before!.run
    const last = pieces.at(-1)
    if (last && last.run === run) last.text += letter
    else pieces.push({ run, text: letter })
  }
  return pieces.map((piece) => {
    if (!piece.run) return new Text(piece.text)
    const span = document.createElement('span')
    span.style.cssText = piece.run.style.cssText
    span.style.fontSize = `${parseFloat(getComputedStyle(piece.run).fontSize) / size}em`
    span.textContent = piece.text
    return span
  })
}

const isLike = (one: HTMLElement, other: HTMLElement) =>
  one === other || (!!one.dataset.diagramShapeId && one.dataset.diagramShapeId === other.dataset.diagramShapeId)

/** Nodes without words in the shapes that look like those around the words of others, in the same order. */
function silentLines(
  nodes: readonly DiagramLine['node'][],
  shapes: readonly HTMLElement[],
  found: readonly DiagramLine[],
): DiagramLine[] {
  const boxes = new Map(shapes.map((shape) => [shape, shape.getBoundingClientRect()]))
  const boxOf = (shape: HTMLElement) => boxes.get(shape)!
  const written = shapes.filter((shape) =>
    found.some((one) => one.shape === shape || isWithin(boxOf(one.shape), boxOf(shape))),
  )
  const isAsLarge = (one: DOMRect, other: DOMRect) =>
    Math.abs(one.width - other.width) < 1 && Math.abs(one.height - other.height) < 1
  const free = shapes.filter(
    (shape) => !written.includes(shape) && written.some((one) => isAsLarge(boxOf(one), boxOf(shape))),
  )
  return free.length === nodes.length ? nodes.map((node, index) => ({ node, shape: free[index]! })) : []
}

const isWithin = (inner: DOMRect, outer: DOMRect) =>
  inner.left >= outer.left && inner.right <= outer.right && inner.top >= outer.top && inner.bottom <= outer.bottom

/**
 * The line under the pointer, or the nearest one of the shape there. The words of round shapes stand in a smaller one of
 * their own.
 */
export function diagramLineAt(
  diagram: DrawingmlDiagramData,
  drawn: HTMLElement,
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
): DiagramLine | undefined {
  const under = document.elementsFromPoint(clientX, clientY).filter((node) => drawn.contains(node))
  const shape = under.map((node) => node.closest<HTMLElement>(SHAPE)).find(Boolean)
  const line = under.map((node) => node.closest('p')).find(Boolean)
  const all = diagramLines(diagram, drawn)
  const own = all.filter((one) => shape && isLike(one.shape, shape))
  // Where shape and words are drawn apart, the shape has no line of its own.
  if (own.length || !shape) return own.find((one) => line && one.line === line) ?? nearestLine(own, clientY)
  const around = shape.getBoundingClientRect()
  const inside = all.filter((one) => isWithin(one.shape.getBoundingClientRect(), around))
  // Behind the words of several shapes lies what belongs to none of them.
  return inside.every((one) => one.shape === inside[0]!.shape) ? inside[0] : undefined
}

function nearestLine(lines: readonly DiagramLine[], y: number): DiagramLine | undefined {
  const away = lines.map(({ line }) => {
    const { top, bottom } = line?.getBoundingClientRect() ?? { top: Infinity, bottom: 0 }
    return Math.max(top - y, y - bottom)
  })
  return lines[away.indexOf(Math.min(...away))]
}

interface LetterUnder {
  /** Its place in the node's text. */
  readonly letter: number
  /** The end of the letter is nearer than its start. */
  readonly isAtEnd: boolean
}

/**
 * The letter of a node that is drawn under the pointer. Absent beside its letters. Lines are drawn without the spaces at
 * which they break, and with bullets: so only the letters before it count.
 */
function letterUnder(
  { node: { text = '' }, line }: DiagramLine,
  { clientX: x, clientY: y }: { readonly clientX: number; readonly clientY: number },
): LetterUnder | undefined {
  const lettersOf = (part: string) => part.replaceAll(/\s/g, '')
  // The narrow gap between two lines belongs to their letters.
  const isUnder = ({ left, right, top, bottom, height }: DOMRect) =>
    x >= left && x <= right && y >= top - height / 10 && y <= bottom + height / 10
  const range = document.createRange()
  const texts = document.createTreeWalker(line ?? document.createElement('p'), NodeFilter.SHOW_TEXT)
  let before = ''
  for (let piece = texts.nextNode() as Text | null; piece; piece = texts.nextNode() as Text | null) {
    for (let at = 0; at < piece.length; at++) {
      range.setStart(piece, at)
      range.setEnd(piece, at + 1)
      const found = Array.from(range.getClientRects()).find(isUnder)
      if (!found) continue
      const bullet = lettersOf(line!.textContent).length - lettersOf(text).length
      const count = lettersOf(before + piece.data.slice(0, at)).length - Math.max(0, bullet)
      const letters = Array.from(text.matchAll(/\S/g), ({ index }) => index)
      const isRightHalf = x > (found.left + found.right) / 2
      const isFarHalf = isRightHalf === (getComputedStyle(line!).direction === 'ltr')
      const isSpace = !/\S/.test(piece.data[at]!)
      // The near half of a space belongs to the letter before it.
      const isBehind = isSpace && count > 0 && (!isFarHalf || count === letters.length)
      const letter = letters[Math.max(0, isBehind ? count - 1 : count)]
      const isAtEnd = isSpace ? isBehind : isFarHalf && count >= 0
      return letter === undefined ? undefined : { letter, isAtEnd }
    }
    before += piece.data
  }
  return undefined
}

/** What diagrams that were laid out here write before a point. */
export const BULLET = '• '

/** A point of a list, whose shape holds the other ones, too, or lies partly behind a heading. */
export const isPoint = ({ shape, line }: DiagramLine): boolean =>
  shape.querySelectorAll('p').length > 1 || !!line?.querySelector(LINE_BULLET) || !!line?.textContent.startsWith(BULLET)

/**
 * Where the caret goes for a press on the letters of a node, as a place in its text. Absent beside them, unless it is a
 * point of a list: the rest of its row belongs to it, as in any text.
 */
export function diagramCaretAt(
  line: DiagramLine,
  at: { readonly clientX: number; readonly clientY: number },
): number | undefined {
  const found = letterUnder(line, at) ?? (isPoint(line) ? letterUnder(line, besideLetters(line, at)) : undefined)
  // Some letters are several characters long.
  const whole = found && new Intl.Segmenter().segment(line.node.text ?? '').containing(found.letter)
  return whole && whole.index + (found.isAtEnd ? whole.segment.length : 0)
}

/** A place beside a row of letters, moved to the nearest of them. */
function besideLetters(
  { line }: DiagramLine,
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
) {
  const range = document.createRange()
  range.selectNodeContents(line ?? document.createElement('p'))
  const row = Array.from(range.getClientRects()).filter(({ top, bottom }) => clientY >= top && clientY <= bottom)
  const [left, right] = [Math.min(...row.map((one) => one.left)), Math.max(...row.map((one) => one.right))]
  return { clientX: row.length ? Math.max(left + 1, Math.min(clientX, right - 1)) : clientX, clientY }
}

/** The word under the pointer, or the nearest one in its row, as places in the node's text. */
export function diagramWordAt(
  line: DiagramLine,
  at: { readonly clientX: number; readonly clientY: number },
): readonly [number, number] | undefined {
  const found = letterUnder(line, at) ?? letterUnder(line, besideLetters(line, at))
  if (!found) return undefined
  const words = Array.from(new Intl.Segmenter(undefined, { granularity: 'word' }).segment(line.node.text ?? ''))
  const word = words.find(({ index, segment }) => index + segment.length > found.letter)
  return word && [word.index, word.index + word.segment.length]
}
