import { createOfficePackage, escapeXml10Text } from '@/ooxml'

const wordType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
const wordNamespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'

// oxlint-disable-next-line no-control-regex -- XML has no place for them
const forbidden = /[^\t\u{20}-\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/gu

/** A Word document of plain text: a paragraph for each line, each page on a new one. */
export function writeTextDocx(pages: readonly { readonly text: string }[]): Blob {
  const body = pages.map(({ text }, index) => {
    const lines = text.split('\n').map((line) => escapeXml10Text(line.replaceAll(forbidden, '')))
    const [first = '', ...others] = lines.map((line) => `<w:t xml:space="preserve">${line}</w:t>`)
    const start = index ? `<w:r><w:br w:type="page"/>${first}</w:r>` : `<w:r>${first}</w:r>`
    return [start, ...others.map((line) => `<w:r>${line}</w:r>`)].map((runs) => `<w:p>${runs}</w:p>`).join('')
  })
  const text = `<w:document xmlns:w="${wordNamespace}"><w:body>${body.join('')}<w:sectPr/></w:body></w:document>`
  const part = { path: 'word/document.xml', type: `${wordType}.main+xml`, text }
  return new Blob([createOfficePackage(part, [])], { type: wordType })
}

/**
 * A page's drawing for a zoom of so many device pixels for a CSS pixel at 100 %: thin lines stay at least one device
 * pixel wide.
 */
export function scaleSvgForDevice(svg: string, scale: number): string {
  if (!(scale > 0 && scale <= 64)) throw new RangeError('The scale must be greater than 0 and at most 64.')
  const pixel = 25.4 / 96 / scale
  const rootEnd = svg.indexOf('>')
  const root = svg
    .slice(0, rootEnd)
    .replaceAll(
      / (width|height)="([^"]*)"/g,
      (_, name: string, value: string) => ` ${name}="${round(Number(value) * scale)}"`,
    )
  const lines = / stroke-width="[^"]*" data-w="([^"]*)"(?: data-k="([^"]*)")?/g
  const content = svg.slice(rootEnd).replaceAll(lines, (_, width: string, unit?: string) => {
    return ` stroke-width="${round(Math.max(Number(width), pixel) / (Number(unit) || 1))}"`
  })
  return root + content
}

const round = (value: number) => Number(value.toPrecision(6))
