import { nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { CanvasPorts } from '../canvas-props'
import type { CanvasPage } from './endnotes'

type NoteKind = 'footnote' | 'endnote'

/** Where the note that is being edited stands. Pixels of the canvas's viewport, and the width of its text without zoom. */
export interface NoteBox {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly widthPx: number
  /** What its mark, and what parts it from the text, take of the first line, without zoom. */
  readonly markPx: number
}

const EDITED = '[data-note-editing]'
/** Smaller moves aren't seen. */
const TOLERANCE = 0.5

/** The width of the first two pieces of a note's text. */
function markWidth(note: Element | undefined): number {
  const boxes = [...(note?.querySelectorAll('[data-word-inline-offset-start]') ?? [])]
    .slice(0, 2)
    .map((piece) => piece.getBoundingClientRect())
  return Math.max(0, Math.max(...boxes.map(({ right }) => right)) - Math.min(...boxes.map(({ left }) => left)))
}

/** Finds notes on the pages, and follows the one that is edited there. */
export function useNotesOnPages(
  { props, emit, host }: CanvasPorts,
  viewport: () => HTMLElement | undefined,
  pages: Readonly<Ref<readonly CanvasPage[]>>,
  trackViewport: () => void,
) {
  const noteBox = shallowRef<NoteBox>()
  /** The note was just opened; its page may not be there yet. */
  let isNew = false
  const sized = new ResizeObserver(() => measure())
  onScopeDispose(() => sized.disconnect())

  function measure() {
    const elements = [...(host()?.querySelectorAll(EDITED) ?? [])]
    const [first, last] = [elements[0]?.getBoundingClientRect(), elements.at(-1)?.getBoundingClientRect()]
    const view = viewport()?.getBoundingClientRect()
    if (!first || !last || !view) return (noteBox.value = undefined)
    const { editingNote, document } = props
    const note = editingNote && document?.[`${editingNote.kind}s`].find(({ id }) => id === editingNote.id)
    const zoom = Math.max(0.1, props.zoom ?? 1)
    const next: NoteBox = {
      left: first.left - view.left,
      top: first.top - view.top,
      width: first.width,
      height: Math.max(first.height, last.bottom - first.top),
      widthPx: first.width / zoom,
      markPx: note?.customMark === '' ? 0 : markWidth(elements[0]) / zoom,
    }
    const { value: before } = noteBox
    if (isNew) {
      isNew = false
      // What was pressed is in view, and stays under the pointer: the press may be the first of two.
      if (!editingNote?.pressed) elements[0]!.scrollIntoView({ block: 'nearest' })
    }
    const keys = ['left', 'top', 'width', 'height', 'markPx'] as const
    if (before && keys.every((key) => Math.abs(before[key] - next[key]) <= TOLERANCE)) return
    noteBox.value = next
  }
  watch(
    [() => props.editingNote, pages, () => props.zoom],
    ([note], before) => {
      if (!note && !before[0]) return
      if (note?.id !== before[0]?.id) isNew = note !== undefined && note !== null
      sized.disconnect()
      const view = note && viewport()
      if (view) sized.observe(view)
      measure()
      if (isNew && note) void drawPageOf(note.kind, note.id).then(measure)
    },
    { flush: 'post' },
  )

  /** Only pages near the view are drawn, and endnotes stand on the last ones. */
  async function drawPageOf(kind: NoteKind, id: string) {
    const isThere = ({ endnotes = [], footnotes = [] }: CanvasPage) =>
      (kind === 'endnote' ? endnotes : footnotes).some((note) => note.first && note.noteId === id)
    const page = pages.value.find(isThere)
    if (!page) return
    host()?.children[page.index]?.scrollIntoView({ block: 'start' })
    trackViewport()
    await new Promise((resolve) => requestAnimationFrame(resolve))
    await nextTick()
  }
  /** Brings a note into view, and opens it where notes can be changed. */
  async function revealNote(kind: NoteKind, id: string) {
    await drawPageOf(kind, id)
    const element = host()?.querySelector(`#${CSS.escape(`qrn-kit-docx-${kind}-${id}`)}`)
    element?.scrollIntoView({ block: 'center' })
    if (props.mode !== 'readonly') emit('noteActivate', { kind, id })
  }

  return {
    noteBox,
    /** A double click on a note's mark in the text goes to the note. */
    revealClickedNote({ target }: MouseEvent) {
      const id = target instanceof Element && target.closest('[data-word-note-id]')?.getAttribute('data-word-note-id')
      if (id) void revealNote(props.document?.endnotes.some((note) => note.id === id) ? 'endnote' : 'footnote', id)
    },
  }
}
