import type { TextPoint } from './text-dom'

/** A stretch of pasted text that looks different, by its places in that text. */
export interface TextMark {
  readonly start: number
  readonly end: number
  readonly fields: Readonly<Record<string, unknown>>
}

export interface MarkedText {
  /** Line feeds end paragraphs, vertical tabs break lines. */
  readonly text: string
  readonly marks: readonly TextMark[]
  readonly listItems?: readonly ListItem[]
}

/** A paragraph that is an item of a list; levels count from 0. */
export interface ListItem {
  readonly paragraphIndex: number
  readonly level: number
  readonly isNumbered: boolean
}

const BLOCKS = 'address,article,blockquote,dd,div,dl,dt,h1,h2,h3,h4,h5,h6,li,ol,p,pre,section,table,tr,ul'

interface Look {
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strike?: boolean
  readonly hyperlink?: string
}

function lookOf(node: Element, outer: Look): Look {
  const { fontWeight, fontStyle, textDecorationLine, textDecoration } = (node as HTMLElement).style ?? {}
  const name = node.localName
  const line = `${textDecorationLine ?? ''} ${textDecoration ?? ''}`
  const address = name === 'a' ? node.getAttribute('href') : null
  const isBold = fontWeight ? fontWeight === 'bold' || Number(fontWeight) >= 600 : /^(?:b|strong|h[1-6])$/.test(name)
  return {
    ...outer,
    // What is set to normal inside bold text is not bold.
    ...((isBold || fontWeight) && { bold: isBold }),
    ...((fontStyle || /^(?:i|em)$/.test(name)) && { italic: fontStyle ? fontStyle === 'italic' : true }),
    ...((line.includes('underline') || name === 'u') && { underline: true }),
    ...((line.includes('line-through') || /^(?:s|del|strike)$/.test(name)) && { strike: true }),
    ...(address && /^(?:https?|mailto|tel):/i.test(address) && { hyperlink: address }),
  }
}

/** Lists of web pages, and those that word processors write as paragraphs with the marker in the text. */
function listItemOf(node: Element): Omit<ListItem, 'paragraphIndex'> | undefined {
  const written = /mso-list\s*:[^;]*\blevel(\d)/i.exec(node.getAttribute('style') ?? '')
  if (written) {
    const marker = node.querySelector('[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i]')?.textContent ?? ''
    return { level: Math.min(8, Number(written[1]) - 1), isNumbered: /^\s*\(?[\da-z]+[.)]/i.test(marker) }
  }
  if (node.localName !== 'li') return undefined
  let depth = 0
  for (let list = node.parentElement; list; list = list.parentElement) if (list.matches('ul, ol')) depth++
  const level = (Number(node.getAttribute('aria-level')) || depth) - 1
  const { listStyleType } = (node as HTMLElement).style
  const isNumbered = node.parentElement?.localName === 'ol' || /decimal|alpha|latin|roman/.test(listStyleType)
  return { level: Math.min(8, Math.max(0, level)), isNumbered }
}

/** Text from another place: it keeps emphasis and links, and takes everything else from where it is put. */
export function readPastedHtml(html: string): MarkedText {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  let text = ''
  const marks: TextMark[] = []
  const listItems: ListItem[] = []
  const endParagraph = () => {
    text = text.replace(/ +$/, '')
    if (text !== '' && !text.endsWith('\n')) text += '\n'
  }
  const visit = (parent: Node, look: Look, isPlain: boolean) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) {
        const isAtStart = text === '' || /[\n\v ]$/.test(text)
        const words = isPlain ? node.data.replaceAll('\r\n', '\n') : node.data.replaceAll(/[\t\n\r ]+/g, ' ')
        const shown = isAtStart && !isPlain ? words.replace(/^ /, '') : words
        const fields = Object.fromEntries(Object.entries(look).filter(([, value]) => value))
        if (shown && Object.keys(fields).length)
          marks.push({ start: text.length, end: text.length + shown.length, fields })
        text += shown
      } else if (node instanceof Element) {
        if (/^(?:style|script|head|title|meta)$/.test(node.localName) || node.getAttribute('aria-hidden') === 'true')
          continue
        // The marker of a list that a word processor wrote into its text.
        if (/mso-list\s*:\s*ignore/i.test(node.getAttribute('style') ?? '')) continue
        if (node.localName === 'br') {
          text += '\v'
          continue
        }
        const isBlock = node.matches(BLOCKS)
        if (isBlock) endParagraph()
        const item = listItemOf(node)
        if (item) listItems.push({ paragraphIndex: text.split('\n').length - 1, ...item })
        const keepsBlanks =
          isPlain || (node as HTMLElement).style?.whiteSpace.startsWith('pre') || node.localName === 'pre'
        visit(node, lookOf(node, look), keepsBlanks)
        if (isBlock) endParagraph()
      }
    }
  }
  visit(body, {}, false)
  const whole = text.replace(/[\n\v ]+$/, '')
  return {
    text: whole,
    marks: marks.filter(({ start }) => start < whole.length),
    ...(listItems.length > 0 && { listItems }),
  }
}

/** The marks as ranges of a text into which theirs was put at a place. */
export function markedRanges({ text, marks }: MarkedText, at: TextPoint) {
  return marks.map(({ start, end, fields }) => {
    const ranges: { paragraphIndex: number; startOffset: number; endOffset: number }[] = []
    let position = 0
    for (const [index, line] of text.split('\n').entries()) {
      const [from, to] = [Math.max(start, position), Math.min(end, position + line.length)]
      const shift = (index === 0 ? at.offset : 0) - position
      if (from < to) {
        ranges.push({ paragraphIndex: at.paragraph + index, startOffset: from + shift, endOffset: to + shift })
      }
      position += line.length + 1
    }
    return { ranges, fields }
  })
}
