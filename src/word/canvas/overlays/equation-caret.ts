import { mathSlotContent, type MathNode } from '@/text/equations'
import { findInlineNode, type WordDocument } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { EquationCaret } from '../canvas-props'

interface Sign {
  readonly text: Text
  readonly start: number
  readonly length: number
}

/** The characters of a drawn run, which may stand in several elements. */
function signsOf(run: Element): readonly Sign[] {
  const signs: Sign[] = []
  const walker = document.createTreeWalker(run, NodeFilter.SHOW_TEXT)
  for (let text = walker.nextNode() as Text | null; text; text = walker.nextNode() as Text | null) {
    let start = 0
    for (const { length } of text.data) {
      signs.push({ text, start, length })
      start += length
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

/** The characters before a horizontal place in a run. */
export function offsetInMathRun(run: Element, clientX: number): number {
  return signsOf(run).filter((sign) => {
    const { left, width } = signRect(sign)
    return left + width / 2 < clientX
  }).length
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
  const runOf = (id: string) => element.querySelector(`[${marks.mathRunId}="${CSS.escape(id)}"]`)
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
    const runs = runsIn(part).flatMap((id) => runOf(id) ?? [])
    const [first] = runs
    if (!first) return undefined
    if (part.kind === 'run') {
      const signs = signsOf(first)
      const at = length ? caret.at - units : 0
      const box = first.getBoundingClientRect()
      const before = signs[at - 1]
      // The latest characters may not be drawn yet; the caret follows with them.
      return line(at === 0 ? box.left : before ? signRect(before).right : box.right, box, first)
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
