import type { FindBrush } from './brushes/brush'
import { NotebookFailure } from './failure'
import {
  createNotebookPage,
  type ImageElement,
  type LayerDraft,
  newNotebookId,
  NOTEBOOK_LIMITS,
  type NotebookDocument,
  type NotebookElement,
  type NotebookPage,
  type PageDraft,
} from './records'
import { checkPage, validateNotebook } from './validate'

/** How each page, layer, element, tape and area begins. No text and no element has this within. */
const RECORD = '{"id":"'
/** So many records may a page hold before its layers. */
const MOST_OWN = NOTEBOOK_LIMITS.tapes + NOTEBOOK_LIMITS.scenes + 1

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The element with which the text begins, whatever follows. Lines no longer follow shapes, which may be lost. */
function elementOf(text: string): NotebookElement | undefined {
  let depth = 0
  for (const { 0: token, index } of text.matchAll(/"(?:[^"\\]|\\.)*"|[{}]/g)) {
    if (token === '{') depth++
    if (token !== '}' || --depth) continue
    const found = parsed(text.slice(0, index + 1)) as (NotebookElement & { connector?: unknown }) | undefined
    if (!found?.kind) return undefined
    const { connector: _, ...element } = found
    return { ...element, id: newNotebookId() }
  }
  return undefined
}

/** The page whose layers begin where the last of these pieces ends. Those before its beginning belong to nothing. */
function pageOf(pieces: readonly string[]): NotebookPage | undefined {
  for (let start = Math.max(0, pieces.length - MOST_OWN); start < pieces.length; start++) {
    const page = parsed(`${pieces.slice(start).join('')}]}`) as NotebookPage | undefined
    if (page) return { ...page, id: newNotebookId() }
  }
  return undefined
}

/** What is whole in the text of a notebook that was cut off or has wrong letters. */
export function readDamagedNotebook(text: string, findBrush: FindBrush): NotebookDocument {
  const isSound = (page: NotebookPage) => {
    try {
      checkPage(page, findBrush)
      return true
    } catch (error) {
      if (error instanceof NotebookFailure && error.code === 'MissingBrush') throw error
      return false
    }
  }
  const [head = '', ...rests] = text.split(RECORD)
  const pages: PageDraft[] = []
  let unplaced: string[] = []
  let isBackground = false
  for (const rest of rests) {
    const piece = RECORD + rest
    const page = pages.at(-1)
    const blank = createNotebookPage()
    const { layers } = blank
    const layerText = /^.*?"elements":\[/s.exec(piece)?.[0]
    if (piece.endsWith('"layers":[')) {
      const own = pageOf([...unplaced, piece])
      pages.push({ ...(own && isSound({ ...own, layers }) ? own : blank), layers: [] })
      unplaced = []
    } else if (page && layerText) {
      const layer = parsed(`${layerText}]}`) as LayerDraft | undefined
      const own = layer && { ...layer, id: newNotebookId() }
      page.layers.push(own && isSound({ ...page, layers: [own] }) ? own : { ...layers[0]!, elements: [] })
    } else {
      const element = page && elementOf(piece)
      if (!element) unplaced.push(piece)
      else if (isBackground) {
        const background = element as ImageElement
        if (isSound({ ...page, background, layers })) page.background = background
      } else if (isSound({ ...page, layers: [{ ...layers[0]!, elements: [element] }] })) {
        if (!page.layers.length) page.layers.push({ ...layers[0]!, elements: [] })
        page.layers.at(-1)!.elements.push(element)
      }
    }
    isBackground = piece.endsWith('"background":')
  }
  const title = parsed(/"title":("(?:[^"\\]|\\.)*")/.exec(head)?.[1] ?? '') ?? ''
  const whole = pages.map((page) => (page.layers.length ? page : { ...page, layers: createNotebookPage().layers }))
  return validateNotebook({ format: 'vornhall-notebook', version: 1, title, pages: whole }, findBrush)
}
