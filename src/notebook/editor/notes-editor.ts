import { computed, inject, type InjectionKey, provide, ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { RecoveryControllerOptions } from '@/core/recovery'
import { useRunningExport } from '@/ui/document'
import type { NoteTool } from '../canvas'
import { elementsBounds, type NotebookElement, type Point, snapToGrid, type TextElement } from '../model'
import { normalizeNoteColor } from './color-field'
import { useNoteTools } from './note-tools'
import { addToPage } from './page-commands'
import { useNotebookFiles } from './use-files'
import { useNotebook } from './use-notebook'
import { type NoteCanvas, useNotesView } from './use-notes-view'
import { usePhotos } from './use-photos'
import { useNotebookRecovery } from './use-recovery'
import { useSelection } from './use-selection'
import { useTapes } from './use-tapes'
import { placeOfPasted, useTextEdit } from './use-text-edit'

export interface NotesEditorSettings {
  /** What the notebook was opened from. */
  source(): unknown
  isReadonly(): boolean
  isCompact(): boolean
  decodeImage(): ((file: Blob) => Promise<Blob | undefined>) | undefined
  report(error: unknown): void
  recoveryStore(): RecoveryControllerOptions['store'] | undefined
  /** People read it in the recovery's own notices. */
  reportRecovery(error: unknown): void
  /** Where the pens lie on the screen, unless they are put away. */
  trayBounds(): DOMRect | undefined
  /** Says that no layer shows on which something could stand. */
  refuseHidden(): void
  deliverExport(file: Blob, fileName: string): void
}

export type NotePanel = '' | 'settings' | 'colors' | 'more' | 'page' | 'view' | 'photo' | 'pages'

/** Milliseconds after which ink is kept between two strokes, however soon they follow one another. */
const LONGEST_WRITING = 1000
/** So long are the lines of words that come to a board, which has no edges, in page points. */
const PASTED_LINE = 640

/** All that the parts of an open notebook's editor share: its document, tools and view, and what people do with them. */
export function createNotesEditor(firstName: string, settings: NotesEditorSettings) {
  const { isReadonly, isCompact, report, refuseHidden } = settings
  const stage: ShallowRef<HTMLElement | null> = shallowRef(null)
  const canvas: ShallowRef<NoteCanvas | null> = shallowRef(null)
  const fileName = ref(firstName)
  const panel = ref<NotePanel>('')
  const isBusy = ref(false)
  const isDrawing = ref(false)
  /** Whether the next press takes a colour from the page. */
  const isSampling = ref(false)
  /** Whether it takes it from the photo behind the page, whatever lies on that. */
  const isSamplingPhoto = ref(false)

  const notebook = useNotebook({ isReadonly, report })
  const { page, selected, commitPage } = notebook
  const tools = useNoteTools()
  const texts = useTextEdit(notebook, refuseHidden)
  const view = useNotesView(notebook, { stage, canvas, isReadonly, isCompact })
  const selection = useSelection(notebook)
  const files = useNotebookFiles(notebook, { fileName: () => fileName.value, keepText: texts.keep })
  const runningExport = useRunningExport()
  const tapes = useTapes(notebook, {
    viewBounds: () => canvas.value?.viewBounds(),
    zoom: () => view.zoom.value,
    bottomRoom: () => (isCompact() ? 210 : 120),
  })

  async function whileBusy(work: () => Promise<unknown>): Promise<void> {
    isBusy.value = true
    try {
      await work()
    } catch (error) {
      report(error)
    } finally {
      isBusy.value = false
    }
  }
  const photos = usePhotos(notebook, {
    isReadonly,
    decodeImage: settings.decodeImage,
    frame: () =>
      view.isBoard.value
        ? canvas.value!.viewBounds()
        : { x: 0, y: 0, width: page.value!.width, height: page.value!.height },
    whileBusy,
    offer: () => (panel.value = 'photo'),
    placed: setTool,
    refuseHidden,
  })

  /** Until nothing is drawn, and the next stroke doesn't follow at once; some never pause. */
  async function whenPenRests(): Promise<void> {
    const latest = performance.now() + LONGEST_WRITING
    do {
      if (isDrawing.value) await new Promise((resolve) => watch(isDrawing, resolve, { once: true }))
      await new Promise((resolve) => setTimeout(resolve, 200))
    } while (isDrawing.value && performance.now() < latest)
  }
  const recovery = useNotebookRecovery(notebook, {
    fileName: () => fileName.value,
    source: settings.source,
    // On phones the workspace keeps drafts.
    use: () => !isReadonly() && (isCompact() ? 'offered' : true),
    store: settings.recoveryStore,
    whenPenRests,
    changeAge: texts.changeAge,
    report: settings.reportRecovery,
  })

  function setTool(next: NoteTool) {
    texts.settle()
    tools.tool.value = next
    if (next !== 'lasso') selected.value = []
    tapes.isEditing.value = false
  }

  const canWrite = computed(() => !!page.value && !isReadonly())
  return {
    stage,
    canvas,
    fileName,
    panel,
    isBusy,
    isDrawing,
    isSampling,
    isSamplingPhoto,
    isReadonly,
    isCompact,
    trayBounds: settings.trayBounds,
    canWrite,
    /** Tape or the photo behind the page is being placed, and nothing is written. */
    isPlacing: computed(() => tapes.isEditing.value || photos.isAdjusting.value),
    notebook,
    tools,
    texts,
    view,
    selection,
    files,
    tapes,
    photos,
    recovery,
    setTool,
    setPen(id: string) {
      tools.penStyle.value = id
      setTool('pen')
    },
    /** The ink's colour from now on, and that of the selection or the text that is being typed. */
    applyInkColor(color: string, opacity?: number) {
      const wanted = /^#[0-9a-f]{6}$/i.test(color) && normalizeNoteColor(color)
      if (!wanted) return
      canvas.value?.cancel()
      tools.setColor(wanted)
      if (opacity !== undefined) tools.setOpacity(opacity)
      selection.setInk({ color: wanted, opacity })
      texts.setColor(wanted)
    },
    /** How much ink covers from now on, the selected ink too. */
    applyInkOpacity(opacity: number) {
      canvas.value?.cancel()
      tools.setOpacity(opacity)
      selection.setInk({ opacity })
    },
    startSampling() {
      canvas.value?.cancel()
      panel.value = ''
      isSamplingPhoto.value = false
      isSampling.value = true
    },
    togglePanel(name: NotePanel) {
      panel.value = panel.value === name ? '' : name
    },
    addInk(element: NotebookElement) {
      if (page.value?.layers.some(({ visible }) => visible)) commitPage((draft) => void addToPage(draft, element))
      else refuseHidden()
    },
    openTextEdit(point: Point, element?: TextElement) {
      const isSnapping = view.options.value.snapGrid && !element
      const at = isSnapping ? { x: snapToGrid(point.x), y: snapToGrid(point.y) } : point
      texts.open(at, element, tools.ink.value.color)
    },
    /** Words from elsewhere come into view, below what is written there or beside it, as a text that one goes on typing. */
    pasteText(words: string) {
      const seen = canvas.value?.viewBounds()
      if (!seen || !page.value) return
      const at = placeOfPasted(page.value, seen)
      // Pages have no tab stops.
      texts.open(at, undefined, tools.ink.value.color, words.replaceAll('\t', '   '), PASTED_LINE)
    },
    /** What a new area bookmark holds: the selection, or what is in view. */
    areaToSave: () => elementsBounds(selection.selection.value) ?? canvas.value?.viewBounds(),
    runningExport,
    runExport: (format: string) =>
      whileBusy(() =>
        runningExport.run(
          async (options) => settings.deliverExport(await files.exportFile(format, options), files.nameFor(format)),
          !['pdf', 'png-zip'].includes(format),
        ),
      ),
  }
}

export type NotesEditor = ReturnType<typeof createNotesEditor>

const editorKey: InjectionKey<NotesEditor> = Symbol('NotesEditor')

export const provideNotesEditor = (editor: NotesEditor): void => provide(editorKey, editor)

/** For the editor's own components. */
export function useNotesEditor(component: string): NotesEditor {
  const editor = inject(editorKey, undefined)
  if (!editor) throw new Error(`${component} must stand inside a notebook editor`)
  return editor
}
