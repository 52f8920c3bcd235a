import { mathSlotContent, type MathNode } from '@/text/equations'
import { findInlineNode, type WordDocument } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { EquationCaret } from '../canvas-props'

interface Sign {
  readonly text: Text
  readonly start: number
  readonly length: number
}

/** The elements of a run: one for each line of the equation that it stands in. */
const partsOfRun = (equation: Element, id: string): readonly Element[] => [
  ...equation.querySelectorAll(`[${marks.mathRunId}="${CSS.escape(id)}"]`),
]

/** The characters of a drawn run, which may stand in several elements. */
function signsOf(parts: readonly Element[]): readonly Sign[] {
  const signs: Sign[] = []
  for (const part of parts) {
    const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT)
    for (let text = walker.nextNode() as Text | null; text; text = walker.nextNode() as Text | null) {
      let start = 0
      for (const { length } of text.data) {
        signs.push({ text, start, length })
        start += length
      }
    }
  }
  return signs
}

function signRect({ text, start, length }: Sign): DOMRect {
  const range = document.createRange()
  range.setStart(text, start)
  range.setEnd(text, start + length)
  return range.getBoundingClientRect()
}

/** The characters of a run before a horizontal place in one of its elements. */
export function offsetInMathRun(equation: Element, element: Element, clientX: number): number {
  const parts = partsOfRun(equation, element.getAttribute(marks.mathRunId) ?? '')
  const before = signsOf(parts.slice(0, parts.indexOf(element))).length
  const here = signsOf([element]).filter((sign) => {
    const { left, width } = signRect(sign)
    return left + width / 2 < clientX
  })
  return before + here.length
}

const runsIn = (node: MathNode): readonly string[] => (node.kind === 'run' ? [node.id] : node.children.flatMap(runsIn))

/** Where the caret of an equation stands on the screen, while its page is drawn. */
export function equationCaretRect(
  host: HTMLElement,
  source: WordDocument,
  { mathId, caret }: EquationCaret,
): { readonly element: Element; readonly rect: DOMRect } | undefined {
  const element = host.querySelector(`.${classes.math}[${marks.nodeId}="${CSS.escape(mathId)}"]`)
  const node = findInlineNode(source, mathId)?.node
  if (!element || node?.type !== 'math' || !node.ast) return undefined
  const line = (x: number, box: DOMRect, of: Element) => {
    const height = Math.max(parseFloat(getComputedStyle(of).fontSize) * 1.1, box.height)
    return { element, rect: new DOMRect(x, box.top + (box.height - height) / 2, 1.5, height) }
  }

  const content = mathSlotContent(node.ast, caret)
  let units = 0
  for (const [index, part] of content.entries()) {
    const length = part.kind === 'run' ? [...(part.text ?? '')].length : 1
    const next = content[index + 1]
    const isHere = units <= caret.at && caret.at <= units + length
    // Between a structure and a run the run has the caret: it shows the size of what is typed.
    if (!isHere || (part.kind !== 'run' && caret.at > units && next?.kind === 'run')) {
      units += length
      continue
    }
    const runs = runsIn(part).flatMap((id) => partsOfRun(element, id))
    const [first] = runs
    if (!first) return undefined
    if (part.kind === 'run') {
      const at = length ? caret.at - units : 0
      if (at === 0) return line(first.getBoundingClientRect().left, first.getBoundingClientRect(), first)
      const before = signsOf(runs)[at - 1]
      // The latest characters may not be drawn yet; the caret follows with them.
      const run = runs.find((one) => one.contains(before?.text ?? null)) ?? runs.at(-1)!
      const box = run.getBoundingClientRect()
      return line(before ? signRect(before).right : box.right, box, run)
    }
    const boxes = runs.map((run) => run.getBoundingClientRect())
    const [top, bottom] = [Math.min(...boxes.map((box) => box.top)), Math.max(...boxes.map((box) => box.bottom))]
    const x =
      caret.at > units
        ? Math.max(...boxes.map(({ right }) => right)) + 2
        : Math.min(...boxes.map(({ left }) => left)) - 2
    return line(x, new DOMRect(x, top, 0, bottom - top), first)
  }
  return undefined
}
