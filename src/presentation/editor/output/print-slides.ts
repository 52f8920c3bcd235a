import type { PptxDocument } from '../../model'
import type { PartCache } from '../../render'
import { drawSlides } from './drawn-slides'
import './print-slides.css'

/** Opens the system's print dialog with one slide on each sheet. */
export async function printSlides(deck: PptxDocument, parts: PartCache): Promise<void> {
  const { width, height } = deck.slideSize
  const layer = document.createElement('div')
  layer.className = 'qrn-kit-pptx-print-layer'
  const style = document.createElement('style')
  style.textContent = `@media print { @page { size: ${width}px ${height}px; margin: 0; } }`
  layer.append(style)
  document.body.append(layer)
  try {
    await drawSlides(deck, parts, layer)
    window.print()
  } finally {
    layer.remove()
  }
}
