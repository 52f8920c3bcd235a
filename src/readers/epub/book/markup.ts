export const xhtmlNamespace = 'http://www.w3.org/1999/xhtml'

/**
 * For the document types of XHTML the browser first learns the names of all letters, which takes longer than reading
 * most chapters. Only a text that has such names needs that.
 */
const withoutIdleDoctype = (text: string): string =>
  /&(?!#|(?:amp|lt|gt|quot|apos);)/.test(text) ? text : text.replace(/<!DOCTYPE[^[>]*>/i, '')

export const damagedChapter = (message: string): Error => Object.assign(new Error(message), { code: 'DamagedChapter' })

/** Web pages know no end within a tag: what follows would belong to the empty element, after a title the whole chapter. */
const withEndTags = (text: string): string =>
  text.replaceAll(
    /<(?!(?:area|base|br|col|embed|hr|img|input|link|meta|param|source|track|wbr)[\s/])([\w:.-]+)((?:\s[^<>]*)?)\/>/gi,
    '<$1$2></$1>',
  )

/** Chapters with faults in their markup are read as a web page would be. */
export function parseEpubMarkup(text: string, type: DOMParserSupportedType = 'application/xml'): Document {
  const source = text.replace(/^\uFEFF/, '')
  const document = new DOMParser().parseFromString(type === 'text/html' ? source : withoutIdleDoctype(source), type)
  if (type === 'text/html' || !document.querySelector('parsererror')) return document
  if (type === 'application/xhtml+xml') return new DOMParser().parseFromString(withEndTags(source), 'text/html')
  throw damagedChapter('The EPUB package document is not well-formed XML.')
}
