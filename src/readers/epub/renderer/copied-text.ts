/*
 * What is copied out of a book looks as its publisher made it: the colours, fonts and sizes that somebody reads it in are
 * no part of it, and its pictures come along.
 */

/** Their items and cells mean nothing without them. */
const WHOLE = 'ul, ol, dl, table'
/** These are empty for a reason. */
const EMPTY = 'img, br, hr, th, td'
/** They are bold or slanted by themselves. */
const BY_NAME = 'h1, h2, h3, h4, h5, h6, th, b, strong, i, em, cite, dfn, address'
const ATTRIBUTES = ['colspan', 'rowspan', 'start', 'type', 'value', 'dir', 'lang', 'alt']

const isOpaque = (color: string) => color !== 'transparent' && !/(?:,|\/) ?0\)$/.test(color)

/** The styles that the book gives an element, unless its place or name gives them, too. */
function ownLook(element: Element, around: CSSStyleDeclaration): string {
  const style = element.ownerDocument.defaultView!.getComputedStyle(element)
  const look: Record<string, string> = {}
  const isNamed = element.matches(BY_NAME)
  if (!isNamed && style.fontWeight !== around.fontWeight) look['font-weight'] = style.fontWeight
  if (!isNamed && style.fontStyle !== around.fontStyle) look['font-style'] = style.fontStyle
  const isLink = element.closest('a[href]') !== null
  const line = isLink ? undefined : /underline|line-through/.exec(style.textDecorationLine)?.[0]
  if (line) look['text-decoration'] = line
  if (!isLink && style.color !== around.color) look.color = style.color
  if (isOpaque(style.backgroundColor)) look['background-color'] = style.backgroundColor
  if (/^(?:super|sub)$/.test(style.verticalAlign)) look['vertical-align'] = style.verticalAlign
  const isBlock = !style.display.startsWith('inline')
  if (isBlock && /^(?:center|right|end)$/.test(style.textAlign)) look['text-align'] = style.textAlign
  return Object.entries(look)
    .map(([name, value]) => `${name}: ${value}`)
    .join('; ')
}

/** The chosen part of a chapter as HTML. `bytesOf` gives a picture's address with its bytes in it. */
export function copiedText(range: Range, bytesOf: (address: string) => string | undefined): string {
  const { startContainer, endContainer, commonAncestorContainer } = range
  const page = startContainer.ownerDocument!
  const styleOf = (element: Element) => page.defaultView!.getComputedStyle(element)

  function picture(shown: Element, address: string | null): Element | undefined {
    const src = address && (/^data:/i.test(address) ? address : bytesOf(address))
    if (!src) return undefined
    const image = page.createElement('img')
    const { width, height } = shown.getBoundingClientRect()
    image.setAttribute('src', src)
    image.setAttribute('alt', shown.getAttribute('alt') ?? '')
    image.setAttribute('width', String(Math.round(width)))
    image.setAttribute('height', String(Math.round(height)))
    return image
  }

  function copy(node: Node): Node | undefined {
    if (!range.intersectsNode(node)) return undefined
    if (node.nodeType === Node.TEXT_NODE) {
      const { data } = node as Text
      const end = node === endContainer ? range.endOffset : data.length
      return page.createTextNode(data.slice(node === startContainer ? range.startOffset : 0, end))
    }
    if (node.nodeType !== Node.ELEMENT_NODE) return undefined
    const element = node as Element
    const { localName } = element
    if (styleOf(element).display === 'none') return undefined
    if (localName === 'math') return element.cloneNode(true)
    if (localName === 'img') return picture(element, element.getAttribute('src'))
    if (localName === 'svg') return picture(element, element.querySelector('image')?.getAttribute('href') ?? null)
    const made = page.createElement(localName)
    for (const name of ATTRIBUTES) {
      const value = element.getAttribute(name)
      if (value !== null) made.setAttribute(name, value)
    }
    const target = localName === 'a' ? element.getAttribute('href') : null
    if (target && /^(?:https?|mailto):/i.test(target)) made.setAttribute('href', target)
    const look = ownLook(element, styleOf(element.parentElement ?? element))
    if (look) made.setAttribute('style', look)
    made.append(...copies(element))
    return made.matches(EMPTY) || made.textContent !== '' || made.querySelector(EMPTY) ? made : undefined
  }
  const copies = (parent: Node) => [...parent.childNodes].flatMap((child) => copy(child) ?? [])

  // Words keep the emphasis around them, but a few of them are no heading or item.
  let top = commonAncestorContainer as Element
  const isPart = () => styleOf(top).display.startsWith('inline') || top.matches('thead, tbody, tfoot, tr')
  while (top.nodeType !== Node.ELEMENT_NODE || (top !== page.body && isPart())) top = top.parentElement!
  const isWhole = top.matches(WHOLE) || (top.matches('pre') && range.toString().includes('\n'))
  const copied = page.createElement('div')
  copied.append(...(isWhole ? [copy(top) ?? ''] : copies(top)))
  return copied.innerHTML
}
