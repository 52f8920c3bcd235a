/*
 * Keeps one notebook in the closure of a kernel and answers requests about it. Opening a file or
 * sending `init` puts a new history in place, and edits then go through `step`, which compares
 * revisions and replies with the whole state. Saving takes two calls: `initSave` or `exportFormat`
 * decides what `save` will give, and only then may `save` be called. An export takes its document
 * from the last `initSave`, so that has to come first.
 */
import { defineKernel, KernelFailure } from '@/kernels/frame'
import {
  type BrushRules,
  exportXournal,
  type FindBrush,
  getBrushPlugin,
  historyTexts,
  type NotebookDocument,
  NotebookHistory,
  type NotebookPage,
  type NotebookTexts,
  notebookTexts,
  readNotebookArchive,
  type StoredHistory,
  validateNotebook,
  writeNotebookArchive,
} from '@/notebook/model'

interface Configuration {
  /** All brushes that plugins registered, without their functions. */
  readonly plugins?: readonly BrushRules[]
  /** Names an imported notebook. */
  readonly fileName?: string
}

interface Step {
  readonly baseRevision: number
}

interface SaveSource {
  readonly document?: NotebookDocument
  readonly history?: StoredHistory
  readonly texts?: NotebookTexts
}

/** One notebook: what it holds, its undo and redo states, and its file. It draws nothing. */
export const createKernel = defineKernel(() => {
  let plugins: ReadonlyMap<string, BrushRules> = new Map()
  let fileName: string | undefined
  let history: NotebookHistory | undefined
  let save: (() => Uint8Array) | undefined
  let saveSource: SaveSource = {}

  // A registered brush wins over a configured one with the same id. The map is looked up at each
  // call, so a history that exists already sees brushes configured later.
  const findBrush: FindBrush = (id) => getBrushPlugin(id) ?? plugins.get(id)

  const live = () => {
    if (!history) throw new KernelFailure('NotOpen', 'No notebook is open.')
    return history
  }

  /** Records that a change left alone are the same objects as before. */
  const state = () => {
    const { document, revision, isDirty, canUndo, canRedo, isReadonly } = live()
    return { document, revision, dirty: isDirty, canUndo, canRedo, readonly: isReadonly }
  }

  // Makes a request handler from a change. The revision is compared before the change runs, so a
  // caller whose state is out of date alters nothing and gets a RevisionConflict.
  const step = (change: (notebook: NotebookHistory, request: never) => unknown) => (request: Step) => {
    const notebook = live()
    if (request.baseRevision !== notebook.revision) {
      throw new KernelFailure('RevisionConflict', 'The notebook was changed meanwhile.')
    }
    change(notebook, request as never)
    return state()
  }

  return {
    open(bytes) {
      const file = readNotebookArchive(bytes, fileName, { dropsBadHistory: true, findBrush })
      history = new NotebookHistory(file.document, file.history, findBrush)
      return { ...state(), isDamaged: !!file.isDamaged }
    },
    save() {
      if (!save) throw new KernelFailure('NotPrepared', 'No notebook was prepared for saving.')
      return save()
    },
    requests: {
      configure(request: Configuration) {
        // Brushes that are given replace the whole earlier list, while a member left out keeps its
        // earlier value.
        if (request.plugins) plugins = new Map(request.plugins.map((brush) => [brush.id, brush]))
        fileName = request.fileName ?? fileName
      },
      init({ document, history: stored }: { readonly document: NotebookDocument; readonly history?: StoredHistory }) {
        history = new NotebookHistory(document, stored, findBrush)
        return state()
      },
      replace: step((notebook, { document }: { document: NotebookDocument }) => notebook.replace(document)),
      replacePage: step((notebook, { pageId, page }: { pageId: string; page: NotebookPage }) =>
        notebook.replacePage(pageId, page),
      ),
      forgetSteps: step((notebook) => notebook.forgetSteps()),
      undo: step((notebook) => notebook.undo()),
      redo: step((notebook) => notebook.redo()),
      markSaved: step((notebook, { revision }: { revision: number }) => notebook.markSaved(revision)),
      readonly: step((notebook, { value }: { value: boolean }) => {
        // Being a step, this needs the current revision too, also when it makes the notebook
        // writable again.
        notebook.isReadonly = value
      }),
      historyTexts: ({ mostHistory }: { readonly mostHistory?: number }) =>
        historyTexts(live().document, live().stored(), mostHistory),
      initSave(source: SaveSource) {
        saveSource = source
        // The work waits until `save` is called, so an invalid document fails there and not in
        // `initSave`. Ready texts win: then neither the document nor the stored history is looked
        // at.
        save = () => {
          const { texts, document, history: stored } = saveSource
          return writeNotebookArchive(texts ?? notebookTexts(validateNotebook(document, findBrush), stored))
        }
      },
      exportFormat({ format }: { readonly format: string }) {
        if (format !== 'xopp') throw new KernelFailure('NotSupported', `Unsupported notebook export: ${format}`)
        // Here the bytes are made at once, so a failing export fails in this request and leaves
        // the earlier `save` in place.
        const bytes = exportXournal(validateNotebook(saveSource.document, findBrush), findBrush)
        save = () => bytes
      },
    },
  }
})
