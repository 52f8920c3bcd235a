import { pageScale, type RevisionBalloon, wordAttributes as marks, wordClasses, wordProperties } from '@/word/render'
import { linesOf } from '../mapping/caret-geometry'

/** Lengths are pixels of the page, from its top left corner. */
export interface ChangeBar {
  readonly key: string
  readonly top: number
  readonly height: number
  readonly left: number
  readonly color: string
}

export interface PlacedBalloon {
  readonly id: string
  readonly top: number
  /** Where the changed text stands: the end of its line, and the line's middle. */
  readonly anchorX: number
  readonly anchorY: number
}

interface Line {
  top: number
  bottom: number
}

const GAP = 8
const POINTER = 14

const isOn = (line: Line, { top, bottom }: Line) => line.top <= (top + bottom) / 2 && (top + bottom) / 2 <= line.bottom

/** The stretches of changed lines. Lines that follow one another are one, however far apart their letters stand. */
function changedStretches(paragraph: Element, boxes: readonly DOMRect[]): readonly Line[] {
  const changed = boxes.filter(({ height }) => height > 0)
  const lines = linesOf(paragraph)
  const stretches: (Line & { last: number })[] = []
  for (const [index, line] of lines.entries()) {
    if (!changed.some((box) => isOn(line, box))) continue
    const before = stretches.at(-1)
    if (before?.last === index - 1 && line.top >= before.top)
      Object.assign(before, { last: index, bottom: line.bottom })
    else stretches.push({ last: index, top: line.top, bottom: line.bottom })
  }
  // Objects may stand where no letters do.
  return [...stretches, ...changed.filter((box) => !lines.some((line) => isOn(line, box)))]
}

const round = (length: number): number => Math.round(length * 10) / 10

/** The bars beside changed lines. */
export function measureChangeBars(page: HTMLElement): ChangeBar[] {
  const scale = pageScale(page)
  const origin = page.getBoundingClientRect()
  const content = page.querySelector<HTMLElement>(`.${wordClasses.pageContent}`)
  if (!content) return []
  const { paddingLeft, paddingRight } = getComputedStyle(content)
  const [left, right] = [Number.parseFloat(paddingLeft), content.offsetWidth - Number.parseFloat(paddingRight)]
  const bars = new Map<string, ChangeBar>()
  for (const paragraph of page.querySelectorAll<HTMLElement>(`[${marks.revisionBar}]`)) {
    const side = paragraph.getAttribute(marks.revisionBar)
    if (side === 'none') continue
    const changed = [...paragraph.querySelectorAll(`.${wordClasses.revision}, .${wordClasses.revisionAnchor}`)].flatMap(
      (element) => [...element.getClientRects()],
    )
    const isWhole = paragraph.getAttribute(marks.revisionBarScope) === 'paragraph' || changed.length === 0
    const stretches = isWhole ? [paragraph.getBoundingClientRect()] : changedStretches(paragraph, changed)
    const color = paragraph.style.getPropertyValue(wordProperties.revisionBarColor) || '#595959'
    for (const line of stretches) {
      const bar = {
        top: round((line.top - origin.top) / scale),
        height: round((line.bottom - line.top) / scale),
        left: round(side === 'right' ? right + 10 : left - 12),
        color: color === 'currentColor' ? '#595959' : color,
      }
      const key = `${bar.top} ${bar.height} ${bar.left}`
      if (bar.height > 0) bars.set(key, { key, ...bar })
    }
  }
  return [...bars.values()]
}

function anchorOf(page: HTMLElement, { kind, revisionIds, anchorBlockIds }: RevisionBalloon): Element | undefined {
  const blocks = anchorBlockIds.flatMap((id) => [...page.querySelectorAll(`[${marks.blockId}="${CSS.escape(id)}"]`)])
  const isText = kind !== 'paragraphFormat'
  for (const id of isText ? revisionIds : []) {
    const name = CSS.escape(id)
    const selector = `[${marks.revisionAnchorId}="${name}"], .${wordClasses.revision}[${marks.revisionId}="${name}"]`
    const text = blocks.map((block) => block.querySelector(selector)).find((found) => found !== null)
    if (text) return text
  }
  return blocks[0]
}

/** Deleted paragraphs that only their balloons tell of: they stood before the next block that is shown, or after the last. */
function hiddenPlace(page: HTMLElement, hidden: Element): DOMRect | undefined {
  const shown = [...page.querySelectorAll(`.${wordClasses.pageContent} [${marks.blockId}]`)].filter(
    (block) => block.getClientRects().length > 0,
  )
  const next = shown.find((block) => hidden.compareDocumentPosition(block) & Node.DOCUMENT_POSITION_FOLLOWING)
  const { left, top, bottom } = (next ?? shown.at(-1))?.getBoundingClientRect() ?? {}
  return left === undefined ? undefined : new DOMRect(left, next ? top : bottom, 0, 0)
}

/** Where the text of a line ends, that of the cells beside it too, so that no connector runs through it. */
function lineEnd(anchor: Element, { left, right, top, bottom }: DOMRect, side: 'left' | 'right'): number {
  const range = document.createRange()
  const middle = (top + bottom) / 2
  const own = anchor.closest(`.${wordClasses.paragraph}`) ?? anchor
  const beside = anchor.closest('tr')?.querySelectorAll(`.${wordClasses.paragraph}`) ?? []
  const line = [own, ...beside].flatMap((text) => {
    range.selectNodeContents(text)
    return [...range.getClientRects()].filter((box) => box.top < middle && box.bottom > middle && box.width > 0)
  })
  return side === 'left'
    ? Math.min(left, ...line.map((box) => box.left))
    : Math.max(right, ...line.map((box) => box.right))
}

/** Balloons stand as high as their changes, one below the other where those are close. */
export function placeBalloons(
  page: HTMLElement,
  balloons: readonly RevisionBalloon[],
  heightOf: (id: string) => number,
  side: 'left' | 'right',
): PlacedBalloon[] {
  const scale = pageScale(page)
  const origin = page.getBoundingClientRect()
  const wanted = balloons.flatMap((balloon) => {
    const anchor = anchorOf(page, balloon)
    const box = anchor && (anchor.getClientRects()[0] ?? hiddenPlace(page, anchor))
    if (!anchor || !box) return []
    const anchorX = (lineEnd(anchor, box, side) - origin.left) / scale
    const anchorY = (box.top - origin.top) / scale + Math.min(box.height / scale / 2, 12)
    return [{ id: balloon.id, anchorX, anchorY }]
  })
  let free = GAP
  const placed = wanted
    .toSorted((a, b) => a.anchorY - b.anchorY)
    .map((balloon) => {
      const top = Math.max(free, balloon.anchorY - POINTER)
      free = top + heightOf(balloon.id) + GAP
      return { ...balloon, top }
    })
  // What would hang over the end of the page moves up, as far as there is room.
  let limit = page.offsetHeight - GAP
  for (let index = placed.length - 1; index >= 0; index--) {
    const balloon = placed[index]!
    const top = Math.min(balloon.top, limit - heightOf(balloon.id))
    if (top >= balloon.top) break
    placed[index] = { ...balloon, top: Math.max(GAP, top) }
    limit = placed[index]!.top - GAP
  }
  return placed.map((one) => ({
    ...one,
    top: round(one.top),
    anchorX: round(one.anchorX),
    anchorY: round(one.anchorY),
  }))
}
