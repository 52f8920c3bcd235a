import { shallowRef, type ShallowRef } from 'vue'

export interface ExportOptions {
  readonly signal?: AbortSignal
  /** Told how far a file is that is made page by page. */
  readonly onPage?: (done: number, all: number) => void
}

/** How far a file is that is made page by page. */
export interface ExportedPages {
  readonly done: number
  readonly all: number
}

/** The file that people are waiting for, as `ExportProgress` shows it. */
export interface RunningExport {
  readonly isExporting: Readonly<ShallowRef<boolean>>
  /** The document itself is being written, beside which work goes on, and that takes longer than a moment. */
  readonly isSaving: Readonly<ShallowRef<boolean>>
  /** Nothing for files that aren't made page by page. */
  readonly exportedPages: Readonly<ShallowRef<ExportedPages | undefined>>
  /** Gives the file up. */
  cancelExport(): void
}

export interface ExportRun extends RunningExport {
  /**
   * Shows how far `work` is, which ends by itself once its signal says so; of what is mostly quick only that it goes on,
   * once it lasts.
   */
  run(work: (options: Required<ExportOptions>) => Promise<void>, isQuick?: boolean): Promise<void>
  /** What is quick is a file now. Whoever takes it says what goes on from here. */
  written(): void
}

/** In milliseconds. What is done by then needs no words. */
export const MOMENT = 500

export function useRunningExport(): ExportRun {
  const isExporting = shallowRef(false)
  const isSaving = shallowRef(false)
  let untilTold: ReturnType<typeof setTimeout> | undefined
  const exportedPages = shallowRef<ExportedPages>()
  let running: AbortController | undefined
  const written = () => {
    clearTimeout(untilTold)
    isSaving.value = false
  }
  return {
    isExporting,
    isSaving,
    exportedPages,
    cancelExport: () => running?.abort(),
    written,
    async run(work, isQuick = false) {
      // What goes on beside it stays in sight.
      if (isQuick) {
        clearTimeout(untilTold)
        untilTold = setTimeout(() => (isSaving.value = true), MOMENT)
        return work({ signal: new AbortController().signal, onPage() {} }).finally(written)
      }
      isExporting.value = true
      const control = (running = new AbortController())
      const onPage = (done: number, all: number) => (exportedPages.value = { done, all })
      try {
        await work({ signal: control.signal, onPage })
      } finally {
        if (running === control) {
          exportedPages.value = undefined
          isExporting.value = false
        }
      }
    },
  }
}
