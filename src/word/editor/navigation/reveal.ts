import { nextTick, shallowRef, type ShallowRef } from 'vue'
import { positionToDomRange } from '@/word/canvas'
import { findBlock, type TextRange, type WordPosition } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

export interface Reveal {
  /** The canvas draws their pages, however far away they are. */
  readonly revealRenderBlockIds: ShallowRef<readonly string[]>
  /** Brings a block into view, to the middle unless it should stand on top. Answers whether it is there. */
  revealBlock(id: string, place?: 'top'): Promise<boolean>
  /** Whether some of a block is in the window. */
  isBlockSeen(id: string): boolean
  revealInlineObject(nodeId: string, paragraphId: string): Promise<boolean>
  /** Brings a change in a page's header or footer into view. The block stands on the page, too. */
  revealRunningRevision(revisionId: string, pageId: string, blockId: string): Promise<boolean>
  /**
   * Brings the beginning of a text into view, on whichever page its paragraph has it. Beside the body, it is drawn together
   * with a block of the body.
   */
  revealRange(range: TextRange, besideId?: string): Promise<boolean>
  /** Selects the text and brings it into view. */
  revealText(blockId: string, start: number, end: number): Promise<boolean>
}

/** Within these a page is drawn once it is there. */
const MOST_FRAMES = 90
/** A long document has its last pages only after some seconds. */
const LONGEST_LAYOUT = 60_000

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Below the ruler, where there is one. */
function putOnTop(element: Element): void {
  const canvas = element.closest('.qrn-kit-docx-word-canvas')
  if (!canvas) return
  const ruler = canvas.querySelector('.qrn-kit-docx-word-ruler')?.clientHeight ?? 0
  canvas.scrollTop += element.getBoundingClientRect().top - canvas.getBoundingClientRect().top - ruler - 8
}

/** Puts an element, or a part of it, in the middle of the pages. */
export function centreInCanvas(element: Element, box = element.getBoundingClientRect()): void {
  const canvas = element.closest('.qrn-kit-docx-word-canvas')
  if (!canvas) return element.scrollIntoView({ block: 'center' })
  const view = canvas.getBoundingClientRect()
  const room = Math.max(24, (canvas.clientHeight - box.height) / 2)
  if (box.top >= view.top + 24 && box.bottom <= view.bottom - 24) return
  canvas.scrollTop = Math.max(0, canvas.scrollTop + box.top - view.top - room)
}

/** Who works in a large drawing keeps the part that lies before them. */
function showObject(element: Element): void {
  const view = element.closest('.qrn-kit-docx-word-canvas')?.getBoundingClientRect()
  const box = element.getBoundingClientRect()
  const seen = view ? Math.min(box.bottom, view.bottom) - Math.max(box.top, view.top) : 0
  if (seen <= 0 || seen < Math.min(box.height, view!.height) / 2) centreInCanvas(element)
}

const piecesOf = (blockId: string) => `[${marks.blockId}="${CSS.escape(blockId)}"]`

/** The piece of a paragraph that shows a place, where it is drawn: others may stand on other pages. */
const pieceWith = (canvas: Element, { blockId, offset }: WordPosition) =>
  [...canvas.querySelectorAll(piecesOf(blockId))].findLast((piece) => {
    const [start, end] = [piece.getAttribute(marks.offsetStart), piece.getAttribute(marks.offsetEnd)]
    return Number(start) <= offset && (end === null || offset <= Number(end))
  })

export function useDocxReveal(
  editor: Pick<
    DocxEditorController,
    'editorRoot' | 'snapshot' | 'setEditorSelection' | 'isDisposed' | 'laidOutDocument'
  >,
): Reveal {
  const revealRenderBlockIds = shallowRef<readonly string[]>([])
  let latest = 0
  const isLaidOut = () => editor.laidOutDocument.value?.document === editor.snapshot.value.document

  /** Pages far away are drawn first, which takes some frames: those with the block, and with a note's paragraph. */
  async function reveal(
    blockId: string,
    findIn: (canvas: Element) => Element | null | undefined,
    show: (element: Element) => void = (element) => centreInCanvas(element),
    drawnId = blockId,
  ): Promise<boolean> {
    if (!findBlock(editor.snapshot.value.document, blockId)) return false
    const request = ++latest
    // Another document may stand beside this one, with blocks of the same names.
    const canvas = () => editor.editorRoot.value?.querySelector('.qrn-kit-docx-word-canvas')
    const find = () => {
      const pages = canvas()
      return pages && findIn(pages)
    }
    if (!find()) {
      revealRenderBlockIds.value = [blockId, drawnId]
      await nextTick()
    }
    let element = find()
    const begun = performance.now()
    const place = () => `${canvas()?.scrollTop} ${editor.snapshot.value.selection?.focus.blockId}`
    let from: string | undefined
    for (let frame = 0; !element && frame < MOST_FRAMES; frame++) {
      await nextFrame()
      if (request !== latest || editor.isDisposed()) return false
      element = find()
      if (frame < MOST_FRAMES / 2 || performance.now() - begun > LONGEST_LAYOUT) continue
      // Who has gone on elsewhere meanwhile isn't taken away from there.
      if (place() !== (from ??= place())) break
      if (!isLaidOut()) frame--
    }
    if (element) show(element)
    await nextFrame()
    // What stood above may have changed its height when it was drawn.
    const settled = find()
    if (settled && request === latest) {
      show(settled)
      if (!isLaidOut()) void keepShown(request, find, show)
    }
    if (request === latest) revealRenderBlockIds.value = []
    return settled !== null && settled !== undefined
  }

  /** A change right before leaves pages of before until all are laid out anew, which moves what is shown. */
  async function keepShown(request: number, find: () => Element | null | undefined, show: (element: Element) => void) {
    const leaving = new AbortController()
    const { signal } = leaving
    const leave = () => leaving.abort()
    for (const type of ['wheel', 'touchmove', 'pointerdown', 'keydown'])
      window.addEventListener(type, leave, { capture: true, passive: true, signal })
    setTimeout(leave, LONGEST_LAYOUT)
    for (let isLast = false; !isLast;) {
      isLast = isLaidOut()
      await nextFrame()
      // Who has gone on elsewhere meanwhile isn't taken away from there.
      if (signal.aborted || request !== latest || editor.isDisposed()) break
      const element = find()
      if (element) show(element)
    }
    leave()
  }

  const first = (selector: string) => (canvas: Element) => canvas.querySelector(selector)
  const revealBlock = (id: string, place?: 'top') => reveal(id, first(piecesOf(id)), place && putOnTop)
  const revealRange = (range: TextRange, besideId = range.anchor.blockId) =>
    reveal(
      besideId,
      (canvas) => pieceWith(canvas, range.anchor),
      (piece) => {
        const text = positionToDomRange(piece.closest('.qrn-kit-docx-word-canvas')!, range)?.getBoundingClientRect()
        centreInCanvas(piece, text?.height ? text : undefined)
      },
      range.anchor.blockId,
    )

  return {
    revealRenderBlockIds,
    revealBlock,
    isBlockSeen(id) {
      const canvas = editor.editorRoot.value?.querySelector('.qrn-kit-docx-word-canvas')
      if (!canvas) return false
      const view = canvas.getBoundingClientRect()
      return [...canvas.querySelectorAll(piecesOf(id))].some((piece) => {
        const { top, bottom } = piece.getBoundingClientRect()
        return bottom > view.top && top < view.bottom
      })
    },
    revealRange,
    revealInlineObject: (nodeId, paragraphId) =>
      reveal(paragraphId, first(`[data-word-node-id="${CSS.escape(nodeId)}"]`), showObject),
    revealRunningRevision(revisionId, pageId, blockId) {
      const [page, revision] = [CSS.escape(pageId), CSS.escape(revisionId)]
      return reveal(blockId, first(`[${marks.pageId}="${page}"] [${marks.revisionId}="${revision}"]`))
    },
    revealText(blockId, start, end) {
      const range = { anchor: { blockId, offset: start }, focus: { blockId, offset: end } }
      editor.setEditorSelection(range)
      return revealRange(range)
    },
  }
}
