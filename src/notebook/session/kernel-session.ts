import { keepingSlice, throwIfEditorTaskAborted, yieldToPage } from '@/core/artifacts'
import { loadKernelBesideScript, type KernelModule, OfficeKernelInstance } from '@/core/kernels'
import {
  type BrushRules,
  draftPage,
  type HistoryTexts,
  listBrushPlugins,
  type NotebookDocument,
  type NotebookPage,
  NOTEBOOK_MIME_TYPE,
  notebookParts,
  type PageDraft,
  pageText,
  pointWidth,
  type StoredHistory,
  XOURNAL_MIME_TYPE,
} from '../model'
import { saveNotebookInWorker } from './save-notebook'

interface KernelState {
  /** Told when a file was opened. */
  readonly isDamaged?: boolean
  readonly document: NotebookDocument
  readonly revision: number
  readonly dirty: boolean
  readonly canUndo: boolean
  readonly canRedo: boolean
}

/** The brushes that plugins registered, as the kernel needs to know them. */
const pluginBrushes = (): readonly BrushRules[] =>
  listBrushPlugins()
    .filter(({ id }) => id.includes(':'))
    .map(({ id, version, supportsPressure, xournal, parameters }) => ({
      id,
      supportsPressure,
      xournal,
      ...(version !== undefined && { version }),
      ...(parameters && { parameters }),
    }))

async function startKernel(fileName?: string): Promise<{ kernel: OfficeKernelInstance; module: KernelModule }> {
  const module = await loadKernelBesideScript('notes-kernel')
  const kernel = await OfficeKernelInstance.create(module)
  kernel.request({ op: 'configure', plugins: pluginBrushes(), ...(fileName !== undefined && { fileName }) })
  return { kernel, module }
}

/** Widths that only the brush's own function can tell are written into the points. */
function withPluginWidths(page: NotebookPage): NotebookPage {
  const layers = page.layers.map((layer) => ({
    ...layer,
    elements: layer.elements.map((element) =>
      element.kind === 'stroke' && element.penStyle?.includes(':')
        ? { ...element, points: element.points.map((point) => ({ ...point, width: pointWidth(element, point) })) }
        : element,
    ),
  }))
  return { ...page, layers }
}

/**
 * An open notebook: the kernel holds it with its undo states, and this side shows the newest one. Changes get a draft
 * whose lists may be changed, and answer whether anything is different afterwards.
 */
export class NotesKernelSession {
  private readonly listeners = new Set<() => void>()
  /** The file was damaged, and this is what could be read. */
  readonly isDamaged: boolean
  /** From the last file: most pages are the same in the next one. */
  private pageTexts: ReadonlyMap<NotebookPage, Blob> = new Map()

  private constructor(
    private readonly kernel: OfficeKernelInstance,
    private readonly module: KernelModule,
    private state: KernelState,
  ) {
    this.isDamaged = !!state.isDamaged
  }

  static async create(document: NotebookDocument, history?: StoredHistory): Promise<NotesKernelSession> {
    return NotesKernelSession.start((kernel) => kernel.request({ op: 'init', document, history }))
  }

  /** Opens a notebook or a Xournal file. */
  static async open(bytes: Uint8Array, fileName = 'Imported notebook'): Promise<NotesKernelSession> {
    return NotesKernelSession.start((kernel) => kernel.open(bytes), fileName)
  }

  private static async start(begin: (kernel: OfficeKernelInstance) => KernelState, fileName?: string) {
    const { kernel, module } = await startKernel(fileName)
    try {
      return new NotesKernelSession(kernel, module, begin(kernel))
    } catch (error) {
      kernel.close()
      throw error
    }
  }

  get document(): NotebookDocument {
    return this.state.document
  }

  getRevision(): number {
    return this.state.revision
  }

  isDirty(): boolean {
    return this.state.dirty
  }

  canUndo(): boolean {
    return this.state.canUndo
  }

  canRedo(): boolean {
    return this.state.canRedo
  }

  commit(change: (document: NotebookDocument) => NotebookDocument): boolean {
    this.configure()
    return this.run('replace', { document: change(this.document) })
  }

  commitPage(pageId: string, change: (page: PageDraft) => void): boolean {
    const page = this.document.pages.find(({ id }) => id === pageId)
    if (!page) throw new Error('Notebook page was removed.')
    const draft = draftPage(page)
    change(draft)
    this.configure()
    return this.run('replacePage', { pageId, page: draft })
  }

  /** The first step that can be undone is the next one. */
  forgetSteps(): void {
    this.run('forgetSteps')
  }

  undo(): boolean {
    return this.run('undo')
  }

  redo(): boolean {
    return this.run('redo')
  }

  /** Says that the notebook of that revision is in a file now. */
  markSaved(revision: number): void {
    this.run('markSaved', { revision })
  }

  setReadonly(value: boolean): void {
    this.run('readonly', { value })
  }

  /**
   * The notebook file, written beside the page. Its undo states are many times as much work as the notebook:
   * `mostHistory` limits them, in bytes.
   */
  async exportNotebook(signal?: AbortSignal, mostHistory?: number): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    const { document } = this
    const texts = this.kernel.request<HistoryTexts>({ op: 'historyTexts', mostHistory })
    const notebook = await this.textOf(document, signal)
    const file = await saveNotebookInWorker(this.module, { ...texts, notebook }, signal)
    return new Blob([file], { type: NOTEBOOK_MIME_TYPE })
  }

  /** Made page by page, so that somebody can write on. It asks no kernel: the notebook may be closed meanwhile. */
  private async textOf(document: NotebookDocument, signal?: AbortSignal): Promise<Blob> {
    const texts = new Map<NotebookPage, Blob>()
    let end = performance.now() + keepingSlice()
    for (const page of document.pages) {
      texts.set(page, this.pageTexts.get(page) ?? new Blob([pageText(page)]))
      if (performance.now() < end) continue
      await yieldToPage(signal)
      end = performance.now() + keepingSlice()
    }
    this.pageTexts = texts
    return new Blob(notebookParts(document, [...texts.values()]))
  }

  async exportXopp(signal?: AbortSignal): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    const { document } = this
    const { kernel } = await startKernel()
    try {
      throwIfEditorTaskAborted(signal)
      kernel.request({ op: 'initSave', document: { ...document, pages: document.pages.map(withPluginWidths) } })
      kernel.request({ op: 'exportFormat', format: 'xopp' })
      return new Blob([kernel.save()], { type: XOURNAL_MIME_TYPE })
    } finally {
      kernel.close()
    }
  }

  /** The listener is called after each answer of the kernel. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  close(): void {
    this.listeners.clear()
    this.kernel.close()
  }

  private configure(): void {
    this.kernel.request({ op: 'configure', plugins: pluginBrushes() })
  }

  private run(op: string, members: object = {}): boolean {
    const { revision } = this.state
    this.state = this.kernel.request<KernelState>({ op, baseRevision: revision, ...members })
    for (const listener of this.listeners) listener()
    return this.state.revision !== revision
  }
}
