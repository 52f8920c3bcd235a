/*
 * Connects the loading of Word packages to the general opening of documents in the frame. A load
 * yields a package with its options, which is then either shown, by handing both to the
 * controller, or discarded. Whether a document is open is kept here, and it decides if the old
 * pages may stay while the next one loads.
 */
import { ref, type Ref } from 'vue'
import { announceStage, type DownloadProgress, readSourceBytes } from '@/core/host'
import { type OpenDocument, type OpenOptions, useOpenDocument } from '@/ui/document'
import { installFirstLetters } from '@/word/fonts'
import {
  type LoadedPackage,
  type LoadOptions,
  loadPackage,
  newPackage,
  type WordEditorController,
  type WordEditorSnapshot,
} from '@/word/session'
import type { DocxSource } from '../editor-props'
import { asError } from '../writing/write-dispatch'

export type DocxOpenOptions = OpenOptions & LoadOptions

/** The Word document as the frame opens it. */
export interface DocumentOpening {
  readonly opening: OpenDocument<DocxSource, DocxOpenOptions>
  readonly loading: Readonly<Ref<boolean>>
  /** The pages stay on screen while another document loads. */
  readonly retainingView: Readonly<Ref<boolean>>
  /** For good: the host has let go of the document. */
  readonly isClosed: Readonly<Ref<boolean>>
}

export interface DocumentOpeningPorts {
  readonly controller: WordEditorController
  readonly isReadOnly: () => boolean
  readonly preservesView: () => boolean
  /** Goes into every load; a caller's own options win. */
  readonly loadOptions: () => LoadOptions & { readonly documentName: string }
  /** Of the person: new documents are as usual there. */
  readonly locale: () => string
  readonly onOpening: () => void
  readonly onLoaded: (snapshot: WordEditorSnapshot, options: OpenOptions) => void
  readonly describeFailure: (error: unknown) => string
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
}

/**
 * The options travel with the package because the controller adopts it with the same ones it was
 * loaded with.
 */
interface Opened {
  readonly loaded: LoadedPackage
  readonly options: LoadOptions
}

export function useDocxOpening(ports: DocumentOpeningPorts): DocumentOpening {
  const { controller } = ports
  const retainingView = ref(false)
  const isClosed = ref(false)
  const hasDocument = ref(false)
  const opening = useOpenDocument<DocxSource, Opened, DocxOpenOptions>({
    isOpen: () => hasDocument.value,
    isReadOnly: ports.isReadOnly,
    onOpening({ isBeside = false }) {
      // With no document open there are no pages to keep, so this is false even for a load beside.
      retainingView.value = hasDocument.value && (isBeside || ports.preservesView())
      ports.onOpening()
    },
    async load(source, { onStage, ...given }) {
      // Later entries win: the caller's options replace the general ones, an unsaved document is
      // restored as a draft whatever either says, and the progress handler wraps the caller's,
      // which is still called.
      const options = {
        ...ports.loadOptions(),
        ...given,
        ...(given.isUnsaved && { restoreAsDraft: true }),
        onProcessingProgress(progress) {
          const { completed, total } = progress
          // A total of zero or none is skipped, as it gives no percentage; 50 of 200 reports 25.
          if (total) onStage?.('parsing', (100 * completed) / total)
          given.onProcessingProgress?.(progress)
        },
      } satisfies LoadOptions
      // Without a source there is nothing to read, so no stage is announced and no letters are
      // installed.
      if (source === undefined) return { loaded: await newPackage(options.documentName, ports.locale()), options }
      await announceStage('parsing', onStage)
      const loaded = await loadPackage(await readSourceBytes(source), options)
      // Awaited before the load counts as finished, so the package isn't handed on until this is
      // done.
      await installFirstLetters(loaded.document)
      return { loaded, options }
    },
    // A package that never reaches the controller has its kernel closed here.
    discard: ({ loaded }) => loaded.kernel.close(),
    close() {
      hasDocument.value = false
      isClosed.value = true
      controller.dispose()
    },
    show({ loaded, options }) {
      // The flag follows the adoption, so if that throws, it keeps its earlier value.
      controller.adopt(loaded, options)
      hasDocument.value = true
    },
    onLoaded: (options) => ports.onLoaded(controller.getSnapshot(), options),
    describeFailure: ports.describeFailure,
    onError: (error) => ports.onError(asError(error)),
    onProgress: ports.onProgress,
  })
  return { opening, loading: opening.loading, retainingView, isClosed }
}
