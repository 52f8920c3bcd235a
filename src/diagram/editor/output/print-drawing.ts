import type { VsdxPage } from '../../model'
import { drawPages } from './drawn-pages'
import './print-drawing.css'

/** Opens the system's print dialog with each page on a sheet of its size. */
export async function printDrawing(pages: readonly VsdxPage[]): Promise<void> {
  const layer = document.createElement('div')
  layer.className = 'qrn-kit-vsdx-print-layer'
  document.body.append(layer)
  try {
    const drawn = await drawPages(pages, layer)
    const style = document.createElement('style')
    const sheets = drawn.map(({ page: { width, height }, svg }, index) => {
      svg.style.setProperty('page', `vsdx-${index}`)
      return `@page vsdx-${index} { size: ${width}px ${height}px; margin: 0; }`
    })
    style.textContent = `@media print { ${sheets.join(' ')} }`
    layer.append(style)
    window.print()
  } finally {
    layer.remove()
  }
}
