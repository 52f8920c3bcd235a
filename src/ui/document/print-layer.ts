import './print-layer.css'

/** In pixels. */
interface PaperSize {
  readonly width: number
  readonly height: number
}

/** The name of a size in `paperRules`, for the style `page` of what lies on it. */
export const paperName = ({ width, height }: PaperSize): string => `paper-${Math.round(width)}-${Math.round(height)}`

/** Stands in the layer itself, so that nothing else is printed while it is there. */
const onlyTheLayer = `
  body > :not(.qrn-kit-print-layer) { display: none !important; }
  html, body { overflow: visible !important; height: auto !important; background: none !important; }`

/** The style sheet of a print layer: each sheet gets paper of its size, and nothing else is printed. */
export function paperRules(sizes: Iterable<PaperSize>): string {
  // Of nearly equal ones the larger: what doesn't fit would take another sheet.
  const sorted = [...sizes].toSorted((a, b) => a.height - b.height || a.width - b.width)
  const named = new Map(sorted.map((size) => [paperName(size), size]))
  const rules = [...named].map(
    ([name, { width, height }]) => `@page ${name} { size: ${width}px ${height}px; margin: 0; }`,
  )
  return `@media print { @page { margin: 0; } ${rules.join(' ')} ${onlyTheLayer} }`
}

export interface DrawnSheet extends PaperSize {
  readonly node: HTMLElement | SVGElement
}

/** Opens the system's print dialog with the sheets that `draw` puts into a layer beside the page's own content. */
export async function printSheets(draw: (layer: HTMLElement) => Promise<readonly DrawnSheet[]>): Promise<void> {
  const layer = document.createElement('div')
  layer.className = 'qrn-kit-print-layer is-hidden'
  document.body.append(layer)
  try {
    const sheets = await draw(layer)
    for (const sheet of sheets) {
      sheet.node.classList.add('qrn-kit-print-layer__sheet')
      sheet.node.style.setProperty('page', paperName(sheet))
    }
    const style = document.createElement('style')
    style.textContent = paperRules(sheets)
    layer.append(style)
    window.print()
  } finally {
    layer.remove()
  }
}

/** The same for plain text, over as many sheets as it takes. */
export function printText(text: string): void {
  const layer = document.createElement('div')
  layer.className = 'qrn-kit-print-layer is-hidden'
  const style = document.createElement('style')
  style.textContent = `@media print { @page { margin: 18mm; } ${onlyTheLayer} }`
  const page = document.createElement('pre')
  page.className = 'qrn-kit-print-layer__text'
  page.textContent = text
  layer.append(style, page)
  document.body.append(layer)
  try {
    window.print()
  } finally {
    layer.remove()
  }
}
