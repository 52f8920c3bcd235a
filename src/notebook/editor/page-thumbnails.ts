import { onBeforeUnmount, shallowRef, watchEffect } from 'vue'
import type { NotebookPage } from '../model'
import { captureNotesBoardPreview, type PagePainter } from '../render'

const pictures = new WeakMap<NotebookPage, string>()
/** So long a page rests before its small picture is taken again. */
const REST = 700
/** Pages are drawn one after another: each in small slices, but those of a long notebook together would hold up the pen. */
let drawn: Promise<unknown> = Promise.resolve()

/** A small picture of a page. It follows changes once writing pauses. */
export function usePageThumbnail(page: () => NotebookPage, painter: () => PagePainter | undefined) {
  const picture = shallowRef<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let wanted: NotebookPage | undefined

  async function take(target: NotebookPage) {
    const isCurrent = () => wanted === target
    const known = painter()
    const draw = () => captureNotesBoardPreview(target, isCurrent, { longest: 320, ...(known && { painter: known }) })
    // The page that is written on is drawn already, for the most part.
    const drawing = known ? draw() : drawn.then(draw)
    if (!known) drawn = drawing.catch(() => {})
    const taken = await drawing
    if (!taken || !isCurrent()) return
    pictures.set(target, taken)
    picture.value = taken
  }

  watchEffect(() => {
    const target = page()
    const isFirst = !wanted
    wanted = target
    clearTimeout(timer)
    const known = pictures.get(target)
    if (known) picture.value = known
    else timer = setTimeout(() => void take(target), isFirst ? 30 : REST)
  })
  onBeforeUnmount(() => {
    wanted = undefined
    clearTimeout(timer)
  })
  return picture
}
