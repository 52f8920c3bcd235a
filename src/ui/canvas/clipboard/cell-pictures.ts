/**
 * Puts the pictures of tables behind them, for cells that hold none. A table that says nothing else was there to arrange
 * them, and goes.
 */
export function takePicturesOut(page: ParentNode): void {
  for (const table of page.querySelectorAll('table')) {
    const pictures = table.parentElement?.closest('table') ? [] : table.querySelectorAll('img[src^="data:image/" i]')
    if (!pictures.length) continue
    const behind = table.ownerDocument.createElement('div')
    behind.append(...pictures)
    table.after(behind)
    if (!table.textContent.trim()) table.remove()
  }
}
