/** Elements that only show something. Others are left out, their content kept. */
const shownElements = new Set(
  `a abbr article aside b bdi bdo big blockquote br caption center cite code col colgroup dd del details dfn div dl dt em
  figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img input ins kbd li main mark ol p picture pre q rp rt
  ruby s samp section small span strike strong sub summary sup table tbody td tfoot th thead time tr tt u ul var wbr
  audio video source track
  math mrow mi mn mo ms mtext mspace msub msup msubsup munder mover munderover mmultiscripts mprescripts mfrac msqrt
  mroot mtable mtr mtd mlabeledtr mstyle mpadded mphantom menclose merror semantics`.split(/\s+/),
)

/** Elements whose content isn't text of the document either. */
const droppedElements = new Set(
  `script style template noscript iframe frame frameset object embed applet svg link meta base title annotation
  annotation-xml textarea select button form dialog portal`.split(/\s+/),
)

const plainAttributes = new Set(
  `align alt border cellpadding cellspacing class colspan cite color controls datetime dir disabled height lang loop
  open reversed rowspan scope size span start title type valign value width checked
  display mathvariant columnalign rowalign columnlines rowlines frame rowspacing columnspacing form stretchy fence separator
  accent accentunder movablelimits linethickness notation displaystyle scriptlevel largeop lspace rspace`.split(/\s+/),
)

const styleProperties = new Set(
  `color background-color text-align text-decoration text-decoration-line text-indent text-transform font-family
  font-size font-style font-weight line-height letter-spacing white-space vertical-align width height max-width
  max-height min-width border border-collapse border-color border-style border-width border-radius border-top
  border-right border-bottom border-left border-spacing padding padding-top padding-right padding-bottom padding-left
  margin margin-top margin-right margin-bottom margin-left list-style-type float clear`.split(/\s+/),
)

/**
 * The id that an element of the document has on the page. Without a prefix of its own, a heading could pass for one of
 * the page's elements or, since browsers offer elements as global variables by their ids, for a part of the program.
 */
export const shownId = (id: string): string => `markdown-${id}`

/** Adds nothing that runs, loads other documents, or reaches out of the place where it is shown. */
export function sanitizeHtml(html: string): DocumentFragment {
  // A document of its own: nothing in it loads or runs while it is read.
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const fragment = document.createDocumentFragment()
  for (const child of body.childNodes) fragment.append(...cleanNode(child))
  return fragment
}

function cleanNode(node: Node): Node[] {
  if (node.nodeType === Node.TEXT_NODE) return [document.createTextNode(node.textContent ?? '')]
  if (node.nodeType !== Node.ELEMENT_NODE) return []
  const element = node as Element
  const name = element.localName
  if (droppedElements.has(name)) return []
  const children = [...element.childNodes].flatMap(cleanNode)
  const isCheckbox = name === 'input' && element.getAttribute('type') === 'checkbox'
  if (!shownElements.has(name) || (name === 'input' && !isCheckbox)) return children
  const clean = document.createElementNS(element.namespaceURI, name) as HTMLElement
  for (const { name: attribute, value } of element.attributes) copyAttribute(clean, attribute.toLowerCase(), value)
  const style = safeStyle((element as HTMLElement).style)
  if (style) clean.setAttribute('style', style)
  if (isCheckbox) clean.setAttribute('disabled', '')
  if (name === 'a' && /^https?:/i.test(clean.getAttribute('href') ?? '')) {
    clean.setAttribute('target', '_blank')
    clean.setAttribute('rel', 'noopener noreferrer')
  }
  clean.append(...children)
  return [clean]
}

function copyAttribute(element: Element, name: string, value: string): void {
  // Links lead to places that older pages only name.
  if (name === 'id' || (name === 'name' && element.localName === 'a' && !element.id)) {
    if (value) element.id = shownId(value)
    return
  }
  const isKept =
    plainAttributes.has(name) ||
    /^(?:aria|data)-[\w-]+$/.test(name) ||
    (name === 'href' && isSafeLink(value)) ||
    ((name === 'src' || name === 'poster') && isSafeResource(value))
  if (isKept) element.setAttribute(name, value)
}

function protocolOf(address: string): string | undefined {
  // Browsers overlook control characters and blanks in a protocol.
  // oxlint-disable-next-line no-control-regex -- just these
  return /^([a-z][a-z\d+.-]*):/i.exec(address.replaceAll(/[\0-\x20]/g, ''))?.[1]!.toLowerCase()
}

export function isSafeLink(address: string): boolean {
  return [undefined, 'http', 'https', 'mailto', 'tel'].includes(protocolOf(address))
}

function isSafeResource(address: string): boolean {
  const protocol = protocolOf(address)
  if (protocol === 'data') return /^data:(?:image|audio|video)\//i.test(address.trim())
  return [undefined, 'http', 'https', 'blob'].includes(protocol)
}

/** Colours, fonts and boxes, but nothing that could lay one element over others. */
function safeStyle(style: CSSStyleDeclaration | undefined): string {
  if (!style?.length) return ''
  const kept: string[] = []
  for (const property of style) {
    const value = style.getPropertyValue(property)
    const isKnown =
      styleProperties.has(property) || /^border-(?:top|right|bottom|left)-(?:color|style|width)$/.test(property)
    if (isKnown && !/url\(|-\d|expression|var\(|^initial$/i.test(value)) kept.push(`${property}:${value}`)
  }
  return kept.join(';')
}
