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
  /** Nothing for files that aren't made page by page. */
  readonly exportedPages: Readonly<ShallowRef<ExportedPages | undefined>>
  /** Gives the file up. */
  cancelExport(): void
}

export interface ExportRun extends RunningExport {
  /** Shows how far `work` is, unless it is done at once. It ends by itself once its signal says so. */
  run(work: (options: Required<ExportOptions>) => Promise<void>, isQuick?: boolean): Promise<void>
}

export function useRunningExport(): ExportRun {
  const isExporting = shallowRef(false)
  const exportedPages = shallowRef<ExportedPages>()
  let running: AbortController | undefined
  return {
    isExporting,
    exportedPages,
    cancelExport: () => running?.abort(),
    async run(work, isQuick = false) {
      // What goes on beside it stays in sight.
      if (isQuick) return work({ signal: new AbortController().signal, onPage() {} })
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
