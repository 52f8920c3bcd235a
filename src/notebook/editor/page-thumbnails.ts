import { onBeforeUnmount, shallowRef, watchEffect } from 'vue'
import type { NotebookPage } from '../model'
import { captureNotesBoardPreview, type PagePainter } from '../render'

const pictures = new WeakMap<NotebookPage, string>()
/** So long a page rests before its small picture is taken again. */
const REST = 700

/** A small picture of a page. It follows changes once writing pauses. */
export function usePageThumbnail(page: () => NotebookPage, painter: () => PagePainter | undefined) {
  const picture = shallowRef<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let wanted: NotebookPage | undefined

  async function take(target: NotebookPage) {
    const isCurrent = () => wanted === target
    const known = painter()
    const taken = await captureNotesBoardPreview(target, isCurrent, { longest: 320, ...(known && { painter: known }) })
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
