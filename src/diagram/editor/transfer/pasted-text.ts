import { normalizeHexColor } from '@/ui/base'
import { EQUATION_ATTRIBUTE } from '@/text/equations'
import {
  darkenLetters,
  makeWrittenLists,
  markOfItem,
  unwrapPlain,
  writeOutEquations,
  writeOutLines,
  writeOutPage,
} from '@/ui/canvas'
import type { VsdxTextRun } from '../../model'

type Format = NonNullable<VsdxTextRun['format']>

/** Code editors copy HTML only to colour it: their plain text keeps more. */
const EMPHASIS = 'b, strong, i, em, u, s, del, sub, sup, li, h1, h2, h3, h4, h5, h6'
const BLOCKS = /^(?:address|article|blockquote|dd|div|dl|dt|h[1-6]|li|ol|p|pre|section|table|tr|ul)$/
const UNWANTED = 'script, style, iframe, object, embed, svg, math, form'

/** Whether a weight of letters is that of bold ones; nothing where none is given. */
export const isBoldWeight = (weight: string): boolean | undefined =>
  weight ? weight.startsWith('bold') || Number(weight) >= 600 : undefined

/** Many programs say by styles alone how letters look. */
function styledFormat({ style }: HTMLElement): Format {
  const { fontWeight, fontStyle, textDecorationLine: line, verticalAlign } = style
  const bold = isBoldWeight(fontWeight)
  return {
    ...(bold !== undefined && { bold }),
    ...(fontStyle && { italic: /^(?:italic|oblique)/.test(fontStyle) }),
    ...(line.includes('underline') && { underline: 'single' as const }),
    ...(line.includes('line-through') && { strikethrough: true }),
    ...(verticalAlign === 'sub' && { position: 'subscript' as const }),
    ...(verticalAlign === 'super' && { position: 'superscript' as const }),
  }
}

const hasStyledEmphasis = (body: HTMLElement) =>
  [...body.querySelectorAll<HTMLElement>('[style]')].some((one) => Object.values(styledFormat(one)).some(Boolean))

function formatOf(element: Element, around: Format): Format {
  const { localName } = element
  const color = normalizeHexColor((element as HTMLElement).style?.color ?? '')
  return {
    ...around,
    ...(color && color !== '#000000' && { color }),
    ...(localName === 'sub' && { position: 'subscript' as const }),
    ...(localName === 'sup' && { position: 'superscript' as const }),
    ...(/^(?:b|strong|th|h[1-6])$/.test(localName) && { bold: true }),
    ...(/^(?:i|em)$/.test(localName) && { italic: true }),
    ...(localName === 'u' && { underline: 'single' as const }),
    ...(/^(?:s|del|strike)$/.test(localName) && { strikethrough: true }),
    ...(element instanceof HTMLElement && styledFormat(element)),
  }
}

/** Said outright: other programs go on with the look of the run before. */
const PLAIN: Format = { bold: false, italic: false }

/** Before an item of a list, by which people know it as one. */
function markerOf(item: Element): string {
  let depth = -1
  for (let list = item.parentElement; list; list = list.parentElement) if (list.matches('ul, ol')) depth++
  return `${'    '.repeat(Math.max(0, depth))}${markOfItem(item)}`
}

/**
 * Copied text with its emphasis and the markers of its lists; nothing when its plain text says as much. `isPart`: there is no
 * plain text of it alone.
 */
export function emphasizedText(html: string, isPart = false): readonly VsdxTextRun[] | undefined {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  unwrapPlain(body)
  makeWrittenLists(body)
  const hasEquations = body.querySelector(`math, [${EQUATION_ATTRIBUTE}]`) !== null
  writeOutEquations(body)
  writeOutPage(body)
  darkenLetters(body, () => false)
  writeOutLines(body)
  for (const element of body.querySelectorAll(UNWANTED)) element.remove()
  const isCode = body.querySelector('pre, [style*="white-space: pre;"]') !== null
  if (!isPart && !hasEquations && !body.querySelector(EMPHASIS) && (isCode || !hasStyledEmphasis(body)))
    return undefined
  const runs: { text: string; format: Format }[] = []
  // The words of an item stand beside its marker, also when they are a paragraph of their own.
  let isBehindMarker = false
  const isAtStart = () => isBehindMarker || /(?:^|\n)$/.test(runs.at(-1)?.text ?? '')
  const add = (text: string, format: Format) => {
    if (text) isBehindMarker = false
    const last = runs.at(-1)
    if (last && JSON.stringify(last.format) === JSON.stringify(format)) last.text += text
    else if (text) runs.push({ text, format })
  }
  const endLine = () => isAtStart() || add('\n', runs.at(-1)!.format)
  const visit = (parent: Element, format: Format) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) {
        const text = node.data.replaceAll(/[ \t\r\n\f]+/g, ' ')
        add(isAtStart() ? text.replace(/^ /, '') : text, format)
      } else if (node instanceof Element && node.localName === 'br') add('\n', format)
      else if (node instanceof Element) {
        const isBlock = BLOCKS.test(node.localName)
        if (isBlock) endLine()
        if (node.localName === 'li') {
          add(markerOf(node), format)
          isBehindMarker = true
        }
        visit(node, formatOf(node, format))
        if (node.localName === 'li') isBehindMarker = false
        if (isBlock) endLine()
      }
    }
  }
  visit(body, PLAIN)
  const last = runs.at(-1)
  if (last) last.text = last.text.trimEnd()
  const said = runs.filter(({ text }) => text)
  return said.length ? said : undefined
}
