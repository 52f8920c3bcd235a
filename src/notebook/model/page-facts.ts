import type { ImageElement, NotebookDocument, NotebookElement, NotebookLayer, NotebookPage } from './records'

/*
 * Texts and totals are made once for each record, when it first appears: a stroke on a full page costs its own points,
 * not the page's.
 */

const elementTexts = new WeakMap<NotebookElement, string>()

/** The element's JSON text. */
export function elementText(element: NotebookElement): string {
  let text = elementTexts.get(element)
  if (text === undefined) elementTexts.set(element, (text = JSON.stringify(element)))
  return text
}

/** What a page adds to the limits of its notebook. */
export interface PageFacts {
  /** Length of the page's JSON text in bytes. */
  readonly bytes: number
  readonly elements: number
  /** Points of strokes, and of erasures. */
  readonly strokePoints: number
  readonly erasurePoints: number
  /** Every id on the page, its own included. */
  readonly ids: ReadonlySet<string>
  /** Addresses of its pictures: the background's first, then by layer and element. */
  readonly pictures: readonly string[]
}

export function utf8Length(text: string): number {
  // oxlint-disable-next-line no-control-regex -- plain texts are the rule and need no second look
  return /^[\x00-\x7f]*$/.test(text) ? text.length : new TextEncoder().encode(text).length
}

const elementBytes = new WeakMap<NotebookElement, number>()

export function bytesOfElement(element: NotebookElement): number {
  let bytes = elementBytes.get(element)
  if (bytes === undefined) elementBytes.set(element, (bytes = utf8Length(elementText(element))))
  return bytes
}

export const picturesOf = (page: NotebookPage): ImageElement[] => [
  ...(page.background ? [page.background] : []),
  ...page.layers.flatMap(({ elements }) => elements.filter((element) => element.kind === 'image')),
]

function textWith(own: object, name: string, items: readonly string[]): string {
  return `${JSON.stringify(own).slice(0, -1)},${JSON.stringify(name)}:[${items.join(',')}]}`
}

/** JSON text of a page; `textOf` may give other texts for its elements. */
export function pageText(page: NotebookPage, textOf: (element: NotebookElement) => string = elementText): string {
  const { layers, background, ...own } = page
  const layerTexts = layers.map(({ elements, ...layer }: NotebookLayer) =>
    textWith(layer, 'elements', elements.map(textOf)),
  )
  const text = textWith(own, 'layers', layerTexts)
  return background ? `${text.slice(0, -1)},"background":${textOf(background)}}` : text
}

export function notebookText(notebook: NotebookDocument): string {
  const { pages, ...own } = notebook
  return textWith(
    own,
    'pages',
    pages.map((page) => pageText(page)),
  )
}

/** Length of the page's text without its elements. */
export function frameBytes(page: NotebookPage): number {
  const { layers, ...own } = { ...page, background: undefined }
  const frames = layers.map(({ elements, ...layer }) => ({ ...layer, elements: elements.length }))
  return utf8Length(JSON.stringify([own, frames]))
}

export const elementsEqual = (a: NotebookElement, b: NotebookElement): boolean =>
  a === b || elementText(a) === elementText(b)
