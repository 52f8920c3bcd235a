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

/**
 * A long text in parts. Numbers stand for texts of a list beside it: undo states repeat nearly every stroke, and a text
 * that crosses to a worker is copied each time it appears.
 */
export type TextParts = readonly (string | number)[]

/** Texts of elements that several long texts refer to. */
export class SharedTexts {
  readonly texts: string[] = []
  private readonly numbers = new Map<NotebookElement, number>()

  numberOf(element: NotebookElement): number {
    let number = this.numbers.get(element)
    if (number === undefined) this.numbers.set(element, (number = this.texts.push(elementText(element)) - 1))
    return number
  }
}

export const joinParts = (parts: TextParts, shared: readonly string[]): string =>
  parts.map((part) => (typeof part === 'number' ? shared[part]! : part)).join('')

/** Items of a list with commas between them. */
function listed<Item, Part>(items: readonly Item[], partsOf: (item: Item) => readonly Part[]): (string | Part)[] {
  const parts: (string | Part)[] = []
  for (const [index, item] of items.entries()) {
    if (index) parts.push(',')
    for (const part of partsOf(item)) parts.push(part)
  }
  return parts
}

/** JSON of a record with a list that is given in parts. */
const recordParts = <Part>(own: object, name: string, items: readonly Part[]): (string | Part)[] => [
  `${JSON.stringify(own).slice(0, -1)},"${name}":[`,
  ...items,
  ']}',
]

/** JSON text of a page; the caller says what stands for each element. */
export function pageParts<Part>(
  page: NotebookPage,
  partOf: (element: NotebookElement) => Part,
): readonly (string | Part)[] {
  const { layers, background, ...own } = page
  const layerParts = ({ elements, ...layer }: NotebookLayer) =>
    recordParts(
      layer,
      'elements',
      listed(elements, (element) => [partOf(element)]),
    )
  const parts = recordParts(own, 'layers', listed(layers, layerParts))
  return background ? [...parts.slice(0, -1), '],"background":', partOf(background), '}'] : parts
}

export const pageText = (page: NotebookPage): string => pageParts(page, (element) => JSON.stringify(element)).join('')

/** JSON text of a notebook around those of its pages, whatever holds them. */
export const notebookParts = <PageText>(
  notebook: NotebookDocument,
  pages: readonly PageText[],
): (string | PageText)[] =>
  recordParts(
    { ...notebook, pages: undefined },
    'pages',
    listed(pages, (page) => [page]),
  )

/** Length of the page's text without its elements. */
export function frameBytes(page: NotebookPage): number {
  const { layers, ...own } = { ...page, background: undefined }
  const frames = layers.map(({ elements, ...layer }) => ({ ...layer, elements: elements.length }))
  return utf8Length(JSON.stringify([own, frames]))
}

export const elementsEqual = (a: NotebookElement, b: NotebookElement): boolean =>
  a === b || elementText(a) === elementText(b)
