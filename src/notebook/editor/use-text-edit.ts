import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import {
  type Box,
  elementsBounds,
  isInfiniteBoard,
  newNotebookId,
  type NotebookPage,
  type Point,
  type TextElement,
  visibleElements,
} from '../model'
import { breakLines, joinLines, letterAt, textSize } from '../render'
import { addToPage, changeElements } from './page-commands'
import type { OpenNotebook } from './use-notebook'

interface TextEdit extends Pick<TextElement, 'id' | 'x' | 'y' | 'text' | 'size' | 'color' | 'font'> {
  readonly pageId: string
  readonly isNew: boolean
  /** How wide its lines may get before they leave the sheet, in page points. */
  readonly room: number
  /** Before which letter typing begins. */
  readonly caret: number
  /** Where a new text was begun. */
  readonly start?: Point
}

/** Sizes of letters that are offered, in page points. */
const SIZES = [8, 10, 12, 14, 16, 20, 24, 28, 36, 48, 64, 96, 144, 200]

/** Until a typed text becomes part of the notebook, which is kept for a crash, in milliseconds. */
const PAUSE = 1000
const LONGEST_WAIT = 10_000

/** Beside the edge a few letters still stand next to each other. */
const roomAt = (page: NotebookPage, x: number, size: number) => Math.max(page.width - x - size, size * 3)

/** The same place in a text that lacks some of the line breaks. */
function placeIn(joined: string, text: string, letter: number): number {
  let place = 0
  for (const sign of text.slice(0, letter)) if (joined.startsWith(sign, place)) place += sign.length
  return place
}

/** What stays free around a pasted text, in page points. */
const PASTE_MARGIN = 24
/** So wide is what is free beside all that is written, at least, where a pasted text comes to stand there. */
const LEAST_ROOM = 240

/** In the part of a page that is seen: below what is written there, else beside it, else over it. */
export function placeOfPasted(page: NotebookPage, seen: Box): Point {
  const isBoard = isInfiniteBoard(page)
  const [left, top] = isBoard ? [seen.x, seen.y] : [Math.max(0, seen.x), Math.max(0, seen.y)]
  const [right, bottom] = [seen.x + seen.width, seen.y + seen.height]
  const inView = visibleElements(page).filter((element) => {
    const { x, y, width, height } = elementsBounds([element])!
    return x < right && x + width > left && y < bottom && y + height > top
  })
  const written = elementsBounds(inView)
  const [beside, below] = written ? [written.x + written.width, written.y + written.height] : [left, top]
  const hasRoomBelow = below + 3 * PASTE_MARGIN < bottom
  const isBeside = !hasRoomBelow && beside + LEAST_ROOM < (isBoard ? right : Math.min(right, page.width))
  return { x: (isBeside ? beside : left) + PASTE_MARGIN, y: (hasRoomBelow ? below : top) + PASTE_MARGIN }
}

/** The text that is being typed on the page. It becomes part of the notebook in each pause, and when typing ends. */
export function useTextEdit(notebook: OpenNotebook, refuseHidden: () => void) {
  const edit = shallowRef<TextEdit>()
  /** That of new texts: the one that was chosen last. */
  let usualSize = 16

  /** `words` are those that a new text begins with; on a board, their lines end at `boardRoom`. */
  function open(point: Point, element: TextElement | undefined, color: string, words = '', boardRoom = Infinity) {
    settle()
    const { value: page } = notebook.page
    if (!page) return
    const { x, y } = point
    const written = element ?? { id: newNotebookId(), x, y, text: '', size: usualSize, color }
    const room = isInfiniteBoard(page) ? boardRoom : roomAt(page, written.x, written.size)
    const begun = element ? {} : { start: { x, y } }
    const text = element && room < Infinity ? joinLines(element) : written.text
    const caret = element ? placeIn(text, element.text, letterAt(element, point)) : words.length
    edit.value = { ...written, ...begun, text, pageId: page.id, isNew: !element, room, caret }
    if (words) type(words)
  }

  /** Beside an edge of the sheet a new text moves away from it as it grows: what lies beyond isn't seen. */
  function type(text: string) {
    const { value: before } = edit
    if (!before) return
    const typed = { ...before, text }
    edit.value = typed
    const page = pageOf(typed)
    const { start, size } = typed
    if (!start || !page || isInfiniteBoard(page)) return
    const sizeIn = (room: number) => textSize({ ...typed, text: breakLines(typed, room) })
    const usual = roomAt(page, start.x, size)
    const longestWord = sizeIn(usual).width
    const room = longestWord > usual ? longestWord + size / 2 : usual
    const { width, height } = sizeIn(room)
    const within = (place: number, length: number, end: number) => Math.max(0, Math.min(place, end - length))
    const place = { x: within(start.x, width, page.width), y: within(start.y, height, page.height) }
    edit.value = { ...typed, ...place, room }
  }

  const pageOf = ({ pageId }: TextEdit) => notebook.notebook.value?.pages.find(({ id }) => id === pageId)
  const writtenOn = (page: NotebookPage | undefined, { id }: TextEdit) =>
    page?.layers.flatMap(({ elements }) => elements).find((element) => element.id === id)

  /** Writes the text into its page; one that was emptied goes away. */
  function write(typed: TextEdit) {
    const { pageId: _page, isNew, room, caret: _caret, start: _start, ...fields } = typed
    const page = pageOf(typed)
    const hasText = fields.text.trim() !== ''
    if (!page || (isNew && !hasText)) return
    const written = writtenOn(page, typed)
    const before = written?.kind === 'text' ? written : undefined
    const isSame = before?.size === fields.size && [before.text, joinLines(before)].includes(fields.text)
    const text = isSame ? before.text : breakLines(fields, room)
    if (before?.text === text && before.color === fields.color && before.size === fields.size) return
    if (isNew && !page.layers.some(({ visible }) => visible)) {
      refuseHidden()
      return
    }
    notebook.commitPage((draft) => {
      if (isNew) addToPage(draft, { ...fields, text, kind: 'text' })
      else {
        changeElements(draft, [fields.id], (element) =>
          hasText && element.kind === 'text'
            ? { ...element, text, x: fields.x, y: fields.y, color: fields.color, size: fields.size }
            : undefined,
        )
      }
    }, page)
  }

  function settle() {
    const { value: done } = edit
    edit.value = undefined
    if (done) write(done)
  }

  /** For files that are made while somebody types, and goes on afterwards. */
  function keep() {
    const { value: typed } = edit
    if (!typed) return
    write(typed)
    edit.value = { ...typed, isNew: !writtenOn(pageOf(typed), typed) }
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  let waitingSince: number | undefined
  let changeAge = 0
  const stopWaiting = () => {
    clearTimeout(timer)
    waitingSince = undefined
  }
  watch(
    () => edit.value?.text,
    (text) => {
      const now = performance.now()
      clearTimeout(timer)
      if (text === undefined) return stopWaiting()
      waitingSince ??= now
      const pause = Math.min(PAUSE, waitingSince + LONGEST_WAIT - now)
      timer = setTimeout(() => {
        stopWaiting()
        changeAge = pause
        keep()
        changeAge = 0
      }, pause)
    },
  )
  onScopeDispose(stopWaiting)

  function setColor(color: string) {
    if (edit.value) edit.value = { ...edit.value, color }
  }

  /** Larger by one step, or smaller. */
  const nextSize = (step: 1 | -1): number | undefined => {
    const { size = 0 } = edit.value ?? {}
    return step > 0 ? SIZES.find((one) => one > size) : SIZES.findLast((one) => one < size)
  }
  function changeSize(step: 1 | -1) {
    const { value: before } = edit
    const size = nextSize(step)
    const page = before && pageOf(before)
    if (!page || size === undefined) return
    usualSize = size
    edit.value = { ...before, size, room: isInfiniteBoard(page) ? before.room : roomAt(page, before.x, size) }
    // A text that got wider may have to move.
    type(before.text)
  }

  /** The page without the text that stands in the field above it. */
  const shownPage = computed((): NotebookPage | undefined => {
    const { value: page } = notebook.page
    const { value: current } = edit
    if (!page || !current || current.isNew || current.pageId !== page.id) return page
    const layers = page.layers.map((layer) => ({
      ...layer,
      elements: layer.elements.filter(({ id }) => id !== current.id),
    }))
    return { ...page, layers }
  })

  return {
    edit,
    open,
    type,
    settle,
    keep,
    changeAge: () => changeAge,
    setColor,
    nextSize,
    changeSize,
    drop: () => (edit.value = undefined),
    shownPage,
  }
}
