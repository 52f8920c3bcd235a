const layerClass = 'qrn-kit-pdf-page-canvas__text-layer'
const sheetClass = 'vornix-pdf-selection-sheet'

/**
 * Keeps a selection where it is while the pointer is between two lines. Nothing stands there, so the browser would take
 * the nearest place in the order of the text, which is often the end of the page.
 *
 * While somebody selects, a sheet lies beneath the text of each page. It can't be selected itself, and stands in the
 * order of the text just where the selection ends: a pointer that meets it changes nothing.
 *
 * Returns what ends it.
 */
export function keepSelectionSteady(pages: HTMLElement): () => void {
  const sheets = new Map<Element, HTMLElement>()
  let pointer: 'up' | 'down' | 'touch' = 'up'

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
        ? isForward && focusOffset! > 0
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

  const press = ({ button, pointerType, target }: PointerEvent) => {
    if (button !== 0 || !layerOf(target as Node)) return
    pointer = pointerType === 'mouse' ? 'down' : 'touch'
  }
  const lift = () => {
    // Handles at the ends of a selection are dragged without the page being told.
    if (pointer !== 'down') return
    pointer = 'up'
    clear()
  }
  const follow = () => {
    if (pointer !== 'up') place()
  }
  pages.addEventListener('pointerdown', press)
  window.addEventListener('pointerup', lift, true)
  window.addEventListener('blur', lift)
  // Before anything that measures the selection, which the sheets would widen.
  document.addEventListener('selectionchange', follow, true)
  return () => {
    pages.removeEventListener('pointerdown', press)
    window.removeEventListener('pointerup', lift, true)
    window.removeEventListener('blur', lift)
    document.removeEventListener('selectionchange', follow, true)
    clear()
  }
}
