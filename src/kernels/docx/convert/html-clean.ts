/*
 * Writes a page anew from its parsed tree, with only the elements and attributes listed here. An
 * element meets one of three fates: it is dropped with its content, it gives way to its content,
 * or it is written with the attributes that pass. As the output is built from the tree and not cut
 * from the source, its tags come out closed and its text escaped.
 */
import { escapeHtml } from '@/ooxml'
import { safeLinkTarget } from '@/word/model'
import { type HtmlElement, type HtmlNode, parseHtml } from './html-tree'

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '))

/** What may stand in a preview. Of others the content stays. */
const ELEMENTS = words(
  'html head body title style a abbr address article aside b bdi bdo big blockquote br caption center cite code col ' +
    'colgroup dd del dfn dir div dl dt em figcaption figure font footer h1 h2 h3 h4 h5 h6 header hr i img ins kbd li main ' +
    'mark menu nav ol p pre q rp rt ruby s samp section small span strike strong sub sup table tbody td tfoot th thead ' +
    'time tr tt u ul var wbr',
)

/** These go with all that they hold. */
const DROPPED = words(
  'script noscript template iframe frame frameset object embed applet param link meta base form input button select ' +
    'textarea audio video source track canvas svg math noembed noframes xmp',
)

/**
 * The attributes style, href and src are absent, because their values decide and not their names.
 */
const ATTRIBUTES = words(
  'align alt bgcolor border cellpadding cellspacing class color colspan dir face height id lang name nowrap rowspan size ' +
    'span start summary title type valign value width',
)

const EMPTY = words('br col hr img wbr')

/** Rules that fetch something, or that old browsers run. */
const UNSAFE_STYLE = /url\s*\(|image-set|expression|@import|behavior|-moz-binding|javascript:|<|\\/i

/** HTML without anything that runs, fetches or submits. Pictures stay when their data stands in the page itself. */
export function cleanHtml(source: string): string {
  return parseHtml(source).children.map(write).join('')
}

function write(node: HtmlNode): string {
  // The parser has resolved the character references, so the text must be escaped again.
  if (typeof node === 'string') return escapeHtml(node)
  const { name, children } = node
  if (DROPPED.has(name)) return ''
  if (name === 'style') {
    // The parser leaves style rules undecoded, so they are written without escaping. One match
    // drops the whole sheet.
    const rules = children.join('')
    return UNSAFE_STYLE.test(rules) ? '' : `<style>${rules}</style>`
  }
  const inner = children.map(write).join('')
  if (!ELEMENTS.has(name)) return inner
  const start = `<${name}${writeAttributes(node)}>`
  return EMPTY.has(name) ? start : `${start}${inner}</${name}>`
}

function writeAttributes({ name, attributes }: HtmlElement): string {
  return Object.entries(attributes)
    .map(([key, value]) => {
      // Names that no case mentions, such as onclick, end at the list and fall away.
      const isKept =
        key === 'style'
          ? !UNSAFE_STYLE.test(value)
          : key === 'href'
            ? name === 'a' && safeLinkTarget({ url: value }) !== undefined
            : key === 'src'
              ? name === 'img' && /^data:image\/(?:png|gif|jpeg|webp|bmp);/i.test(value)
              : ATTRIBUTES.has(key)
      return isKept ? ` ${key}="${escapeHtml(value)}"` : ''
    })
    .join('')
}
