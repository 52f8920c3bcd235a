import { keepSelectionInside, nearestShown, textPlaceAt } from '@/ui/base'

const layerClass = 'qrn-kit-pdf-page-canvas__text-layer'
const sheetClass = 'vornix-pdf-selection-sheet'
const pageClass = 'qrn-kit-pdf-page-canvas'

interface Point {
  readonly x: number
  readonly y: number
}

/** A mouse that selects. Its places count from the corner of the page where it was pressed. */
interface Drag {
  readonly layer: Element
  readonly press: Point
  readonly pointer: Point
  /** It was pressed where no text stands. */
  readonly isBeside: boolean
  /** The place in the text that was pressed. */
  readonly caret?: readonly [Node, number]
  /** It was pressed on a link, which is followed unless the pointer goes on from there. */
  readonly isOnLink?: boolean
  /** The selection has the right start since the last move. */
  readonly isSettled: boolean
}

/** Where in a piece of text a pointer at this height of it stands. */
function offsetNear(text: Text, x: number): number {
  const { left, right } = text.parentElement!.getBoundingClientRect()
  const isRightToLeft = getComputedStyle(text.parentElement!).direction === 'rtl'
  const distance = isRightToLeft ? right - x : x - left
  const range = document.createRange()
  range.setStart(text, 0)
  const widthOf = (end: number) => {
    range.setEnd(text, end)
    return range.getBoundingClientRect().width
  }
  let [low, high] = [0, text.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if ((widthOf(middle) + widthOf(middle + 1)) / 2 < distance) low = middle + 1
    else high = middle
  }
  return low
}

interface Piece {
  readonly text: Text
  readonly box: DOMRect
}

function piecesOn(layer: Element): Piece[] {
  const pieces: Piece[] = []
  const walker = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT)
  for (let text = walker.nextNode() as Text | null; text; text = walker.nextNode() as Text | null) {
    if (text.data.trim()) pieces.push({ text, box: text.parentElement!.getBoundingClientRect() })
  }
  return pieces
}

/**
 * Where a selection ends whose pointer is in the white beside a line: the near end of that line. Of two columns the one
 * that is nearer to `end`, in the order of the text, counts. Nothing between two lines, and where text runs upwards.
 */
function endBeside(layer: Element, { x, y }: Point, end: Element | null): readonly [Text, number] | undefined {
  if (Number(layer.getAttribute('data-main-rotation'))) return undefined
  const along = ({ box }: Piece) => Math.max(0, box.top - y, y - box.bottom)
  const pieces = piecesOn(layer)
  // The lines of two columns needn't be level: between those of its own, a selection doesn't leap to the other.
  const [own] = pieces
    .filter(({ box }) => box.left <= x && x <= box.right)
    .sort((one, other) => along(one) - along(other))
  const isOfOtherColumn = ({ box }: Piece) =>
    own !== undefined &&
    (box.right < own.box.left || own.box.right < box.left) &&
    along(own) < Math.max(box.left - x, x - box.right)
  const line = pieces.filter(
    (piece) =>
      along(piece) < piece.box.height / 3 &&
      !isOfOtherColumn(piece) &&
      !piece.text.parentElement!.style.getPropertyValue('--rotate'),
  )
  const nearest = (side: Piece[], across: (box: DOMRect) => number): Piece | undefined =>
    side.sort((one, other) => along(one) - along(other) || across(one.box) - across(other.box))[0]
  const left = nearest(
    line.filter(({ box }) => box.right <= x),
    (box) => x - box.right,
  )
  const right = nearest(
    line.filter(({ box }) => box.left >= x),
    (box) => box.left - x,
  )
  const order = [...layer.children]
  const distance = ({ text }: Piece) => Math.abs(order.indexOf(text.parentElement!) - order.indexOf(end as Element))
  const piece = left && right ? (distance(left) < distance(right) ? left : right) : (left ?? right)
  if (!piece || along(piece)) return undefined
  const isRightToLeft = getComputedStyle(piece.text.parentElement!).direction === 'rtl'
  return [piece.text, (piece === left) === isRightToLeft ? 0 : piece.text.length]
}

/**
 * The place in a page's text from which somebody selects who pressed beside it, on the way to the pointer: the near end
 * of the line at that height, or a place in the next line. Both points count from the page's corner.
 */
function placeBeside(layer: Element, press: Point, pointer: Point): readonly [Text, number] | undefined {
  const page = layer.getBoundingClientRect()
  const [x, y] = [press.x + page.left, press.y + page.top]
  const pieces = piecesOn(layer)
  const across = ({ box }: Piece) => Math.max(0, box.left - x, x - box.right)
  const along = ({ box }: Piece) => Math.max(0, box.top - y, y - box.bottom)
  // Between two lines of a column the press is theirs, though a line of another one may stand at that height.
  const isBetweenLines = pieces.some((piece) => {
    const reach = piece.box.height / 2
    return along(piece) > 0 && along(piece) < reach && across(piece) < reach
  })
  const farthest = (piece: Piece) => (isBetweenLines ? 10 * piece.box.height : Infinity)
  const line = pieces.filter((piece) => along(piece) === 0 && across(piece) < farthest(piece))
  const isAhead = line.length
    ? ({ box }: Piece) => (pointer.x < press.x ? box.right <= x : box.left >= x)
    : ({ box }: Piece) => (pointer.y < press.y ? box.bottom <= y : box.top >= y)
  const near = line.length ? line : pieces
  const ahead = near.filter(isAhead)
  // Of two columns the one above or below the press counts.
  const distance = (piece: Piece) => along(piece) + across(piece) / 10
  const [first, ...others] = ahead.length ? ahead : near
  if (!first) return undefined
  const { text } = others.reduce((best, piece) => (distance(piece) < distance(best) ? piece : best), first)
  return [text, offsetNear(text, x)]
}

/** Where a selection ends whose pointer is beside the pages: where it would be at the nearest edge of the nearest page. */
function endBesidePages(pages: HTMLElement, x: number, y: number): readonly [Node, number] | undefined {
  const near = [...pages.querySelectorAll(`.${layerClass}`)].map((layer) => {
    const point = nearestShown(x, y, pages, layer)
    return { layer, point, distance: Math.hypot(point[0] - x, point[1] - y) }
  })
  const [first, ...others] = near
  if (!first) return undefined
  const { layer, point } = others.reduce((best, one) => (one.distance < best.distance ? one : best), first)
  const place = textPlaceAt(...point)
  return place?.[0] instanceof Text
    ? place
    : endBeside(layer, { x: point[0], y: point[1] }, layer.querySelector(`.${sheetClass}`))
}

/**
 * Keeps a selection where it is while the pointer is between two lines, and begins it at the line beside a press.
 * Nothing stands there, so the browser would take the nearest place in the order of the text, which is often the end of
 * the page.
 *
 * While somebody selects, a sheet lies beneath the text of each page. It can't be selected itself, and stands in the
 * order of the text just where the selection ends: a pointer that meets it between two lines changes nothing, beside a
 * line it selects up to there.
 *
 * Returns what ends it.
 */
export function keepSelectionSteady(pages: HTMLElement): () => void {
  const sheets = new Map<Element, HTMLElement>()
  let pointer: 'up' | 'down' | 'touch' = 'up'
  let drag: Drag | undefined

  function layerOf(node: Node | null | undefined): Element | undefined {
    const element = node instanceof Element ? node : node?.parentElement
    const layer = element?.closest(`.${layerClass}`)
    return layer && pages.contains(layer) ? layer : undefined
  }
  function clear() {
    for (const sheet of sheets.values()) sheet.remove()
    sheets.clear()
  }
  function place() {
    const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
    const home = layerOf(anchorNode)
    if (!anchorNode || !focusNode || !home) return clear()
    const turned = anchorNode.compareDocumentPosition(focusNode)
    const isForward =
      anchorNode === focusNode ? focusOffset! >= anchorOffset! : !!(turned & Node.DOCUMENT_POSITION_FOLLOWING)
    for (const layer of pages.querySelectorAll(`.${layerClass}`)) {
      // An end beside a piece of text, not in it, was found by the sheet that stands there.
      if (focusNode === layer) continue
      let sheet = sheets.get(layer)
      if (!sheet) {
        sheet = Object.assign(document.createElement('div'), { className: sheetClass })
        sheets.set(layer, sheet)
      }
      const piece = layer.contains(focusNode) ? pieceOf(layer, focusNode) : undefined
      if (piece === sheet) continue
      // Pages that the selection hasn't reached yet are entered at their near end.
      const isAfter = !!(home.compareDocumentPosition(layer) & Node.DOCUMENT_POSITION_FOLLOWING)
      const before = piece
        ? focusOffset! > 0 && (isForward || focusOffset === focusNode.textContent!.length)
          ? piece.nextSibling
          : piece
        : isAfter
          ? layer.firstChild
          : null
      if (before !== sheet && (sheet.parentNode !== layer || sheet.nextSibling !== before))
        layer.insertBefore(sheet, before)
    }
  }
  const pieceOf = (layer: Element, node: Node): Node | undefined => {
    let piece: Node | null = node
    while (piece && piece.parentNode !== layer) piece = piece.parentNode
    return piece ?? undefined
  }

  /** The sheet changes nothing by itself. */
  function reachBeside(event: PointerEvent) {
    const layer = layerOf(event.target as Node)
    const sheet = layer && sheets.get(layer)
    if (!sheet || event.target !== sheet) return
    const end = endBeside(layer, event, sheet)
    if (end) getSelection()!.extend(...end)
  }

  const fromCorner = (layer: Element, { clientX, clientY }: PointerEvent): Point => {
    const { left, top } = layer.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }
  const linkOf = (target: EventTarget | null) => (target as Element).closest<HTMLAnchorElement>(`.${pageClass}__link`)
  /** No browser begins a selection on something with an address. */
  let addressed: { readonly link: Element; readonly address: string } | undefined
  function hideAddress(link: Element) {
    addressed = { link, address: link.getAttribute('href')! }
    link.removeAttribute('href')
  }
  function showAddress() {
    addressed?.link.setAttribute('href', addressed.address)
    addressed = undefined
  }
  const press = (event: PointerEvent) => {
    // Links lie above the text that somebody may select from there.
    const link = event.pointerType === 'mouse' ? linkOf(event.target) : null
    const layer = layerOf(link?.closest(`.${pageClass}`)?.querySelector(`.${layerClass}`) ?? (event.target as Node))
    if (event.button !== 0 || !layer) return
    pointer = event.pointerType === 'mouse' ? 'down' : 'touch'
    drag = undefined
    if (pointer !== 'down' || event.shiftKey) return
    // Browsers would drag selected text away, but who presses there selects anew.
    getSelection()?.removeAllRanges()
    // Links and fields above the text would stop the selection.
    pages.dataset.selecting = ''
    const point = fromCorner(layer, event)
    drag = { layer, press: point, pointer: point, isBeside: event.target === layer, isSettled: true }
    if (!link) return
    hideAddress(link)
    const caret = textPlaceAt(event.clientX, event.clientY)
    drag = { ...drag, isOnLink: true, ...(caret && layer.contains(caret[0]) ? { caret } : { isBeside: true }) }
    delete pages.dataset.selecting
  }
  const move = (event: PointerEvent) => {
    if (!drag) return
    if (drag.isOnLink) {
      const { x, y } = fromCorner(drag.layer, event)
      if (Math.hypot(x - drag.press.x, y - drag.press.y) < 4) return
      pages.dataset.selecting = ''
    }
    const { anchorNode, anchorOffset, isCollapsed } = getSelection() ?? {}
    if (drag.isBeside || drag.caret) {
      drag = { ...drag, pointer: fromCorner(drag.layer, event), isSettled: false }
    } else if (anchorNode && isCollapsed) {
      drag = { ...drag, caret: [anchorNode, anchorOffset!], isSettled: false }
    } else drag = undefined // Several clicks select by words or lines.
    if (drag) reachBeside(event)
  }
  /** Browsers begin where the pointer is by now; only a selection that has begun can be given another start. */
  function settleStart() {
    const selection = getSelection()
    if (!drag || drag.isSettled || !selection?.focusNode) return
    const start = drag.caret ?? placeBeside(drag.layer, drag.press, drag.pointer)
    if (!start) return
    drag = { ...drag, isSettled: true }
    const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
    // Without a sheet the browser has guessed where a pointer beside the text is.
    if (focusNode === drag.layer && !sheets.has(drag.layer)) selection.collapse(...start)
    else if (anchorNode !== start[0] || anchorOffset !== start[1])
      selection.setBaseAndExtent(...start, focusNode, focusOffset)
  }
  const lift = () => {
    showAddress()
    // Handles at the ends of a selection are dragged without the page being told.
    if (pointer !== 'down') return
    settleStart()
    pointer = 'up'
    drag = undefined
    delete pages.dataset.selecting
    clear()
  }
  const follow = () => {
    if (pointer === 'up') return
    settleStart()
    place()
  }
  /** Nor are words dragged away that the first move has selected. */
  const stay = (event: DragEvent) => {
    if (pointer === 'down') event.preventDefault()
  }
  pages.addEventListener('pointerdown', press)
  pages.addEventListener('dragstart', stay)
  window.addEventListener('pointermove', move, true)
  window.addEventListener('pointerup', lift, true)
  window.addEventListener('pointercancel', lift, true)
  window.addEventListener('blur', lift)
  // Before anything that measures the selection, which the sheets would widen.
  document.addEventListener('selectionchange', follow, true)
  const leave = keepSelectionInside(
    pages,
    (target) => !!layerOf(target),
    (x, y) => endBesidePages(pages, x, y),
  )
  return () => {
    leave()
    pages.removeEventListener('pointerdown', press)
    pages.removeEventListener('dragstart', stay)
    window.removeEventListener('pointermove', move, true)
    window.removeEventListener('pointerup', lift, true)
    window.removeEventListener('pointercancel', lift, true)
    window.removeEventListener('blur', lift)
    document.removeEventListener('selectionchange', follow, true)
    clear()
  }
}
